/*
 * Drives startAudioCapture through fake browser audio, so that each outcome can be checked for a
 * microphone left open. Before each test the globals are replaced and the shared variables reset;
 * a test then changes `permission` or `supportedRate` before it starts a capture. The fakes record
 * their contexts and ports, and the tests read there what was closed or detached. Each test ends
 * with expectFree, because the module under test remembers its owner from one test to the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startAudioCapture } from './capture.ts'

const handlers = { onLevel: vi.fn(), onChunk: vi.fn() }
const heard = { samples: Float32Array.of(1), rms: 1, sampleRate: 24_000 }
const contexts: { sampleRate: number; state: string }[] = []
let ports: { onmessage: ((message: object) => void) | null }[]
let track: { stop: () => void }
let permission: () => Promise<unknown>
let supportedRate: number

const node = { connect: () => undefined, disconnect: () => undefined }

beforeEach(() => {
  contexts.length = 0
  ports = []
  track = { stop: vi.fn() }
  supportedRate = 24_000
  permission = async () => ({ getTracks: () => [track] })
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: () => permission() } })
  vi.stubGlobal(
    'AudioContext',
    class {
      sampleRate: number
      state = 'suspended'
      audioWorklet = {
        addModule: async () => {
          // A context of the wrong rate fails here, which sends the capture to its second attempt
          // without a rate.
          if (this.sampleRate !== supportedRate) throw new Error('This rate is not supported.')
        },
      }
      /**
       * The second attempt passes undefined as the rate, so this default plays the device's own.
       */
      constructor({ sampleRate = 48_000 }) {
        this.sampleRate = sampleRate
        contexts.push(this)
      }
      createMediaStreamSource = () => node
      async resume() {
        this.state = 'running'
      }
      async close() {
        this.state = 'closed'
      }
    },
  )
  vi.stubGlobal(
    'AudioWorkletNode',
    class {
      port = { onmessage: null, postMessage() {} }
      connect = node.connect
      disconnect = node.disconnect
      constructor() {
        ports.push(this.port)
      }
    },
  )
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})

/** Nothing of an attempt may keep the microphone. */
const expectFree = async () => {
  // The context is closed by a timer 50 ms after the stop, so this has to wait.
  await vi.waitFor(() => expect(contexts.filter(({ state }) => state !== 'closed')).toEqual([]))
  // A test may have left a refusing or aborting permission behind, and the next capture must get
  // through.
  permission = async () => ({ getTracks: () => [track] })
  const next = await startAudioCapture(handlers, { sampleRate: supportedRate })
  await next.stop()
}

it('hands over what it hears until it is stopped, one capture at a time', async () => {
  const capture = await startAudioCapture(handlers, { sampleRate: 24_000 })
  await expect(startAudioCapture(handlers)).rejects.toThrow('The microphone is already in use.')
  const hear = ports[0]?.onmessage
  hear?.({ data: heard })
  expect(handlers.onLevel).toHaveBeenCalledWith(1)
  expect(handlers.onChunk).toHaveBeenCalledWith(heard.samples, 24_000)
  // Both calls share one promise, so stopping twice at once releases once.
  await Promise.all([capture.stop(), capture.stop()])
  expect(ports[0]?.onmessage).toBeNull()
  expect(track.stop).toHaveBeenCalled()
  await expectFree()
})

it('takes the device’s rate when it can’t have the other', async () => {
  supportedRate = 48_000
  const capture = await startAudioCapture(handlers, { sampleRate: 24_000 })
  expect(capture.sampleRate).toBe(48_000)
  await capture.stop()
  await expectFree()
})

// The last name has no sentence of its own and gets the general one.
it.each([
  ['NotAllowedError', 'Microphone access was refused. Allow Orvanta to use the microphone and try again.'],
  ['NotFoundError', 'No microphone was found on this computer.'],
  ['AbortError', 'The microphone could not be started.'],
])('says what %s means', async (name, sentence) => {
  permission = () => Promise.reject(Object.assign(new Error('no'), { name }))
  await expect(startAudioCapture(handlers)).rejects.toThrow(sentence)
  await expectFree()
})

it('lets go of the microphone when it was given too late', async () => {
  const leaving = new AbortController()
  permission = async () => {
    leaving.abort()
    return { getTracks: () => [track] }
  }
  await expect(startAudioCapture(handlers, { signal: leaving.signal })).rejects.toThrow('Listening was cancelled.')
  // Counted before expectFree, whose own capture stops the same track again.
  expect(track.stop).toHaveBeenCalledOnce()
  await expectFree()
})
