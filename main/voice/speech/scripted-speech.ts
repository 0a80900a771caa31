import type { VoiceWorkerReply, VoiceWorkerRequest } from '../../voice-worker/index.ts'
import type { SpeechProcess } from './voice-engine.ts'

/** Plays the speech process: keeps what it is asked, and answers when the test lets it. */
export class ScriptedSpeech implements SpeechProcess {
  readonly requests: VoiceWorkerRequest[] = []
  killed = false
  private readonly listeners: Partial<Record<string, (...values: never[]) => void>> = {}

  /** `answers` gives the result of each kind of request; what it doesn't name stays unanswered. */
  constructor(private readonly answers: Partial<Record<VoiceWorkerRequest['type'], unknown>> = {}) {}

  send(request: VoiceWorkerRequest): void {
    this.requests.push(request)
    if (request.id !== 0 && request.type in this.answers)
      queueMicrotask(() => this.say({ id: request.id, ok: true, result: this.answers[request.type] }))
  }

  on(event: string, listener: (...values: never[]) => void): void {
    this.listeners[event] = listener
  }

  say(reply: VoiceWorkerReply): void {
    this.listeners.message?.(reply as never)
  }

  exit(code: number | null, signal: string | null = null): void {
    this.listeners.exit?.(code as never, signal as never)
  }

  kill(): void {
    this.killed = true
  }

  get types(): string[] {
    return this.requests.map(({ type }) => type)
  }
}
