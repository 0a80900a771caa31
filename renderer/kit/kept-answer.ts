import { useState } from 'react'

/** The last answer, also while an account with other rights reads everything anew, unless a failure has taken it away. */
export const useKeptAnswer = <Answer>(answer: Answer | undefined, isLost: boolean): Answer | undefined => {
  const [last, setLast] = useState(answer)
  const kept = answer ?? (isLost ? undefined : last)
  if (kept !== last) setLast(kept)
  return kept
}
