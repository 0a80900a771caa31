// The back end tells everybody of a change, also the one who made it and has its outcome read anyway.

import type { OrvantaEvent } from '../../shared/realtime.ts'

/** An event that is later than this tells of somebody else's change: the user's own was lost. */
const LATEST_MS = 5000

interface OwnChange {
  ended: number
  /** What has been read since, by its key. */
  read: Set<string>
}

/** By the documents whose next event tells of it. */
const changes = new Map<string, OwnChange>()
let running = 0
const waiting: (() => void)[] = []

const idsIn = (value: unknown): string[] => {
  const { id, name, project } = Object(value) as Record<string, unknown>
  return [id, name, project].flatMap(one => (typeof one === 'string' || typeof one === 'number' ? [String(one)] : []))
}

/** Waits for a change of the user's own; `body` names its documents, or the answer does. */
export const asOwnChange = async <Answer>(body: unknown, written: Promise<Answer>): Promise<Answer> => {
  running++
  try {
    const answer = await written
    const change = { ended: Date.now(), read: new Set<string>() }
    for (const id of [...idsIn(body), ...idsIn(answer)]) changes.set(id, change)
    return answer
  } finally {
    // One that failed may still be made, after all has been read again: its event is news.
    running--
    // By then whoever made the change has had its outcome read.
    setTimeout(() => {
      if (running === 0) for (const work of waiting.splice(0)) work()
    })
  }
}

/** At once, or as soon as it can be told whether an event is about one of the changes that are being made. */
export const afterOwnChanges = (work: () => void): void => {
  if (running === 0) work()
  else waiting.push(work)
}

export const noteRead = (queryKeys: readonly (readonly string[])[]): void => {
  for (const { read } of changes.values()) for (const queryKey of queryKeys) read.add(JSON.stringify(queryKey))
}

/**
 * Tells what needs not be read for this event. Only one event of each document counts as the user's own: with two, somebody
 * else has changed it as well.
 */
export const isReadForOwnChange = ({ document }: Pick<OrvantaEvent, 'document'>) => {
  const change = changes.get(document)
  changes.delete(document)
  const isRecent = change !== undefined && Date.now() - change.ended < LATEST_MS
  return (queryKey: readonly string[]): boolean => isRecent && change.read.has(JSON.stringify(queryKey))
}
