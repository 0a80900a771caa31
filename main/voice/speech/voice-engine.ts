/*
 * Turns calls into numbered requests to a speech process and settles their promises when the
 * answers come. A request starts the process if none runs, is kept in a map under its id, and
 * leaves that map by an answer, a timeout, a failed send or the end of the process. What is loaded
 * is remembered here, so that a model isn't loaded twice, and forgotten as soon as the process is
 * gone. Transcripts and faults belong to no request and go to the listeners.
 */
import type { Stop } from '../../../platform/index.ts'
import { fields } from '../../../shared/plain-checks.ts'
import type { VoiceTranscript } from '../../../shared/voice.ts'
import { type Clock, errorText, type Log } from '../../core/index.ts'
import type {
  RecognizerPaths,
  SynthesizedSpeech,
  SynthesizerPaths,
  VoiceCommand,
  VoiceWorkerReply,
  VoiceWorkerRequest,
} from '../../voice-worker/index.ts'

const DEFAULT_TIMEOUT_MS = 90_000
const SHUTTING_DOWN = 'Voice mode is shutting down.'
const STOPPED = 'The voice engine stopped unexpectedly. Try again.'

/** The engine can't load these files, which must be damaged. */
export class UnusableModel extends Error {}

/** How the process ends when the engine gives up, and not because somebody else ended it. */
const gaveUp = (code: number | null, signal: string | null): boolean =>
  code === 255 || ['SIGABRT', 'SIGSEGV', 'SIGBUS'].includes(signal ?? '')

/** The speech process as the engine uses it. */
export interface SpeechProcess {
  /**
   * Requests that await an answer have ids from 1 upwards; 0 marks sound, which gets none.
   */
  send(request: VoiceWorkerRequest): void
  on(event: 'message', listener: (reply: VoiceWorkerReply) => void): unknown
  on(event: 'error', listener: (failure: Error) => void): unknown
  on(event: 'exit', listener: (code: number | null, signal: string | null) => void): unknown
  kill(): unknown
}

interface VoiceEngineOptions {
  spawn(): SpeechProcess
  clock: Clock
  log: Log
  requestTimeoutMs?: number
}

/**
 * Stands in the map from just before the send until take() removes it.
 */
interface Waiting {
  /** The command whose answer is awaited. */
  type: VoiceCommand['type']
  resolve(result: unknown): void
  reject(failure: Error): void
  stopTimer: Stop
}

interface EngineEvents {
  transcript: VoiceTranscript
  fault: string
}

/** The one client of the speech process, which starts with the first request and is replaced when it ends. */
export class VoiceEngine {
  private process: SpeechProcess | null = null
  /**
   * Goes on counting when the process is replaced, so an id is not used twice in one engine.
   */
  private lastId = 0
  private readonly waiting = new Map<number, Waiting>()
  /**
   * The paths of the loaded recognizer as JSON text; null until a load has succeeded.
   */
  private recognizer: string | null = null
  private recognizerLoad: Promise<void> | null = null
  /**
   * Set when a load begins, not when it succeeds. Whether the voice is usable shows in voiceLoad
   * and sampleRate.
   */
  private voiceId: string | null = null
  private sampleRate: number | null = null
  private voiceLoad: Promise<{ sampleRate: number }> | null = null
  private shuttingDown = false
  private readonly listeners = { transcript: new Set(), fault: new Set() } as {
    [Event in keyof EngineEvents]: Set<(value: EngineEvents[Event]) => void>
  }

  constructor(private readonly options: VoiceEngineOptions) {}

  on<Event extends keyof EngineEvents>(event: Event, listener: (value: EngineEvents[Event]) => void): Stop {
    this.listeners[event].add(listener)
    return () => this.listeners[event].delete(listener)
  }

  loadRecognizer(paths: RecognizerPaths): Promise<void> {
    const key = JSON.stringify(paths)
    if (this.recognizer === key) return Promise.resolve()
    if (this.recognizerLoad) return this.recognizerLoad
    const load = this.request({ type: 'stt:load', paths })
      .then(() => {
        // Runs after the assignment below, as promise callbacks come later. If a crash has cleared
        // the field meanwhile, this load must not mark the recognizer as present.
        if (this.recognizerLoad === load) this.recognizer = key
      })
      .finally(() => {
        if (this.recognizerLoad === load) this.recognizerLoad = null
      })
    this.recognizerLoad = load
    return load
  }

  async startSession(sessionId: string): Promise<void> {
    await this.request({ type: 'stt:start', sessionId })
  }

  async resetSession(sessionId: string): Promise<void> {
    await this.request({ type: 'stt:reset', sessionId })
  }

  /** Answers all that was said in the session. */
  async stopSession(sessionId: string): Promise<{ text: string }> {
    // Also the way to drop a session: the caller may ignore the text.
    return (await this.request({ type: 'stt:stop', sessionId })) as { text: string }
  }

  /** Sound is dropped while no process runs; none is started for it. */
  acceptAudio(sessionId: string, sampleRate: number, samples: Float32Array): void {
    try {
      this.process?.send({ id: 0, type: 'stt:audio', sessionId, sampleRate, samples })
    } catch (failure) {
      this.options.log('warn', 'Voice audio chunk was dropped', { message: errorText(failure) })
    }
  }

  /** It is loaded, or about to be. */
  hasVoice(voiceId: string): boolean {
    // After a failed load the id is still there but both others are null, so the voice counts as
    // missing and the next call loads it again.
    return this.voiceId === voiceId && (this.voiceLoad !== null || this.sampleRate !== null)
  }

  loadSynthesizer(voiceId: string, paths: SynthesizerPaths): Promise<{ sampleRate: number }> {
    if (this.voiceId === voiceId) {
      if (this.voiceLoad) return this.voiceLoad
      if (this.sampleRate !== null) return Promise.resolve({ sampleRate: this.sampleRate })
    }
    // The new voice takes over at once. If "b" is asked for while "a" is loading, the caller for
    // "a" still gets its rate, but that rate isn't stored, because voiceLoad is by then the load
    // of "b".
    this.voiceId = voiceId
    this.sampleRate = null
    const load = this.request({ type: 'tts:load', voiceId, paths })
      .then(result => {
        const sampleRate = Number(fields(result).sampleRate)
        if (this.voiceLoad === load) this.sampleRate = sampleRate
        return { sampleRate }
      })
      .finally(() => {
        if (this.voiceLoad === load) this.voiceLoad = null
      })
    this.voiceLoad = load
    return load
  }

  async speak(utteranceId: string, text: string, speed: number): Promise<SynthesizedSpeech> {
    return (await this.request({ type: 'tts:speak', utteranceId, text, speed })) as SynthesizedSpeech
  }

  async cancelSpeech(utteranceId: string): Promise<unknown> {
    // Without a process there is no speech to cancel, and none is started for it.
    return this.process ? this.request({ type: 'tts:cancel', utteranceId }) : undefined
  }

  /** The process may hold what a file no longer says: the next request starts another. */
  renew(): void {
    // Goes the way of a crash: open requests fail and listeners hear a fault, so a running
    // listening session ends too.
    if (this.process) this.crashed('The speech models have changed.')
  }

  async dispose(): Promise<void> {
    // Set first, so that nothing which reacts to the failures can start a new process. The field
    // is emptied before the kill, which makes the exit that follows no fault.
    this.shuttingDown = true
    const { process } = this
    this.process = null
    this.failAll(SHUTTING_DOWN)
    process?.kill()
  }

  private request(command: VoiceCommand): Promise<unknown> {
    return new Promise((resolve, reject) => {
      // Thrown inside the promise, so the caller gets a rejection and not an exception. The same
      // holds for a failing spawn or send.
      if (this.shuttingDown) throw new Error(SHUTTING_DOWN)
      const process = this.running()
      const id = ++this.lastId
      const stopTimer = this.options.clock.after(this.options.requestTimeoutMs ?? DEFAULT_TIMEOUT_MS, () => {
        // Rejected before the process is given up, so the caller reads that it took too long and
        // not that the engine stopped. Other kinds of request leave the process running.
        this.take(id)?.reject(new Error('The voice engine took too long to respond.'))
        // A sentence that never ends would hold up all that follow.
        if (command.type === 'tts:speak' && this.process === process) this.crashed('The voice engine hangs.')
      })
      // Entered before the send, so an answer can't come too early. If the send fails, take()
      // removes the entry and stops its timer.
      this.waiting.set(id, { type: command.type, resolve, reject, stopTimer })
      try {
        process.send({ id, ...command })
      } catch (failure) {
        this.take(id)
        throw failure
      }
    })
  }

  private running(): SpeechProcess {
    if (this.process) return this.process
    const process = this.options.spawn()
    this.process = process
    // What an older process still has to say changes nothing.
    const ifRunning =
      <Values extends unknown[]>(act: (...values: Values) => void) =>
      (...values: Values) => {
        // Compares the process itself: after a replacement, a late exit of the old one must not
        // bring down the new one.
        if (this.process === process) act(...values)
      }
    process.on(
      'message',
      ifRunning((reply: VoiceWorkerReply) => this.receive(reply)),
    )
    process.on(
      'error',
      ifRunning((failure: Error) => this.crashed(failure.message)),
    )
    process.on(
      'exit',
      ifRunning((code: number | null, signal: string | null) =>
        this.crashed(`The voice engine stopped (code ${code ?? signal}).`, gaveUp(code, signal)),
      ),
    )
    return process
  }

  private receive(reply: VoiceWorkerReply): void {
    if ('type' in reply) {
      if (reply.type === 'transcript') {
        const { sessionId, text, final } = reply
        this.publish('transcript', { sessionId, text, final })
      } else this.publish('fault', reply.message)
      return
    }
    // Nothing is found for an answer that came after its timeout, and it is dropped.
    const waiting = this.take(reply.id)
    if (reply.ok) waiting?.resolve(reply.result)
    else waiting?.reject(waiting.type === 'tts:load' ? new UnusableModel(reply.error) : new Error(reply.error))
  }

  /**
   * Whoever gets the entry is the one to settle it: it is removed and its timer stopped in the
   * same step, so a second caller finds nothing.
   */
  private take(id: number): Waiting | undefined {
    const waiting = this.waiting.get(id)
    this.waiting.delete(id)
    waiting?.stopTimer()
    return waiting
  }

  private crashed(reason: string, byItself = false): void {
    // The process carries out one command after the other: the first that has no answer is the one it ended at.
    const [first] = this.waiting
    // A map keeps the order of insertion. With a load as id 4 and a sentence as id 5, the load is
    // blamed on its files and the sentence just fails; with another request in front, the load
    // isn't blamed.
    if (byItself && first?.[1].type === 'tts:load') this.take(first[0])?.reject(new UnusableModel(STOPPED))
    // After an error of the line to it, it may still run.
    this.process?.kill()
    // All that was loaded is forgotten before the fault is published, so a listener that makes a
    // request right away gets a new process and loads again.
    this.process = null
    this.recognizer = null
    this.recognizerLoad = null
    this.voiceId = null
    this.sampleRate = null
    this.voiceLoad = null
    this.failAll(STOPPED)
    this.options.log('warn', 'Voice worker ended', { reason })
    this.publish('fault', reason)
  }

  private failAll(sentence: string): void {
    for (const id of [...this.waiting.keys()]) this.take(id)?.reject(new Error(sentence))
  }

  private publish<Event extends keyof EngineEvents>(event: Event, value: EngineEvents[Event]): void {
    // Goes through a copy, so a listener that adds or removes others doesn't change who hears this
    // value.
    for (const listener of [...this.listeners[event]]) listener(value)
  }
}
