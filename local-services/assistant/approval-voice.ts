// Reads a request that waits for approval aloud, and hears what the person says to it:
//
//   switches.setAssistant({ hears: ['approve, because it is in the budget', 'confirm approval'] })

import { createHash } from 'node:crypto'
import { isRecord } from '../secrets.ts'
import type { Assistant } from './assistant.ts'
import { sendSpeech, type VoiceCaller, type VoiceSession } from './voice-line.ts'

const VOICE = 'clara'

/**
 * Puts the keys of each record in order at every depth, while lists keep theirs. So { b: 1, a: 2 }
 * and { a: 2, b: 1 } become the same text and get the same digest.
 */
const sorted = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(sorted)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map(key => [key, sorted(value[key])]),
  )
}

export const contextDigest = (context: unknown): string =>
  createHash('sha256')
    .update(JSON.stringify(sorted(context)))
    .digest('hex')

export class ApprovalVoice implements VoiceSession {
  /**
   * The request to listen that still waits for an answer; null while nothing said is to be heard.
   */
  private window: Record<string, unknown> | null = null
  /** What is read aloud now. */
  private segment: Record<string, unknown> | null = null
  private heard = 0

  constructor(
    private readonly caller: VoiceCaller,
    private readonly assistant: Assistant,
    ready: { session_id: string; context_digest: string },
  ) {
    caller.send({ type: 'session.ready', purpose: 'native_approval', ...ready })
  }

  frame(frame: Record<string, unknown>): void {
    const { type, segment_id, review_digest, listen_id, stage, expires_at } = frame
    if (type === 'approval.speak') {
      // Reading aloud ends any listening, so sounds meanwhile are not taken for an answer.
      this.window = null
      this.segment = frame
      this.speak(frame).catch(failure => {
        console.error('The assistant has no voice', failure)
        this.caller.close()
      })
    } else if (type === 'approval.listen') {
      this.window = frame
      this.caller.send({ type: 'session.state', state: 'listening' })
      this.caller.send({ type: 'approval.listening', segment_id, listen_id, stage, expires_at, review_digest })
    } else this.caller.close()
  }

  /** A sound from the microphone is the next thing that the person says. */
  audio(): void {
    const { window } = this
    // Without a window the shift is not reached, and the sentence stays for the next time of
    // listening.
    const text = window && this.assistant.conditions.hears.shift()
    if (!text) return
    // One window takes one sentence. Further sounds are ignored until the next approval.listen.
    this.window = null
    const { listen_id, review_digest } = window
    const item_id = `said-${++this.heard}`
    this.caller.send({ type: 'approval.transcript', listen_id, review_digest, item_id, final: true, text })
  }

  end(): void {
    // Clearing the segment also silences speech that is still being made.
    this.window = null
    this.segment = null
  }

  private async speak(segment: Record<string, unknown>): Promise<void> {
    const { assistant, caller } = this
    const { segment_id, text, review_digest } = segment
    caller.send({ type: 'session.state', state: 'speaking' })
    const speech = await assistant.voices.say(VOICE, String(text))
    // Making the speech takes time. If another segment has come or the session has ended
    // meanwhile, this one is dropped, and approval.spoken is not sent for it.
    if (this.segment !== segment) return
    caller.send({ type: 'playback.start', item_id: segment_id })
    sendSpeech(caller, speech)
    caller.send({ type: 'approval.spoken', segment_id, text, review_digest })
    caller.send({ type: 'playback.done', item_id: segment_id })
  }
}
