import { dateTimeMs } from '../../shared/plain-checks.ts'

const dateAndTime = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })

/** Date and time as the user writes them; `missing` stands for a time that is absent or can't be read. */
export const dateAndTimeLabel = (time: string | null, missing: string): string => {
  const at = dateTimeMs(time ?? '')
  return Number.isNaN(at) ? missing : dateAndTime.format(at)
}
