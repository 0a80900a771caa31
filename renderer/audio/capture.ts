import { type AudioActivity, AudioActivityAnalyser, SILENT_AUDIO_ACTIVITY } from './audio-activity.ts'

/** The length of the chunks in which live voice and spoken approvals send what they hear. */
export const LIVE_VOICE_CHUNK_MS = 40
const WORKLET_URL = '/audio/pcm-capture-worklet.js'

/** As the worklet sends it. */
interface CaptureChunk {
  samples: Float32Array
  rms: number
  sampleRate: number
}

export interface CaptureOptions {
  signal?: AbortSignal
  /** Asked for; the capture says which one it got. */
  sampleRate?: number
  /** 100 without one. */
  chunkMs?: number
  /** Measures what is heard. */
  analyse?: boolean
}

/** Called once for each chunk, the level first. */
export interface CaptureHandlers {
  onLevel: (rms: number) => void
  onChunk: (samples: Float32Array, sampleRate: number) => void
}

export interface CaptureHandle {
  readonly sampleRate: number
  readActivity: () => AudioActivity
  /** Resolves when the microphone is free again. */
  stop: () => Promise<void>
}

const cancelled = () => new Error('Listening was cancelled.')
const refusals: Record<string, string> = {
  NotAllowedError: 'Microphone access was refused. Allow Orvanta to use the microphone and try again.',
  SecurityError: 'Microphone access was refused. Allow Orvanta to use the microphone and try again.',
  NotFoundError: 'No microphone was found on this computer.',
}

const openMicrophone = async (): Promise<MediaStream> => {
  // A page without a secure origin has none.
  const devices = navigator.mediaDevices as MediaDevices | undefined
  if (!devices?.getUserMedia) throw new Error('This computer has no microphone access available.')
  const audio = { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true }
  try {
    return await devices.getUserMedia({ audio, video: false })
  } catch (failure) {
    const reason = failure instanceof Error ? refusals[failure.name] : undefined
    throw new Error(reason ?? 'The microphone could not be started.', { cause: failure })
  }
}

const stopTracks = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop()
}
const LAST_RENDERING_MS = 50

/** It may be closed already. */
const close = (context: AudioContext) => context.close().catch(() => undefined)

interface Source {
  context: AudioContext
  source: MediaStreamAudioSourceNode
}

/** Without a rate the device's own is taken. */
const attach = async (stream: MediaStream, sampleRate?: number): Promise<Source> => {
  const context = new AudioContext({ sampleRate })
  try {
    await context.audioWorklet.addModule(WORKLET_URL)
    return { context, source: context.createMediaStreamSource(stream) }
  } catch (failure) {
    await close(context)
    throw failure
  }
}

const assertRunning = async (context: AudioContext): Promise<void> => {
  if (context.state === 'suspended') await context.resume()
  if ((context.state as AudioContextState) !== 'running')
    throw new Error('The microphone audio is not ready. Please try again.')
}

const createCapture = async (
  { onLevel, onChunk }: CaptureHandlers,
  { signal, sampleRate, chunkMs = 100, analyse = false }: CaptureOptions,
): Promise<CaptureHandle> => {
  if (signal?.aborted) throw cancelled()
  const stream = await openMicrophone()
  const silence = () => stopTracks(stream)
  if (signal?.aborted) {
    silence()
    throw cancelled()
  }
  signal?.addEventListener('abort', silence, { once: true })
  let release = async () => {
    signal?.removeEventListener('abort', silence)
    silence()
  }
  try {
    const { context, source } = await attach(stream, sampleRate).catch(() => attach(stream))
    const releaseStream = release
    let analyser: AudioActivityAnalyser | null = null
    let worklet: AudioWorkletNode | null = null
    release = async () => {
      if (worklet) {
        worklet.port.onmessage = null
        worklet.port.postMessage('end')
      }
      source.disconnect()
      worklet?.disconnect()
      analyser?.disconnect()
      analyser = null
      await releaseStream()
      // Closed before it has rendered once more, the context would keep its nodes for as long as the page lives.
      setTimeout(() => void close(context), LAST_RENDERING_MS)
    }
    worklet = new AudioWorkletNode(context, 'orvanta-pcm-capture', {
      numberOfInputs: 1,
      numberOfOutputs: 0,
      channelCount: 1,
      processorOptions: { chunkMs },
    })
    source.connect(worklet)
    if (analyse) {
      analyser = new AudioActivityAnalyser(context)
      source.connect(analyser.node)
    }
    await assertRunning(context)
    if (signal?.aborted) throw cancelled()
    worklet.port.onmessage = ({ data }: MessageEvent<CaptureChunk>) => {
      onLevel(data.rms)
      onChunk(data.samples, data.sampleRate || context.sampleRate)
    }
    return {
      sampleRate: context.sampleRate,
      readActivity: () => analyser?.read() ?? SILENT_AUDIO_ACTIVITY,
      stop: () => release(),
    }
  } catch (failure) {
    await release()
    throw failure
  }
}

/** Whoever listens in this window. */
let captureOwner: object | null = null

/** Hands over what the microphone hears, chunk by chunk. One capture runs at a time. */
export const startAudioCapture = async (
  handlers: CaptureHandlers,
  options: CaptureOptions = {},
): Promise<CaptureHandle> => {
  if (captureOwner) throw new Error('The microphone is already in use. End the current listening session first.')
  const owner = {}
  captureOwner = owner
  const release = () => {
    if (captureOwner === owner) captureOwner = null
  }
  try {
    const capture = await createCapture(handlers, options)
    let stopping: Promise<void> | undefined
    return {
      ...capture,
      stop() {
        stopping ??= capture.stop().finally(release)
        return stopping
      },
    }
  } catch (failure) {
    release()
    throw failure
  }
}
