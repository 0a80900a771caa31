import type { UpdateState } from '../../../shared/updates.ts'

/** Names one notice; null when the state is none of the user's business. */
export const bannerKey = (state: UpdateState | null): string | null => {
  if (!state) return null
  const { status, version = '', error = '', manual } = state
  if (status === 'ready' || status === 'available' || status === 'downloading') return `${status}:${version}`
  return manual ? `${status}:${error}` : null
}

const MEGABYTE = 1_048_576
const megabytes = (bytes: number) => (bytes / MEGABYTE).toFixed(bytes >= 100 * MEGABYTE ? 0 : 1)

export const transferLabel = ({ percent = 0, transferred = 0, total = 0 }: UpdateState): string =>
  total ? `${percent}% · ${megabytes(transferred)} of ${megabytes(total)} MB` : `${percent}%`

/** What the banner remembers between two states of the update service. */
interface UpdateNotice {
  state: UpdateState | null
  /** The key of the notice that the user has closed. */
  dismissed: string | null
}

export const noNotice: UpdateNotice = { state: null, dismissed: null }

/** A closed notice stays away until another one has been shown: who asks again wants to see the answer again. */
export const receiveState = ({ dismissed }: UpdateNotice, state: UpdateState): UpdateNotice => {
  const key = bannerKey(state)
  return { state, dismissed: key === null || key === dismissed ? dismissed : null }
}
