import { format, isValid, parseISO } from 'date-fns'

/** A day as the invoice lists write it; what is no day stays as it came. */
export const issuedOn = (day?: string): string => {
  if (!day) return '—'
  const date = parseISO(day)
  return isValid(date) ? format(date, 'MMM d, yyyy') : day
}
