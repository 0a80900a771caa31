/*
 * Negotiates a WebRTC connection that only receives, hands its video to the page and plays its
 * sound through an audio graph of its own. The offer leaves through a callback and the reply comes
 * back through acceptAnswer; after that, tracks, connection state and audio output report to
 * markReady, which announces the whole once. Sound stays muted until startPlayback, and a regular
 * measurement tells when it is really heard. Failures meet in fail, which closes the object for
 * good, so another attempt needs a new instance.
 */
import { type AvatarIceServer, parseAvatarIceServers } from '../../../shared/avatar-ice-servers.ts'
import { type AvatarDescription, parseAvatarSdp } from '../../../shared/avatar-sdp.ts'
import { type AudioActivity, AudioActivityAnalyser, SILENT_AUDIO_ACTIVITY, unit } from '../../audio/index.ts'

export interface AvatarConnectionCallbacks {
  /**
   * Gets base64 of a JSON object with type and sdp. A rejection ends the connection like any other
   * failure.
   */
  sendOffer: (clientSdp: string) => Promise<void>
  /** From 0 to 1, read when its sound begins. */
  volume?: () => number
  /** The avatar begins or ends to be heard. */
  onPlaybackChanged?: (playing: boolean) => void
  onStream: (stream: MediaStream | null) => void
  /**
   * Ready is told at most once, and unavailable is the last state. A close from outside tells no
   * state, only a null stream.
   */
  onState: (state: 'connecting' | 'ready' | 'unavailable') => void
}

/**
 * A class with private members is matched only by itself; this selection is a plain shape that
 * another object can fulfil.
 */
export type AvatarConnection = Pick<
  LiveAvatarConnection,
  'connect' | 'acceptAnswer' | 'startPlayback' | 'clearPlayback' | 'isPlaying' | 'readActivity' | 'close'
>

/**
 * Runs until everything is ready and includes the gathering: if that takes its full 8 seconds,
 * about 17 are left for the answer, the tracks and the connection.
 */
const CONNECT_LIMIT_MS = 25_000
const GATHERING_LIMIT_MS = 8_000
const MEASURE_MS = 40
const AUDIBLE_LEVEL = 0.015
const LONGEST_PAUSE_MS = 400

const encode = ({ type, sdp }: AvatarDescription): string => btoa(JSON.stringify({ type, sdp }))
const ignored = () => undefined

/**
 * The assistant as a video with its own sound, which comes through the relay's servers alone; nothing is ever sent. Any
 * failure ends it: the conversation goes on without.
 */
export class LiveAvatarConnection {
  private readonly video = new MediaStream()
  private peer: RTCPeerConnection | null = null
  private context: AudioContext | null = null
  private gain: GainNode | null = null
  private analyser: AudioActivityAnalyser | null = null
  private source: MediaStreamAudioSourceNode | null = null
  /** Some browsers decode a remote sound only while an element plays it. */
  private decoder: HTMLAudioElement | null = null
  private limit: ReturnType<typeof setTimeout> | undefined
  private measuring: ReturnType<typeof setInterval> | undefined
  /**
   * Does nothing until gather puts its own end here, so close may call it at any time.
   */
  private endGathering: () => void = ignored
  private closed = false
  private answered = false
  private ready = false
  /** The present answer is the avatar's. */
  private allowed = false
  private playing = false
  private lastSoundAt = 0
  private activity = SILENT_AUDIO_ACTIVITY

  constructor(private readonly callbacks: AvatarConnectionCallbacks) {}

  async connect(given: readonly AvatarIceServer[]): Promise<void> {
    if (this.closed || this.peer) return
    const iceServers = parseAvatarIceServers(given)
    if (!iceServers) {
      this.fail()
      return
    }
    this.callbacks.onState('connecting')
    try {
      // Comes before the peer, because a sound track that finds no context and gain counts as a
      // failure.
      this.openOutput()
      this.measuring = setInterval(() => this.measure(), MEASURE_MS)
      const peer = new RTCPeerConnection({ iceServers, iceTransportPolicy: 'relay', bundlePolicy: 'max-bundle' })
      this.peer = peer
      peer.ontrack = ({ track }) => this.take(track, peer)
      peer.onconnectionstatechange = () => {
        // A connection that is merely disconnected may recover, so it isn't given up here.
        if (peer.connectionState === 'failed' || peer.connectionState === 'closed') this.fail()
        else this.markReady()
      }
      peer.addTransceiver('video', { direction: 'recvonly' })
      peer.addTransceiver('audio', { direction: 'recvonly' })
      this.limit = setTimeout(() => this.fail(), CONNECT_LIMIT_MS)
      await peer.setLocalDescription(await peer.createOffer())
      // While this waited, close may have run and cleaned up already; going on would send an offer
      // for a dead peer.
      if (this.closed) return
      await this.gather(peer)
      if (this.closed) return
      // Read back from the peer rather than taken from createOffer, since the candidates found
      // meanwhile are only in here.
      const { type, sdp = '' } = peer.localDescription ?? {}
      const offer = type === 'offer' ? encode({ type, sdp }) : ''
      // The own offer passes the same parser as the answer. The error only leads to the catch
      // below and isn't shown.
      if (!parseAvatarSdp(offer, 'offer')) throw new Error('This browser made an offer that may not be sent.')
      await this.callbacks.sendOffer(offer)
    } catch {
      this.fail()
    }
  }

  async acceptAnswer(serverSdp: string): Promise<void> {
    if (this.closed) return
    const answer = parseAvatarSdp(serverSdp, 'answer')
    if (!this.peer || !answer || this.answered) {
      this.fail()
      return
    }
    // Set before the wait, so that a second answer arriving meanwhile is refused too.
    this.answered = true
    await this.peer.setRemoteDescription(answer).catch(() => this.fail())
  }

  startPlayback(): void {
    if (this.closed) return
    // Remembered even when there is no sound yet: takeSound then starts the playback itself.
    this.allowed = true
    const { context, gain, callbacks } = this
    if (!context || !gain) return
    gain.gain.setValueAtTime(unit(callbacks.volume?.() ?? 1), context.currentTime)
    context.resume().catch(() => this.fail())
  }

  clearPlayback(): void {
    this.allowed = false
    // Without permission measure returns early, so the last reading would stay if it weren't reset
    // here.
    this.activity = SILENT_AUDIO_ACTIVITY
    this.lastSoundAt = 0
    this.tellPlaying(false)
    if (this.context) this.gain?.gain.setValueAtTime(0, this.context.currentTime)
  }

  isPlaying(): boolean {
    return this.playing
  }

  readActivity(): AudioActivity {
    return this.activity
  }

  close(): void {
    if (this.closed) return
    // Comes first, so that whatever the following steps set off finds the connection closed and
    // does nothing.
    this.closed = true
    this.clearPlayback()
    clearTimeout(this.limit)
    clearInterval(this.measuring)
    // Frees a connect that still waits for candidates, which then sees the closed flag and returns
    // without an offer.
    this.endGathering()
    const { peer, decoder, context } = this
    if (peer) {
      peer.ontrack = null
      peer.onconnectionstatechange = null
      for (const { track } of peer.getReceivers()) track.stop()
      peer.close()
    }
    if (decoder) {
      decoder.pause()
      decoder.srcObject = null
    }
    this.source?.disconnect()
    this.gain?.disconnect()
    this.analyser?.disconnect()
    context?.close().catch(ignored)
    for (const track of this.video.getTracks()) {
      track.onended = null
      track.stop()
    }
    this.callbacks.onStream(null)
  }

  private fail(): void {
    if (this.closed) return
    // Closes before it tells, so the listener finds everything released. After a deliberate close
    // the check above keeps late errors quiet.
    this.close()
    this.callbacks.onState('unavailable')
  }

  private openOutput(): void {
    const context = new AudioContext({ latencyHint: 'interactive' })
    this.context = context
    this.gain = context.createGain()
    this.gain.gain.value = 0
    this.analyser = new AudioActivityAnalyser(context)
    // The analyser sits behind the gain, so it measures the sound with the volume applied, and
    // silence while muted.
    this.gain.connect(this.analyser.node).connect(context.destination)
    // Should this never settle, the limit set in connect ends the attempt.
    context.resume().then(
      () => (context.state === 'running' ? this.markReady() : this.fail()),
      () => this.fail(),
    )
  }

  private take(track: MediaStreamTrack, peer: RTCPeerConnection): void {
    if (this.closed || this.peer !== peer) track.stop()
    else if (track.kind === 'audio') this.takeSound(track)
    else if (track.kind === 'video') {
      this.video.addTrack(track)
      track.onended = () => this.fail()
      // Before markReady, so the page holds the picture by the time it hears of ready.
      this.callbacks.onStream(this.video)
      this.markReady()
    } else track.stop()
  }

  private takeSound(track: MediaStreamTrack): void {
    const { context, gain } = this
    if (this.source || !context || !gain) {
      track.stop()
      this.fail()
      return
    }
    const stream = new MediaStream([track])
    track.onended = () => this.fail()
    this.source = context.createMediaStreamSource(stream)
    this.source.connect(gain)
    const decoder = new Audio()
    this.decoder = decoder
    decoder.autoplay = true
    // The audible way leads through the gain; at full volume the element would play the same sound
    // a second time.
    decoder.volume = 0
    decoder.srcObject = stream
    decoder.play().catch(() => this.fail())
    this.markReady()
    if (this.allowed) this.startPlayback()
  }

  /** The parts come in any order. */
  private markReady(): void {
    const isComplete =
      this.peer?.connectionState === 'connected' &&
      this.video.getVideoTracks().length > 0 &&
      this.source !== null &&
      this.context?.state === 'running'
    if (this.closed || this.ready || !isComplete) return
    this.ready = true
    clearTimeout(this.limit)
    this.callbacks.onState('ready')
  }

  /** There is one offer, so it has to hold every way; what isn't found in time is left out. */
  private gather(peer: RTCPeerConnection): Promise<void> {
    return new Promise(resolve => {
      // Names timer and look before they are declared, which works because it first runs once both
      // exist.
      const end = () => {
        clearTimeout(timer)
        peer.removeEventListener('icegatheringstatechange', look)
        resolve()
      }
      const look = () => {
        if (peer.iceGatheringState === 'complete') end()
      }
      const timer = setTimeout(end, GATHERING_LIMIT_MS)
      this.endGathering = end
      peer.addEventListener('icegatheringstatechange', look)
      // Gathering may be complete already, and then no event would follow. Has to stay last, since
      // it can call end at once.
      look()
    })
  }

  private measure(): void {
    if (!this.allowed || !this.analyser) return
    this.activity = this.analyser.read()
    const now = performance.now()
    if (this.activity.level > AUDIBLE_LEVEL) {
      this.lastSoundAt = now
      this.tellPlaying(true)
    } else if (now - this.lastSoundAt > LONGEST_PAUSE_MS) this.tellPlaying(false)
  }

  private tellPlaying(playing: boolean): void {
    if (this.playing === playing) return
    // Set before the callback, so that isPlaying gives the new value inside it.
    this.playing = playing
    this.callbacks.onPlaybackChanged?.(playing)
  }
}
