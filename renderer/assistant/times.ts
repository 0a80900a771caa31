// Times as the assistant's page tells them, in the user's own way of writing them.

import { dateTimeMs } from '../../shared/plain-checks.ts'

export const timeOfDay = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
const dayAndTime = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
})

/** Null for a missing or unreadable date. */
export const parseMs = (date: string | null | undefined): number | null => {
  const time = dateTimeMs(date ?? '')
  return Number.isNaN(time) ? null : time
}

/** NaN for a missing or unreadable date. */
export const sentAt = (createdAt: string | null): number => dateTimeMs(createdAt ?? '')

/** Empty without a readable time. */
export const messageTime = (createdAt: string | null): string => {
  const time = sentAt(createdAt)
  return Number.isNaN(time) ? '' : timeOfDay.format(time)
}

export const startOfDay = (now: number): number => new Date(now).setHours(0, 0, 0, 0)

/** Names the day as well, unless it's the one that began at `today`. */
export const dividerLabel = (createdAt: string | null, today: number): string => {
  const time = sentAt(createdAt)
  return (time >= today ? timeOfDay : dayAndTime).format(time)
}

export const elapsedLabel = (startedAt: number, now: number): string => {
  const seconds = Math.max(0, Math.round((now - startedAt) / 1_000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`
}
