import engine from 'sherpa-onnx-node'
import type { RecognizerPaths, VoiceWorkerReply } from './protocol.ts'

type Recognizer = InstanceType<typeof engine.OnlineRecognizer>
type Stream = ReturnType<Recognizer['createStream']>

interface ListeningSession {
  stream: Stream
  sampleRate: number
  /** What was last told of the phrase that is being said. */
  told: string
  /** The phrases that are settled. */
  phrases: string[]
}

/** The engine keeps the last word back until it has heard that nothing follows. */
const SILENCE_SECONDS = 0.3

/** Turns the sound of listening sessions into text. */
export class SpeechListener {
  private recognizer: Recognizer | null = null
  private readonly sessions = new Map<string, ListeningSession>()

  constructor(private readonly tell: (reply: VoiceWorkerReply) => void) {}

  load({ tokens, encoder, decoder, joiner }: RecognizerPaths): void {
    this.sessions.clear()
    this.recognizer = new engine.OnlineRecognizer({
      featConfig: { sampleRate: 16_000, featureDim: 80 },
      modelConfig: { transducer: { encoder, decoder, joiner }, tokens, numThreads: 1, provider: 'cpu', debug: 0 },
      decodingMethod: 'greedy_search',
      enableEndpoint: true,
      rule1MinTrailingSilence: 2.4,
      rule2MinTrailingSilence: 1.2,
      rule3MinUtteranceLength: 20,
    })
  }

  start(sessionId: string): void {
    this.sessions.set(sessionId, { stream: this.loaded.createStream(), sampleRate: 0, told: '', phrases: [] })
  }

  /** Sound of a session that isn't listening is dropped. */
  hear(sessionId: string, sampleRate: number, samples: Float32Array): void {
    const session = this.sessions.get(sessionId)
    if (!session) return
    // One stream takes one rate only: a second would end the process.
    if (session.sampleRate !== 0 && session.sampleRate !== sampleRate) {
      this.settle(sessionId, session)
      session.stream = this.loaded.createStream()
    }
    session.sampleRate = sampleRate
    session.stream.acceptWaveform({ sampleRate, samples })
    const text = this.read(session)
    if (this.loaded.isEndpoint(session.stream)) {
      this.settle(sessionId, session)
      this.loaded.reset(session.stream)
    } else if (text !== session.told) {
      session.told = text
      this.tell({ type: 'transcript', sessionId, text, final: false })
    }
  }

  /** Forgets what was said so far. */
  reset(sessionId: string): void {
    const session = this.sessions.get(sessionId)
    if (session) Object.assign(session, { stream: this.loaded.createStream(), sampleRate: 0, told: '', phrases: [] })
  }

  /** Ends the session; answers all that was said in it. */
  stop(sessionId: string): { text: string } {
    const session = this.sessions.get(sessionId)
    if (!session) return { text: '' }
    this.sessions.delete(sessionId)
    this.settle(sessionId, session)
    return { text: session.phrases.join(' ') }
  }

  private get loaded(): Recognizer {
    if (!this.recognizer) throw new Error('The speech recognition model is not loaded.')
    return this.recognizer
  }

  private read({ stream }: ListeningSession): string {
    while (this.loaded.isReady(stream)) this.loaded.decode(stream)
    return this.loaded.getResult(stream).text.trim()
  }

  private settle(sessionId: string, session: ListeningSession): void {
    const { stream, sampleRate } = session
    if (sampleRate > 0)
      stream.acceptWaveform({ sampleRate, samples: new Float32Array(Math.ceil(sampleRate * SILENCE_SECONDS)) })
    const text = this.read(session)
    session.told = ''
    if (text === '') return
    session.phrases.push(text)
    this.tell({ type: 'transcript', sessionId, text, final: true })
  }
}
