import type { Tone } from './badge.tsx'

const tones: Record<string, Tone> = {
  'on-hold': 'warning',
  overdue: 'danger',
  cancelled: 'danger',
  unpaid: 'danger',
  draft: 'neutral',
}

/** The tone of a record's status; what needs nobody's attention is green. */
export const statusTone = (status: string): Tone => tones[status.trim().toLowerCase().replace(/\s+/g, '-')] ?? 'success'
