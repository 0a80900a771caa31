/*
 * Drives LiveAvatarConnection through a peer, streams and an audio context whose every step the
 * tests take by hand. A test makes a connection with create, opens it, then plays the remote side
 * through Peer.last and the shared variables: level is what the analyser hears, volumes what the
 * gain was set to, and resume lets the newest waiting context run. The clock is faked, so time
 * limits pass by advancing it. A test has to end its connection, or the check after it finds the
 * timers still running.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { settings } from '../../../shared/settings.ts'
import { LiveAvatarConnection } from './avatar-connection.ts'

const server = { urls: [`turn:${settings.avatarRelayDomain}:3478`], username: 'u', credential: 'c' }
/**
 * The keys stand in the same order as in the connection's own encoding, so an offer that was sent
 * can be compared as one string.
 */
const description = (type: string, line = 'a=recvonly') =>
  btoa(JSON.stringify({ type, sdp: `v=0\r\nm=video 9\r\n${line}\r\n` }))

class Track {
  onended: (() => void) | null = null
  stop = vi.fn()
  constructor(readonly kind: 'audio' | 'video') {}
}
class Stream {
  private readonly tracks: Track[]
  constructor(tracks: Track[] = []) {
    this.tracks = [...tracks]
  }
  addTrack = (track: Track) => void this.tracks.push(track)
  getTracks = () => this.tracks
  getVideoTracks = () => this.tracks.filter(({ kind }) => kind === 'video')
}

/** The browser's side, as far as the test lets it come. */
class Peer extends EventTarget {
  static last: Peer
  static line = 'a=recvonly'
  static gathers = true
  connectionState = 'new'
  iceGatheringState = 'gathering'
  localDescription: { type: string; sdp: string } | null = null
  ontrack: ((event: { track: Track }) => void) | null = null
  onconnectionstatechange: (() => void) | null = null
  remote: unknown[] = []
  close = vi.fn()
  constructor(readonly configuration: object) {
    super()
    Peer.last = this
  }
  addTransceiver = vi.fn()
  getReceivers = () => []
  createOffer = async () => ({ type: 'offer', sdp: `v=0\r\nm=video 9\r\n${Peer.line}\r\n` })
  async setLocalDescription(offer: { type: string; sdp: string }) {
    this.localDescription = offer
    // Complete before anybody listens, and without an event: only the first look in gather can
    // notice it. With gathers off the state stays as it is, and the time limit has to end the
    // wait.
    if (Peer.gathers) this.iceGatheringState = 'complete'
  }
  async setRemoteDescription(answer: unknown) {
    this.remote.push(answer)
  }
  connect() {
    this.connectionState = 'connected'
    this.onconnectionstatechange?.()
  }
}

let level: number
let volumes: number[]
let resume: () => void

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(Peer, { line: 'a=recvonly', gathers: true })
  level = 0
  volumes = []
  // Hands back its argument as the browser's connect does, because openOutput chains one connect
  // onto another.
  const node = () => ({ connect: (next: unknown) => next, disconnect: vi.fn() })
  vi.stubGlobal('RTCPeerConnection', Peer)
  vi.stubGlobal('MediaStream', Stream)
  vi.stubGlobal(
    'Audio',
    class {
      play = async () => undefined
      pause = vi.fn()
    },
  )
  vi.stubGlobal(
    'AudioContext',
    class {
      state = 'suspended'
      currentTime = 0
      sampleRate = 24_000
      destination = {}
      resume = () =>
        new Promise<void>(resolve => {
          // The bare name is the module's variable, not the field. Each further call of the
          // context's resume puts a new function here.
          resume = () => {
            this.state = 'running'
            resolve()
          }
        })
      close = async () => undefined
      createMediaStreamSource = node
      /**
       * Only setValueAtTime is recorded; the plain value of 0 that openOutput assigns leaves no
       * entry.
       */
      createGain = () => ({ ...node(), gain: { setValueAtTime: (value: number) => volumes.push(value) } })
      createAnalyser = () => ({
        ...node(),
        context: this,
        getFloatTimeDomainData: (samples: Float32Array) => samples.fill(level),
        getByteFrequencyData: () => undefined,
      })
    },
  )
})
afterEach(() => {
  // Has to be counted before the real timers return. A connection left open would still hold its
  // measuring interval.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const create = (volume?: () => number) => {
  const calls = {
    sendOffer: vi.fn(async () => undefined),
    onStream: vi.fn(),
    onState: vi.fn(),
    onPlaybackChanged: vi.fn(),
  }
  const connection = new LiveAvatarConnection({ ...calls, volume })
  const states = () => calls.onState.mock.calls.flat()
  return { connection, states, ...calls }
}
const settled = () => vi.advanceTimersByTimeAsync(0)

// A different part comes last in each row, the sound output, the connection or the sound track, so
// each of these has to complete the whole by its own path.
it.each([
  ['connect', 'video', 'audio', 'resume'],
  ['resume', 'audio', 'video', 'connect'],
  ['video', 'resume', 'connect', 'audio'],
])('is ready when %s, %s, %s and %s have come', async (...order) => {
  const { connection, states, sendOffer, onStream } = create()
  await connection.connect([server])
  expect(Peer.last.configuration).toMatchObject({ iceTransportPolicy: 'relay', bundlePolicy: 'max-bundle' })
  expect(sendOffer).toHaveBeenCalledExactlyOnceWith(description('offer'))
  await connection.acceptAnswer(description('answer'))
  const happens: Record<string, () => void> = {
    connect: () => Peer.last.connect(),
    video: () => Peer.last.ontrack?.({ track: new Track('video') }),
    audio: () => Peer.last.ontrack?.({ track: new Track('audio') }),
    resume: () => resume(),
  }
  for (const step of order) {
    expect(states()).toEqual(['connecting'])
    happens[step]?.()
    await settled()
  }
  expect(states()).toEqual(['connecting', 'ready'])
  // As long as the connecting limit: had it not been cleared on getting ready, the state would
  // turn to unavailable here.
  await vi.advanceTimersByTimeAsync(25_000)
  connection.close()
  // Neither a second close nor a connect after it may tell anything, so the stream is taken back
  // just once.
  connection.close()
  await connection.connect([server])
  expect(onStream.mock.calls.filter(([stream]) => stream === null)).toHaveLength(1)
  expect(states()).toEqual(['connecting', 'ready'])
})

it.each<[string, (connection: LiveAvatarConnection) => unknown]>([
  ['an answer that is an offer', connection => connection.acceptAnswer(description('offer'))],
  [
    'a second answer',
    async connection => {
      await connection.acceptAnswer(description('answer'))
      await connection.acceptAnswer(description('answer'))
    },
  ],
  [
    'a second sound',
    () => {
      for (let count = 0; count < 2; count++) Peer.last.ontrack?.({ track: new Track('audio') })
    },
  ],
  ['25 seconds', () => vi.advanceTimersByTimeAsync(25_000)],
])('gives up after %s', async (_, happens) => {
  const { connection, states } = create()
  await connection.connect([server])
  await happens(connection)
  expect(states()).toEqual(['connecting', 'unavailable'])
  expect(Peer.last.close).toHaveBeenCalledOnce()
})

it('sends nothing to strangers, nor an offer to be seen', async () => {
  const stranger = create()
  await stranger.connection.connect([{ urls: ['stun:elsewhere.test:3478'] }])
  expect(stranger.states()).toEqual(['unavailable'])
  // The browser's own offer now promises to send as well. It is refused after connecting was
  // announced, whereas the foreign server above is refused before.
  Peer.line = 'a=sendrecv'
  const { connection, states, sendOffer } = create()
  await connection.connect([server])
  expect(sendOffer).not.toHaveBeenCalled()
  expect(states()).toEqual(['connecting', 'unavailable'])
})

it('offers after eight seconds what it has found', async () => {
  Peer.gathers = false
  const { connection, sendOffer } = create()
  // Not awaited yet, since it can't finish until the clock has moved: at 7,999 ms the offer is
  // still held back, at 8,000 it goes out.
  const connecting = connection.connect([server])
  await vi.advanceTimersByTimeAsync(7_999)
  expect(sendOffer).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  await connecting
  expect(sendOffer).toHaveBeenCalledOnce()
  connection.close()
})

it('is heard when an answer is its own, also when its sound comes later', async () => {
  const { connection, onPlaybackChanged } = create(() => 1.5)
  await connection.connect([server])
  connection.startPlayback()
  // Forgets the value set before there was a sound. The one that follows comes from the track's
  // arrival, with 1.5 brought down to 1.
  volumes = []
  Peer.last.ontrack?.({ track: new Track('audio') })
  expect(volumes).toEqual([1])
  level = 0.1
  await vi.advanceTimersByTimeAsync(40)
  expect(connection.isPlaying()).toBe(true)
  // The last loud measurement is the starting point. Ten silent ones later exactly 400 ms have
  // passed, which is still a pause; the eleventh, at 440 ms, ends the playing.
  level = 0
  await vi.advanceTimersByTimeAsync(400)
  expect(connection.isPlaying()).toBe(true)
  await vi.advanceTimersByTimeAsync(40)
  expect(onPlaybackChanged.mock.calls).toEqual([[true], [false]])
  connection.clearPlayback()
  expect(volumes.at(-1)).toBe(0)
  connection.close()
})
