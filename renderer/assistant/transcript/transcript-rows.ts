// Which messages of a chat are drawn, and what stands between them.

import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { systemNoticeBody } from '../engine/index.ts'
import { sentAt } from '../times.ts'

/** Messages that follow each other within this time stand under one time. */
const GROUP_GAP_MS = 600_000

export interface TranscriptRow {
  message: VynAiMessage
  /** The message before it, shown or not. */
  before: VynAiMessage | undefined
  /** What the owner wrote after the message's question. */
  answers: readonly string[]
  /** It failed with the very words of the reply before. */
  repeatsResult: boolean
}

interface TranscriptRows {
  rows: readonly TranscriptRow[]
  /** Messages that another attempt has taken the place of. */
  superseded: number
  /** Above this row they can be shown and hidden; below the last one when it has no number. */
  toggleAt: number | null
}

const isDrawn = (message: VynAiMessage) =>
  !message.internal && (message.role !== 'system' || systemNoticeBody(message) !== '')

/** Whether the time of the message stands above it. Told only of rows that are drawn: reading times takes its time. */
export const startsGroup = ({ message, before }: Pick<TranscriptRow, 'message' | 'before'>): boolean => {
  const time = sentAt(message.created_at)
  if (message.role === 'system' || Number.isNaN(time)) return false
  const gap = time - sentAt(before?.created_at ?? null)
  return Number.isNaN(gap) || gap > GROUP_GAP_MS
}

/** `before` holds the last two messages that count. */
const repeatsResult = ({ role, failure, body }: VynAiMessage, before: readonly VynAiMessage[]): boolean => {
  const [previous, request] = before
  return (
    role === 'vyn' &&
    failure !== undefined &&
    body.trim() !== '' &&
    request?.role === 'owner' &&
    previous?.failure !== undefined &&
    previous.body === body
  )
}

const answersAfter = (messages: readonly VynAiMessage[], place: number): readonly string[] =>
  messages.slice(place + 1).flatMap(({ role, body }) => (role === 'owner' ? [body] : []))

const none: readonly string[] = []

export const transcriptRows = (messages: readonly VynAiMessage[], showSuperseded: boolean): TranscriptRows => {
  const visible = showSuperseded ? messages : messages.filter(({ superseded_at }) => !superseded_at)
  const rows: TranscriptRow[] = []
  let counted: readonly VynAiMessage[] = []
  for (const [place, message] of visible.entries()) {
    const counts = !message.superseded_at && !message.internal
    if (isDrawn(message))
      rows.push({
        message,
        before: visible[place - 1],
        answers: message.question ? answersAfter(visible, place) : none,
        repeatsResult: counts && repeatsResult(message, counted),
      })
    if (counts) counted = [...counted.slice(-1), message]
  }
  const first = messages.findIndex(({ superseded_at }) => superseded_at)
  const next = messages.find((message, place) => place > first && !message.superseded_at && isDrawn(message))
  const toggleAt = rows.findIndex(({ message }) => message === next)
  return {
    rows,
    superseded: messages.filter(({ superseded_at }) => superseded_at).length,
    toggleAt: toggleAt === -1 ? null : toggleAt,
  }
}
