// Reads a request that waits for approval aloud, and hears what the person says to it:
//
//   switches.setAssistant({ hears: ['approve, because it is in the budget', 'confirm approval'] })

import { createHash } from 'node:crypto'
import { isRecord } from '../secrets.ts'
import type { AssistantConditions } from '../switches.ts'
import type { VoiceCaller, VoiceSession } from './voice-line.ts'

const SAMPLE_RATE = 24_000
const FRAME_SAMPLES = SAMPLE_RATE / 25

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

/** A soft hum, as long as the words would take; it stands for a voice. */
const hum = (words: number, pace: number): Uint8Array[] => {
  const frames = Math.max(1, Math.round(words * 7 * pace))
  return Array.from({ length: frames }, (_, at) => {
    const samples = Int16Array.from({ length: FRAME_SAMPLES }, (_, sample) =>
      Math.round(1_500 * Math.sin(((at * FRAME_SAMPLES + sample) * 2 * Math.PI * 180) / SAMPLE_RATE)),
    )
    return new Uint8Array(samples.buffer)
  })
}

export class ApprovalVoice implements VoiceSession {
  private window: Record<string, unknown> | null = null
  private heard = 0

  constructor(
    private readonly caller: VoiceCaller,
    private readonly conditions: AssistantConditions,
    ready: { session_id: string; context_digest: string },
  ) {
    caller.send({ type: 'session.ready', purpose: 'native_approval', ...ready })
  }

  frame(frame: Record<string, unknown>): void {
    const { type, segment_id, text, review_digest, listen_id, stage, expires_at } = frame
    if (type === 'approval.speak') {
      this.window = null
      this.caller.send({ type: 'session.state', state: 'speaking' })
      this.caller.send({ type: 'playback.start', item_id: segment_id })
      for (const piece of hum(String(text).split(' ').length, this.conditions.pace)) this.caller.send(piece)
      this.caller.send({ type: 'approval.spoken', segment_id, text, review_digest })
      this.caller.send({ type: 'playback.done', item_id: segment_id })
    } else if (type === 'approval.listen') {
      this.window = frame
      this.caller.send({ type: 'session.state', state: 'listening' })
      this.caller.send({ type: 'approval.listening', segment_id, listen_id, stage, expires_at, review_digest })
    } else this.caller.close()
  }

  /** A sound from the microphone is the next thing that the person says. */
  audio(): void {
    const { window } = this
    const text = window && this.conditions.hears.shift()
    if (!text) return
    this.window = null
    const { listen_id, review_digest } = window
    const item_id = `said-${++this.heard}`
    this.caller.send({ type: 'approval.transcript', listen_id, review_digest, item_id, final: true, text })
  }

  end(): void {
    this.window = null
  }
}
