/*
 * Reads, searches and deletes what is remembered, and reads or changes the switches for it. Each
 * method makes one request with the same time limit and passes the answer through a parser or its
 * own checks. Deletions are reported only when the answer confirms them.
 */
import {
  memoryObject,
  memoryRevision,
  parseMemoryPage,
  parseMemoryPreferences,
  type VynAiMemoryPage,
  type VynAiMemoryPreferences,
  type VynAiMemoryQuery,
  type VynAiMemorySwitches,
} from '../../../shared/assistant/index.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import type { AssistantTransport } from './transport.ts'

const TIMEOUT = 10_000
const PAGE = 20

/** Nobody has told the revision. */
const GONE = { deleted: true, revision: 0 }

const notConfirmed = () => new Error('Vyn AI could not confirm deletion.')

/** What the assistant remembers. Its own refusals are ordinary errors. */
export const memoryMethods = (transport: AssistantTransport) => ({
  async memories(session: DesktopSession, input: VynAiMemoryQuery = {}): Promise<VynAiMemoryPage> {
    const { limit = PAGE, query: wanted, cursor } = input
    // An empty search or cursor becomes undefined, so it counts as not given.
    const filter = query({ limit, query: wanted || undefined, cursor: cursor || undefined })
    const page = parseMemoryPage(await transport.request(session, 'GET', `/memories${filter}`, { timeout: TIMEOUT }))
    if (cursor && page.next_cursor === cursor) throw new Error('Vyn AI returned a repeated memory page.')
    return page
  },

  /** Changes the switches that are named, and answers all of them. */
  async memoryPreferences(
    session: DesktopSession,
    change?: Partial<VynAiMemorySwitches>,
  ): Promise<VynAiMemoryPreferences> {
    // Without a change the body is undefined and the request a GET. An empty object still counts
    // as a change and is sent as a PATCH.
    const call = { body: change, timeout: TIMEOUT }
    return parseMemoryPreferences(
      await transport.request(session, change ? 'PATCH' : 'GET', '/memory-preferences', call),
    )
  },

  async deleteMemory(session: DesktopSession, id: string): Promise<{ deleted: true; revision: number }> {
    // Encoding keeps a slash or question mark in the id from changing the path.
    const path = `/memories/${encodeURIComponent(id)}`
    // GONE has the shape that the checks below read: `deleted` is true and the revision 0.
    const answer = memoryObject(await transport.delete(session, path, GONE, { timeout: TIMEOUT }))
    if (answer.deleted !== true) throw notConfirmed()
    return { deleted: true, revision: memoryRevision(answer.revision) }
  },

  async deleteAllMemories(session: DesktopSession): Promise<{ deleted_count: number; revision: number }> {
    const answer = memoryObject(await transport.request(session, 'DELETE', '/memories', { timeout: TIMEOUT }))
    const { deleted_count } = answer
    // Zero passes, as there may be nothing to delete. A missing count, -1 or 1.5 is no
    // confirmation.
    if (typeof deleted_count !== 'number' || !Number.isSafeInteger(deleted_count) || deleted_count < 0)
      throw notConfirmed()
    return { deleted_count, revision: memoryRevision(answer.revision) }
  },
})
