/*
 * Runs one spoken exchange from opening the microphone to releasing it, and hands every change on
 * the way to its owner as a patch of the shown state. Microphone samples pass the detector, which
 * can trigger an interruption, and then the encoder on their way to the bridge; events from the
 * bridge are routed to the transcript, the PCM player or the avatar. The owner opens the output
 * first, then prepares an avatar if one is chosen, then connects, and only then begins; no
 * microphone audio is sent before that. One field says whether player or avatar speaks for the
 * current item, and the end of playback counts only from that one.
 */
import type { OrvantaBridge } from '../../../bridge/index.ts'
import type {
  LiveVoiceEvent,
  LiveVoiceMetric,
  LiveVoiceMetrics,
  LiveVoiceStarted,
  LiveVoiceStartInput,
  LiveVoiceState,
} from '../../../shared/live-voice.ts'
import { LIVE_VOICE_SAMPLE_RATE } from '../../../shared/voice.ts'
import {
  type CaptureHandle,
  LIVE_VOICE_CHUNK_MS,
  LiveAudioPlayer,
  LivePcmEncoder,
  SILENT_AUDIO_ACTIVITY,
  startAudioCapture,
  type VoiceActivity,
  VoicePlayer,
} from '../../audio/index.ts'
import type { AvatarConnection, AvatarConnectionCallbacks } from './avatar-connection.ts'
import { BargeInDetector } from './barge-in-detector.ts'
import type { LiveConversationState } from './conversation-state.ts'

export type LiveVoiceBridge = NonNullable<OrvantaBridge['liveVoice']>

interface LiveSessionOptions {
  bridge: LiveVoiceBridge
  /** From 0 to 1, read whenever something is played. */
  volume: () => number
  /**
   * Asked for each chunk. The answer lives with the owner, so muting outlasts a change of session
   * within the same call.
   */
  isMuted: () => boolean
  createAvatar: (callbacks: AvatarConnectionCallbacks) => AvatarConnection
  change: (patch: Partial<LiveConversationState>) => void
  /** The session can't go on. */
  fail: (message: string) => void
}

const NO_SOUND =
  'Audio playback is unavailable. You can keep speaking and read Vyn AI’s replies, or continue in text chat.'
const WITHOUT_AVATAR = 'Voice conversation continues without the avatar.'
const AVATAR_LOST = 'Avatar unavailable. Your voice conversation continues; this reply also appears in the transcript.'

const MAX_TRANSCRIPT_CHARACTERS = 24_000
const MAX_AVATAR_HEARD_MS = 240_000
const REPORT_SPACING_MS = 1_000
const RELEASE_LIMIT_MS = 2_000

/**
 * For requests whose failure changes nothing here; without a handler each would surface as an
 * unhandled rejection.
 */
const ignored = () => undefined

/**
 * One session of a conversation by voice: what the microphone hears goes out, what the assistant says is played, and
 * speaking over it stops it. Once it has ended, it changes nothing any more.
 */
export class LiveSession {
  /**
   * Made here and not by the service, so events that arrive while the start request is still
   * pending can already be matched to this session.
   */
  readonly id = crypto.randomUUID()
  /**
   * Taken at construction, so the times measured from it also include the wait for an earlier
   * session to let go of the microphone.
   */
  private readonly startedAt = performance.now()
  private readonly detector = new BargeInDetector()
  private readonly output = new VoicePlayer()
  private readonly player: LiveAudioPlayer
  private readonly leaving = new AbortController()
  private ended = false
  /** The service and the microphone are both there: from now on the user is heard. */
  private ready = false

  /**
   * Kept beside the finished handle so that the end can also stop a microphone that is still
   * opening.
   */
  private capturing: Promise<CaptureHandle> | null = null
  private capture: CaptureHandle | null = null
  private encoder: LivePcmEncoder | null = null

  /**
   * What the service last said, or 'listening' after an interruption here. The phase on screen can
   * differ from it while sound is still playing.
   */
  private service: LiveVoiceState = 'listening'
  private source: 'pcm' | 'avatar' = 'pcm'
  private item: string | null = null
  /**
   * Once false it stays false for this session: PCM is dropped and the avatar isn't started, while
   * transcripts go on.
   */
  private hasSound = true
  private wantsAvatar = false
  /** The service was asked for an avatar, wanted or not by now. */
  private expectsAvatar = false
  private avatar: AvatarConnection | null = null
  /**
   * Set by the first playback of an item and left alone by later reports, so that an interruption
   * can tell how long the avatar has been heard.
   */
  private avatarHeardSince: number | null = null
  /** Whose text stands in the transcript, for each side. */
  private readonly texts = { user: { item: '', text: '' }, assistant: { item: '', text: '' } }

  private metrics: LiveVoiceMetrics = {}
  /**
   * Set when the service leaves 'listening' for work; the first token and the first audio are
   * measured from here.
   */
  private responseStart: number | null = null
  private lastSpeech: number | null = null
  private firstHeard: string | null = null
  /**
   * Lets the first report through, since the distance to it is infinite.
   */
  private lastReport = Number.NEGATIVE_INFINITY

  constructor(private readonly options: LiveSessionOptions) {
    this.player = new LiveAudioPlayer(
      () => this.output.audioContext(),
      options.volume,
      playing => {
        // While the avatar is the source the player gets no audio, so its silence must not take
        // back the chance to interrupt.
        if (playing) this.change({ phase: 'speaking', canInterrupt: true })
        else if (this.source !== 'avatar') this.change({ canInterrupt: false })
      },
      () => {
        if (this.source !== 'avatar') this.showQuiet()
      },
    )
  }

  // --- Beginning and end ---

  async openOutput(): Promise<void> {
    // Stays false if the context can't be made or resumed, and also if it resumes without reaching
    // 'running'. This has to be settled before an avatar is prepared, which depends on sound.
    let isRunning = false
    try {
      const context = this.output.audioContext()
      await context.resume()
      isRunning = context.state === 'running'
    } catch {
      // The conversation goes on without sound.
    }
    if (isRunning) return
    this.hasSound = false
    this.change({ notice: NO_SOUND })
  }

  prepareAvatar(): void {
    this.wantsAvatar = true
    // Remains true even if no connection is made below, because the start request still asks for
    // an avatar; begin then finds none and tells the service to drop it.
    this.expectsAvatar = true
    if (!this.hasSound) {
      this.change({ avatarState: 'idle' })
      return
    }
    this.change({ avatarState: 'connecting' })
    this.avatar = this.options.createAvatar({
      sendOffer: async clientSdp => {
        if (!this.ended) await this.options.bridge.connectAvatar({ sessionId: this.id, clientSdp })
      },
      volume: this.options.volume,
      onPlaybackChanged: playing => this.avatarPlays(playing),
      onStream: avatarStream => this.change({ avatarStream }),
      onState: state => this.avatarIs(state),
    })
  }

  /** Opens the line to the service and the microphone, both at once. */
  async connect(input: Omit<LiveVoiceStartInput, 'sessionId'>): Promise<LiveVoiceStarted> {
    // The first failure rejects at once while the other half may still be under way. The owner
    // answers by ending the session, which also stops a microphone that opens afterwards.
    const [started] = await Promise.all([this.openLine(input), this.openMicrophone()])
    return started
  }

  /** The user is heard from now on. */
  begin(): void {
    const { bridge, fail } = this.options
    const sessionId = this.id
    // An avatar dropped before this point was only closed locally, so the service hears of it now.
    if (this.expectsAvatar && !this.avatar) bridge.disableAvatar({ sessionId }).catch(ignored)
    // Doesn't wait for the answer to playbackReady: the next chunk is already sent.
    this.ready = true
    bridge.playbackReady({ sessionId }).catch(() => {
      if (!this.ended) fail('The voice connection could not finish preparing audio. Please try again.')
    })
    this.reportRegularly()
    this.showService()
  }

  /** Resolves when the microphone is free, or takes too long for it, and the service told. */
  async end(): Promise<void> {
    // Comes first, so that whatever player and avatar report while they are being closed no longer
    // reaches the shown state.
    this.ended = true
    this.avatar?.close()
    this.player.stop()
    // Comes before the wait below, so a capture that is still opening gets the signal to give up.
    this.leaving.abort()
    await this.releaseMicrophone()
    this.output.close()
    await this.options.bridge.stop({ sessionId: this.id }).catch(ignored)
  }

  /** A microphone that never opens lets go by itself should it open after all. */
  private async releaseMicrophone(): Promise<void> {
    const released = this.capturing?.then(capture => capture.stop()).catch(ignored) // It may never have begun to listen.
    let timer: ReturnType<typeof setTimeout> | undefined
    const late = new Promise<void>(resolve => {
      timer = setTimeout(resolve, RELEASE_LIMIT_MS)
    })
    // With no capture begun, released is undefined and the race is over at once. Otherwise it
    // takes at most 2000 ms, so a stuck microphone can't hold up the next session for longer.
    await Promise.race([released, late])
    clearTimeout(timer)
  }

  private async openLine(input: Omit<LiveVoiceStartInput, 'sessionId'>): Promise<LiveVoiceStarted> {
    const started = await this.options.bridge.start({ sessionId: this.id, ...input })
    this.measure('connection_ms', this.startedAt)
    return started
  }

  private async openMicrophone(): Promise<void> {
    // Stored before it is awaited; otherwise an end during the opening would have nothing to stop.
    this.capturing = startAudioCapture(
      { onLevel: ignored, onChunk: (samples, rate) => this.hear(samples, rate) },
      {
        sampleRate: LIVE_VOICE_SAMPLE_RATE,
        chunkMs: LIVE_VOICE_CHUNK_MS,
        analyse: true,
        signal: this.leaving.signal,
      },
    )
    this.capture = await this.capturing
    this.measure('capture_ready_ms', this.startedAt)
    this.report({ microphone_buffer_ms: LIVE_VOICE_CHUNK_MS })
  }

  // --- The user ---

  private hear(samples: Float32Array, sampleRate: number): void {
    if (this.ended) return
    const { bridge, fail, isMuted } = this.options
    // The arriving chunks are the clock for reports. It stands before the muted check, so reports
    // go on while the user is muted.
    if (this.ready) this.reportRegularly()
    if (isMuted()) return
    // A reply counts from the moment the service works on it, not only once it is heard, so
    // speaking can also stop one that is still being prepared.
    const responds = this.isPlaying() || this.service !== 'listening'
    const { speech, interrupt } = this.detector.observe(samples, sampleRate, responds)
    if (speech) this.lastSpeech = performance.now()
    // Earlier chunks have still passed the detector and may have set lastSpeech, but nothing is
    // sent or interrupted yet.
    if (!this.ready) return
    // Precedes the sending, so the request to stop goes out before the words that caused it.
    if (interrupt) this.interrupt()
    try {
      // An encoder is bound to one source rate: the first chunk, a changed rate or a switch of
      // muting leads to a new one.
      if (this.encoder?.sourceRate !== sampleRate) this.encoder = new LivePcmEncoder(sampleRate)
      const pcm = this.encoder.encode(samples)
      if (pcm.length > 0) bridge.sendAudio({ sessionId: this.id, pcm })
    } catch {
      fail('The microphone audio could not be sent. Start voice mode again.')
    }
  }

  muteChanged(): void {
    // Applies to muting and unmuting alike: detector and encoder start afresh, so sound from
    // before the gap isn't joined to sound after it.
    this.detector.reset()
    this.encoder = null
  }

  /** Stops what the assistant says, or only this item; and tells how much of it was heard. */
  interrupt(itemId?: string): void {
    const { bridge } = this.options
    const since = performance.now()
    const heard = this.player.interruption(itemId)
    // A request to clear an item that the player doesn't have is dropped. Without an item the
    // method goes on, because a reply may be under way that hasn't sounded yet.
    if (itemId !== undefined && !heard) return
    const isAvatar = this.source === 'avatar'
    // Has to be read before the reset below. Heard since 1000 and interrupted at 3500.7 gives
    // 2500; an avatar not yet heard gives 0.
    const avatarHeard = this.avatarHeardSince === null ? 0 : Math.floor(since - this.avatarHeardSince)
    this.avatarHeardSince = null
    this.avatar?.clearPlayback()
    this.change({ canInterrupt: false, avatarPaused: true })
    const sessionId = this.id
    if (heard) {
      // The player counts its own audio, but for the avatar only the clock is known, capped here:
      // 250000 ms becomes 240000.
      const audioEndMs = isAvatar ? Math.min(MAX_AVATAR_HEARD_MS, avatarHeard) : heard.audioEndMs
      bridge.interrupt({ sessionId, itemId: heard.itemId, audioEndMs }).catch(ignored)
    } else bridge.interruptResponse({ sessionId }).catch(ignored)
    // Set without waiting for the service, so the next 'thinking' counts as a new response and
    // restarts its clock.
    this.service = 'listening'
    this.measure('interruption_ms', since)
    this.showService()
  }

  // --- The service ---

  receive(event: LiveVoiceEvent): void {
    const { fail } = this.options
    switch (event.type) {
      case 'error':
        fail(event.message)
        return
      case 'ended':
        fail('The voice connection ended. You can reconnect when you’re ready.')
        return
      case 'performance':
        this.report(event.metrics)
        return
      case 'ready':
        this.service = 'listening'
        this.showService()
        return
      case 'state':
        this.follow(event.state)
        return
      case 'transcript':
        this.write(event)
        return
      case 'avatar-unavailable':
        this.loseAvatar()
        return
      case 'avatar-ice':
        // Once the avatar is gone, the optional call skips the whole chain, and late connection
        // events do nothing.
        this.avatar?.connect(event.iceServers).catch(this.avatarFailed)
        return
      case 'avatar-answer':
        this.avatar?.acceptAnswer(event.serverSdp).catch(this.avatarFailed)
        return
      default:
        this.play(event)
    }
  }

  private follow(state: LiveVoiceState): void {
    const isAtWork = state === 'thinking' || state === 'checking'
    // Only the step out of 'listening' starts the clock. With 'thinking' at 100 and 'checking' at
    // 400, the response still counts from 100.
    if (isAtWork && this.service === 'listening') this.responseStart = performance.now()
    this.service = state
    if (isAtWork) this.change({ canInterrupt: true })
    this.showService()
  }

  private write({ role, itemId, text, final }: Extract<LiveVoiceEvent, { type: 'transcript' }>): void {
    const held = this.texts[role]
    const isNew = held.item !== itemId
    if (isNew && role === 'assistant') this.measure('first_token_ms', this.responseStart)
    // Text is a piece to append until the final one, which replaces everything: 'Hel' and 'lo'
    // make 'Hello', then a final 'Hello.' stands alone. A new item replaces the one before.
    const whole = isNew || final ? text : held.text + text
    // Cuts from the front, so the latest words stay.
    this.texts[role] = { item: itemId, text: whole.slice(-MAX_TRANSCRIPT_CHARACTERS) }
    this.change(role === 'user' ? { userText: this.texts.user.text } : { assistantText: this.texts.assistant.text })
  }

  private play(event: Extract<LiveVoiceEvent, { type: 'audio' | `playback-${string}` }>): void {
    try {
      // An item without a source is PCM. Audio that arrives while the avatar is the source, or
      // without sound, is dropped in the last branch.
      if (event.type === 'playback-start') this.beginItem(event.itemId, event.audioSource ?? 'pcm')
      else if (event.type === 'playback-done') this.player.finish(event.itemId)
      else if (event.type === 'playback-clear') this.interrupt(event.itemId)
      else if (this.source === 'pcm' && this.hasSound && this.player.append(event.itemId, event.pcm))
        this.heardFirst(event.itemId)
    } catch {
      // Failing playback costs the sound, not the session: the microphone and the transcript go
      // on.
      this.hasSound = false
      this.player.stop()
      this.avatar?.clearPlayback()
      this.change({ avatarPaused: true, notice: NO_SOUND })
    }
  }

  private beginItem(item: string, source: 'pcm' | 'avatar'): void {
    this.source = source
    // The player is told of avatar items too, though it gets no audio for them, because an
    // interruption asks it which item to name.
    if (!this.player.begin(item)) return
    // The same item begun again keeps its start time.
    if (item !== this.item) this.avatarHeardSince = null
    this.item = item
    this.change({ canInterrupt: true })
    if (source === 'avatar' && this.hasSound) {
      this.change({ avatarPaused: false })
      this.avatar?.startPlayback()
    } else this.avatar?.clearPlayback()
  }

  // --- The avatar ---

  private avatarIs(avatarState: 'connecting' | 'ready' | 'unavailable'): void {
    if (this.ended) return
    if (avatarState === 'unavailable') {
      this.avatarFailed()
      return
    }
    this.change({ avatarState })
    if (avatarState !== 'ready') return
    this.measure('avatar_ready_ms', this.startedAt)
    // If the service can't be told that the avatar is ready, the avatar is given up as if it had
    // failed.
    this.options.bridge.avatarReady({ sessionId: this.id }).catch(this.avatarFailed)
  }

  private avatarPlays(playing: boolean): void {
    if (this.ended || this.source !== 'avatar') return
    if (!playing) {
      this.showQuiet()
      return
    }
    this.change({ phase: 'speaking', canInterrupt: true })
    // Playback that resumes within an item must not restart its clock.
    if (this.item === null || this.avatarHeardSince !== null) return
    this.avatarHeardSince = performance.now()
    this.heardFirst(this.item)
  }

  /** The page can't show it. */
  readonly avatarFailed = (): void => {
    if (!this.ended) this.dropAvatar()
  }

  /** The user goes on without it. */
  leaveAvatar(): void {
    // Set before the drop, which picks its notice by it: leaving by choice isn't reported as a
    // loss.
    this.wantsAvatar = false
    this.dropAvatar()
  }

  private dropAvatar(): void {
    this.loseAvatar()
    // A service that isn't there yet is told when it is.
    if (this.ready) this.options.bridge.disableAvatar({ sessionId: this.id }).catch(ignored)
  }

  private loseAvatar(): void {
    const { avatar } = this
    // Source stays as it is, so an item begun for the avatar isn't taken over by the player; PCM
    // can sound again from the next playback-start.
    this.avatar = null
    avatar?.close()
    const notice = this.wantsAvatar ? AVATAR_LOST : WITHOUT_AVATAR
    this.change({ avatarState: 'unavailable', avatarStream: null, notice })
  }

  // --- What is shown and measured ---

  readActivity(): VoiceActivity {
    const output = this.source === 'avatar' ? this.avatar : this.player
    return {
      input: (!this.options.isMuted() && this.capture?.readActivity()) || SILENT_AUDIO_ACTIVITY,
      output: output?.readActivity() ?? SILENT_AUDIO_ACTIVITY,
    }
  }

  private isPlaying(): boolean {
    // Asks both, whatever the source is, since either may still be sounding after a switch.
    return this.player.isPlaying() || this.avatar?.isPlaying() === true
  }

  private change(patch: Partial<LiveConversationState>): void {
    if (!this.ended) this.options.change(patch)
  }

  /** What is heard comes first: as long as the assistant is heard, it speaks. */
  private showService(): void {
    // Before begin, the phase stays 'connecting' whatever the service reports.
    if (this.ready && !this.isPlaying()) this.change({ phase: this.service })
  }

  /** Nothing is heard any more, whatever the service says. */
  private showQuiet(): void {
    // A service that still says 'speaking' is shown as 'listening' once the sound is over;
    // 'thinking' is shown as it is.
    this.change({ phase: this.service === 'speaking' ? 'listening' : this.service })
  }

  private heardFirst(item: string): void {
    // Runs for each chunk the player accepts, but an item is measured only once.
    if (this.firstHeard === item) return
    this.firstHeard = item
    this.measure('first_audio_ms', this.responseStart)
    this.measure('perceived_response_ms', this.lastSpeech)
  }

  private measure(name: LiveVoiceMetric, since: number | null): void {
    // Without a starting point, such as a greeting before the user has spoken, the value is left
    // out rather than reported as zero.
    if (since !== null) this.report({ [name]: performance.now() - since })
  }

  private report(metrics: LiveVoiceMetrics): void {
    // The owner's store replaces metrics as a whole, so the merged set is passed on, not just the
    // new values.
    this.metrics = { ...this.metrics, ...metrics }
    this.change({ metrics: this.metrics })
  }

  private reportRegularly(): void {
    const now = performance.now()
    // With the last report at 5000, a chunk at 5900 is skipped and one at 6020 reports.
    if (now - this.lastReport < REPORT_SPACING_MS) return
    this.lastReport = now
    const { bridge } = this.options
    const sessionId = this.id
    bridge.measureLatency({ sessionId }).catch(ignored)
    this.report({ playback_buffer_ms: this.player.bufferedMs() })
    bridge.telemetry({ sessionId, metrics: this.metrics }).catch(ignored)
  }
}
