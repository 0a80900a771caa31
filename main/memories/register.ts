/*
 * Lets the application's own page list and delete what the assistant remembers, and change whether
 * it remembers. A request first passes its reader, which gives checked input or throws a sentence
 * for the user. Then `fenced` runs the call to the assistant and compares account and page before,
 * during and after it. All readers are free of state; what a request must remember lives inside
 * its own run of `fenced`.
 */
import type { Sender } from '../../platform/index.ts'
import {
  isMemoryId,
  MAX_MEMORIES,
  type VynAiMemoryQuery,
  type VynAiMemorySwitches,
} from '../../shared/assistant/index.ts'
import { boundedPositiveInteger, compact, exactObject } from '../../shared/checks.ts'
import { type LiveWindow, noInput, type Requests } from '../core/index.ts'
import { type DesktopSession, documentOutputScope, sameIdentity } from '../identity/index.ts'
import type { VynAiAccess } from '../session/index.ts'

const REQUEST_INVALID = 'That memory request is invalid.'
const SEARCH_INVALID = 'That memory search is invalid.'
const LONGEST_QUERY = 200

/**
 * Null or no input asks for the first page.
 */
const readQuery = (value: unknown): VynAiMemoryQuery => {
  const { query, cursor, limit } = exactObject(value ?? {}, ['query', 'cursor', 'limit'], REQUEST_INVALID)
  const isQuery = query === undefined || (typeof query === 'string' && query.length <= LONGEST_QUERY)
  const isPlace = cursor === undefined || isMemoryId(cursor)
  // Undefined means that no limit was given, 0 that it was unusable: 2.5 becomes 0 and is refused
  // below.
  const size = limit === undefined ? undefined : boundedPositiveInteger(limit, MAX_MEMORIES)
  if (!isQuery || !isPlace || size === 0) throw new Error(SEARCH_INVALID)
  return compact({ query, cursor, limit: size })
}

const readSwitches = (value: unknown): Partial<VynAiMemorySwitches> => {
  const change = compact(exactObject(value, ['automatic_creation', 'memory_use'], REQUEST_INVALID))
  const given = Object.values(change)
  // One unusable value refuses the whole change, so nothing is saved by halves.
  if (given.length === 0 || !given.every(one => typeof one === 'boolean'))
    throw new Error('Choose a memory preference to change.')
  return change
}

const readId = (value: unknown): string => {
  const { id } = exactObject(value, ['id'], REQUEST_INVALID)
  if (!isMemoryId(id)) throw new Error('That memory is invalid.')
  return id
}

const readConfirmation = (value: unknown): void => {
  // Only the boolean counts: the text "true" is refused.
  if (exactObject(value, ['confirm'], REQUEST_INVALID).confirm !== true)
    throw new Error('Confirm deletion of all memories first.')
}

interface MemoryServices {
  access: Pick<VynAiAccess, 'vynAi' | 'withVynAiSession' | 'currentSession' | 'onSessionChanged'>
  liveWindow: LiveWindow
}

/** Memories are personal: each request is answered to the account and the page that asked, or not at all. */
export const registerVynAiMemoryIpc = (requests: Requests, { access, liveWindow }: MemoryServices): void => {
  const { vynAi } = access

  const comesFromScreens = ({ window: asking, mainFrame }: Sender): boolean => {
    // Looked up at each check, because the window may close or be replaced while a request is
    // under way.
    const window = liveWindow()
    return window !== null && !window.destroyed && window === asking && mainFrame
  }

  const fenced = async <T>(from: Sender, work: (session: DesktopSession) => Promise<T>): Promise<T> => {
    // Taken before anything is awaited, as the account that all later checks compare with. It is
    // null when nobody is signed in, and then the first check refuses. Rights count as well: a
    // role lost on the way voids the answer, while the same roles in another order don't.
    const expected = access.currentSession()
    /** Also while a lapsed token is renewed, and when the assistant's proof comes only now. */
    const isStill = (session: DesktopSession | null) =>
      expected !== null &&
      sameIdentity(expected, session) &&
      documentOutputScope(expected) === documentOutputScope(session)
    // The account may come back while the answer is on its way. What was asked for before is void nevertheless.
    let replaced = false
    const assertCurrent = (session = access.currentSession()) => {
      if (!comesFromScreens(from) || replaced || !isStill(session))
        throw new Error('Your signed-in workspace changed. Open memories again.')
    }
    // Signing out counts as a replacement too. The mark is never taken back within a request.
    const stop = access.onSessionChanged(session => {
      if (!isStill(session)) replaced = true
    })
    try {
      assertCurrent()
      const answer = await access.withVynAiSession(async session => {
        // Getting a session may have taken a while, so the signed-in account is checked again, and
        // then the record that the work will really use.
        assertCurrent()
        assertCurrent(session)
        return work(session)
      })
      // This withholds the answer but undoes nothing: a deletion that the service has carried out
      // stands.
      assertCurrent()
      return answer
    } finally {
      // Without this each request would leave its listener behind, also when it fails.
      stop()
    }
  }

  requests.handle('vynAiMemories', readQuery, (query, from) => fenced(from, session => vynAi.memories(session, query)))
  requests.handle('vynAiMemoryPreferences', noInput, (_, from) =>
    fenced(from, session => vynAi.memoryPreferences(session)),
  )
  // The same method as for reading; the second argument makes it a change.
  requests.handle('vynAiMemorySavePreferences', readSwitches, (change, from) =>
    fenced(from, session => vynAi.memoryPreferences(session, change)),
  )
  requests.handle('vynAiMemoryDelete', readId, (id, from) => fenced(from, session => vynAi.deleteMemory(session, id)))
  requests.handle('vynAiMemoryDeleteAll', readConfirmation, (_, from) =>
    fenced(from, session => vynAi.deleteAllMemories(session)),
  )
}
