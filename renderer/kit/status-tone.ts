import type { Tone } from './badge.tsx'

const tones: Record<string, Tone> = {
  'on-hold': 'warning',
  overdue: 'danger',
  cancelled: 'danger',
  rejected: 'danger',
  unpaid: 'danger',
  due: 'danger',
  partial: 'warning',
  'partly-paid': 'warning',
  'low-stock': 'warning',
  inactive: 'neutral',
  open: 'info',
  'in-progress': 'info',
  planning: 'neutral',
  draft: 'neutral',
}

/** The tone of a record's status; what needs nobody's attention is green. `own` are those that a screen sees otherwise. */
export const statusTone = (status: string, own: Readonly<Record<string, Tone>> = {}): Tone => {
  const key = status
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
  return own[key] ?? tones[key] ?? 'success'
}
