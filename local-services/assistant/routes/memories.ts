// What the assistant remembers, for its owner to read, search and delete. Nothing here needs an Idempotency-Key: done
// twice it is the same.

import type { Hono } from 'hono'
import { posData, posNotFound } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import type { Memory } from '../memories.ts'
import type { Owner } from '../records.ts'
import { invalid, ownerOf, pageSize } from './common.ts'

/**
 * Lets the owner page through and search what is remembered, delete it, and change two settings.
 * The routes check the input and shape the answers, while the memories object holds the state.
 * Changes and deletions are answered with the revision as it stands afterwards.
 */
const MOST = 50

export const memoryRoutes = (app: Hono<SignedInEnv>, { memories }: Assistant): void => {
  const view = (owner: Owner, memory: Memory) => ({
    id: memory.id,
    scope: memory.scope,
    text: memory.text,
    category: memory.category,
    importance: memory.importance,
    created_at: memory.createdAt,
    last_used_at: memory.lastUsedAt,
    source_conversation_id: memory.chatId,
    deletable: memories.mayDelete(owner, memory),
  })
  const settings = (owner: Owner) =>
    posData({ preferences: memories.settings(owner), revision: memories.currentRevision })

  /** The cursor is the last memory of the page before; when it was deleted meanwhile, the list begins anew. */
  app.get('/memories', context => {
    const owner = ownerOf(context)
    const { limit = '20', query = '', cursor } = context.req.query()
    const size = pageSize(limit, MOST)
    // Each word must occur in the text or the category, in any order and also inside a longer
    // word, so tea green finds Green tea.
    const words = query.toLowerCase().split(/\s+/)
    const found = memories
      .of(owner)
      .filter(({ text, category }) => words.every(word => `${text} ${category}`.toLowerCase().includes(word)))
    // For a cursor that is missing or gone findIndex gives -1, and adding 1 turns that into the
    // start of the list. A cursor at index 19 starts the page at 20, just after it.
    const start = found.findIndex(({ id }) => id === cursor) + 1
    const page = found.slice(start, start + size)
    // Of 45 memories in pages of 20, the page from 40 would end at 60, so nothing follows and the
    // cursor is null.
    const next = start + size < found.length ? page.at(-1)?.id : null
    return context.json(posData({ memories: page.map(one => view(owner, one)), next_cursor: next }))
  })

  app.get('/memory-preferences', context => context.json(settings(ownerOf(context))))

  app.patch('/memory-preferences', async context => {
    const owner = ownerOf(context)
    const body = await readBody(context, 'automatic_creation', 'memory_use')
    const given = Object.values(body)
    // Either field may come alone. The length is checked as well because every would accept an
    // empty change.
    if (given.length === 0 || !given.every(one => typeof one === 'boolean'))
      throw invalid('memory_use', 'The field must be true or false.')
    memories.change(owner, body)
    return context.json(settings(owner))
  })

  app.delete('/memories/:id', context => {
    // The number of memories removed tells whether the id was found: zero is answered as not
    // found.
    if (memories.remove(ownerOf(context), context.req.param('id').toLowerCase()) === 0) throw posNotFound('memory')
    return context.json(posData({ deleted: true, revision: memories.currentRevision }))
  })

  app.delete('/memories', context => {
    // Without an id the deletion is not narrowed to one memory, and here a count of zero is a
    // normal answer.
    const deleted_count = memories.remove(ownerOf(context))
    return context.json(posData({ deleted_count, revision: memories.currentRevision }))
  })
}
