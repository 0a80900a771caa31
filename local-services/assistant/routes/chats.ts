// Chats, their transcripts and the replay of their events.

import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import { type Chat, isWorking } from '../records.ts'
import { chatView, messageView, replaySnapshotView } from '../views.ts'
import { have, idOf, invalid, ownerOf, textOf } from './common.ts'

/**
 * The list has no cursor: chats beyond this number are left out.
 */
const LIST = 200
/**
 * The most messages in one transcript answer, and both the default and the upper limit for events.
 */
const PAGE = 100

/**
 * Takes plain digits only, since Number alone would also accept "1e3", "-1" or "1.5". A missing
 * value gives the fallback; an empty one is refused.
 */
const numberIn = (value: string | undefined, name: string, fallback: number, maximum = Number.MAX_SAFE_INTEGER) => {
  const number = Number(value ?? fallback)
  if (!/^\d+$/.test(value ?? '0') || number > maximum) throw invalid(name, `The ${name} is invalid.`)
  return number
}

/** The chat as it was when its events had come so far. */
const viewAt = (chat: Chat, until: string) => {
  // ISO texts in the same form sort by time, so comparing them as strings is enough.
  const event = chat.events.findLast(one => one.occurred_at <= until)
  // Also true when there are no events at all, as both sides are then undefined.
  if (event === chat.events.at(-1)) return chatView(chat)
  // Before the first event there is no state; null is in the list so that this counts as not
  // working.
  const working = !['completed', 'failed', 'cancelled', 'expired', null].includes(event?.state ?? null)
  // Only what the events record is set back; the rest, such as the title, is shown as it is now.
  return {
    ...chatView(chat),
    event_version: event?.version ?? 0,
    status: event?.status ?? 'active',
    work_state: working ? 'working' : null,
    working,
    progress: event?.progress ?? 0,
    execution_state: event?.state ?? null,
  }
}

export const chatRoutes = (app: Hono<SignedInEnv>, assistant: Assistant, apiPath: string): void => {
  const { chats, conditions } = assistant

  // Without the filter only chats that are not archived come back, with "1" only archived ones;
  // the two are not mixed.
  app.get('/chats', context => {
    const { archived, project_id } = context.req.query()
    if (archived !== undefined && archived !== '1') throw invalid('archived', 'The archived filter is invalid.')
    const project = project_id === undefined ? null : numberIn(project_id, 'project_id', 0)
    const rows = chats
      .of(ownerOf(context))
      .filter(chat => (chat.archivedAt !== null) === (archived === '1'))
      .filter(chat => project === null || chat.projectId === project)
    return context.json(posData({ chats: rows.slice(0, LIST).map(chatView) }))
  })

  app.get('/chats/:id', context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    const after = numberIn(context.req.query('after'), 'after', 0)
    // The transcript may run behind by `transcriptLag` milliseconds. With 2000, a message from one
    // second ago is still left out. Messages and chat state use the same moment, so that they
    // agree.
    const until = new Date(Date.now() - conditions.transcriptLag).toISOString()
    // `after` is the id of the last message the caller has; the oldest of the newer ones come
    // first.
    const messages = chat.messages.filter(message => message.id > after && message.at <= until).slice(0, PAGE)
    return context.json(
      posData({ chat: viewAt(chat, until), messages: messages.map(message => messageView(message, apiPath)) }),
    )
  })

  app.get('/chats/:id/events', context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    // The version is used as a position in the list, so this needs events numbered 1, 2, 3 …
    // without gaps and none removed from the front.
    const after = numberIn(context.req.query('after_version'), 'after_version', 0)
    const limit = numberIn(context.req.query('limit'), 'limit', PAGE, PAGE)
    if (limit === 0) throw invalid('limit', 'The limit is invalid.')
    const current = chat.events.length
    // A caller that claims more events than exist can't be continued from its position; it gets a
    // snapshot instead of events.
    const reason = conditions.replayReset ?? (after > current ? 'cursor_ahead' : null)
    // A forced reset works once: the first replay request uses it up, whichever chat it is for.
    conditions.replayReset = null
    const events = reason === null ? chat.events.slice(after, after + limit) : []
    // Where to go on: of 250 events, after 200 with a limit of 100 gives 50 events and 250, so
    // nothing more is left. After a reset it is the current version, which the snapshot stands
    // for.
    const next = reason === null ? after + events.length : current
    return context.json(
      posData({
        chat_id: chat.id,
        requested_after_version: after,
        current_version: current,
        next_after_version: next,
        has_more: next < current,
        reset_required: reason !== null,
        reset_reason: reason,
        snapshot: reason === null ? null : replaySnapshotView(chat),
        events,
      }),
    )
  })

  app.patch('/chats/:id', async context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    const body = await readBody(context, 'title', 'project_id', 'archived')
    if (Object.keys(body).length === 0) throw invalid('title', 'There is nothing to change.')
    if (body.archived !== undefined && typeof body.archived !== 'boolean')
      throw invalid('archived', 'The archived field must be true or false.')
    // Read before anything is assigned, so that a refused title leaves the chat unchanged.
    const title = body.title === undefined ? chat.title : textOf(body, 'title', 120, true).trim()
    if (body.project_id !== undefined) {
      // The result is not used: the call can only stop the change by throwing, so it must stay
      // before the assignment. Null takes the chat out of its project.
      if (body.project_id !== null) assistant.project(ownerOf(context), body.project_id)
      chat.projectId = body.project_id as number | null
    }
    chat.title = title
    // Archiving again sets a new time; false clears it.
    if (body.archived !== undefined) chat.archivedAt = body.archived ? new Date().toISOString() : null
    return context.json(posData({ chat: chatView(chat) }))
  })

  app.delete('/chats/:id', context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    // Work and jobs are ended while the chat is still kept, so that neither goes on for a removed
    // chat.
    if (isWorking(chat)) assistant.turns.stop(chat)
    assistant.jobs.cancelOf(chat)
    chats.remove(chat)
    return context.json(posData({ deleted: true, id: chat.id }))
  })
}
