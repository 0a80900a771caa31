// Times as the assistant's service tells them.

import { dateTimeMs } from '../../shared/plain-checks.ts'

/** Null for a missing or unreadable date. */
export const parseMs = (date: string | null | undefined): number | null => {
  const time = dateTimeMs(date ?? '')
  return Number.isNaN(time) ? null : time
}

/** NaN for a missing or unreadable date. */
export const sentAt = (createdAt: string | null): number => dateTimeMs(createdAt ?? '')

export const startOfDay = (now: number): number => new Date(now).setHours(0, 0, 0, 0)

export const elapsedLabel = (startedAt: number, now: number): string => {
  const seconds = Math.max(0, Math.round((now - startedAt) / 1_000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`
}
