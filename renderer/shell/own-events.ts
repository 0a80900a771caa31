// The back end tells everybody of a change, also the one who made it and reads its outcome anyway.

import type { OrvantaEvent } from '../../shared/realtime.ts'

/** What is being read after a change of the user's own, by the documents whose next event tells of that change. */
const awaited = new Map<string, string>()

/**
 * From before the change until its outcome has been read. Only one event of each document counts as the user's own: with
 * two, somebody else has changed it as well. Returns its end.
 */
export const awaitOwnEvents = (documents: readonly string[], query: string): (() => void) => {
  for (const document of documents) awaited.set(document, query)
  return () => {
    for (const document of documents) awaited.delete(document)
  }
}

/** The query that needs not be read for this event. */
export const readForOwnChange = ({ document }: Pick<OrvantaEvent, 'document'>): string | undefined => {
  const query = awaited.get(document)
  awaited.delete(document)
  return query
}
