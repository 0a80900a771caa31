import { formatDistanceToNow } from 'date-fns'

/** How old figures are, at the moment of drawing. */
export const freshness = (time: string): string => {
  const date = new Date(time)
  return Number.isNaN(date.getTime())
    ? 'Last update time unavailable'
    : `Last updated ${formatDistanceToNow(date, { addSuffix: true })}`
}
