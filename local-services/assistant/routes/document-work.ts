// Documents that the assistant has prepared in a workspace, and what the owner says to them.

import type { Hono } from 'hono'
import { posData, posNotFound } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import { type Work, workOf } from '../document-works.ts'
import type { Chat, Message, Owner } from '../records.ts'
import { executionView } from '../views.ts'
import { have, idOf, invalid, ownerOf, textOf } from './common.ts'

/**
 * Shows the owner the documents prepared in chats, and turns feedback on them into a chat message.
 * The routes read the work off the messages with workOf, so finding one review and listing the
 * completed ones both go through the owner's chats. The listing is paged by the place that works
 * gives to each completed work, and a client goes on by sending the last cursor back as after.
 */
const PAGE = 50

export const documentWorkRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  const { chats, works } = assistant

  // Searches the messages of this one chat, so an iteration of another chat is not found. The
  // wanted id is put in small letters first; a message without work gives undefined and never
  // matches.
  const find = (chat: Chat, iteration: string): Message => {
    const found = chat.messages.find(one => workOf(one)?.iteration_id === iteration.toLowerCase())
    if (!found) throw posNotFound('document review')
    return found
  }

  /** In the order in which they were completed, which is also the cursor. */
  const completed = (owner: Owner): { chat: Chat; work: Work; place: number }[] =>
    chats
      .of(owner)
      .flatMap(chat => chat.messages.map(message => ({ chat, message, work: workOf(message) })))
      .flatMap(({ chat, message, work }) =>
        message.supersededAt === null && work?.state === 'completed' ? { chat, work, place: works.placeOf(work) } : [],
      )
      .sort((left, right) => left.place - right.place)

  app.get('/document-work/completions', context => {
    const after = context.req.query('after') ?? ''
    // Up to 19 digits pass, which is more than a Number holds exactly, hence BigInt in the
    // comparison below. A missing cursor is refused, so a client must name a starting point, such
    // as 0.
    if (!/^(0|[1-9]\d{0,18})$/.test(after)) throw invalid('after', 'The cursor is invalid.')
    const rows = completed(ownerOf(context)).filter(({ place }) => BigInt(place) > BigInt(after))
    const page = rows
      .slice(0, PAGE)
      .map(({ chat, work, place }) => ({ chat_id: chat.id, cursor: String(place), document_work: work }))
    // With 51 rows the page holds 50 and the cursor of its last row is returned; with exactly 50
    // nothing follows and it is null.
    const next = rows.length > PAGE ? (page.at(-1)?.cursor ?? null) : null
    return context.json(posData({ completions: page, next_cursor: next }))
  })

  app.get('/chats/:id/document-work/:iteration', context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    return context.json(posData({ document_work: workOf(find(chat, context.req.param('iteration'))) }))
  })

  /** Feedback is a message like any other, about documents that are there. */
  app.post('/chats/:id/document-work/:iteration/feedback', async context => {
    const owner = ownerOf(context)
    const chat = have(chats.find(owner, idOf(context)), 'chat')
    const iteration = context.req.param('iteration').toLowerCase()
    // The result is not needed: the call refuses feedback on an iteration that this chat does not
    // have, before the body is read.
    find(chat, iteration)
    const body = await readBody(context, 'message', 'client_token')
    if (body.client_token !== context.req.header('idempotency-key'))
      throw invalid('client_token', 'The client token must be the Idempotency-Key.')
    const { message_id } = assistant.say(owner, chat, textOf(body, 'message', 8000, true), chat.mode, {
      feedback: true,
    })
    return context.json(posData({ chat_id: chat.id, message_id, iteration_id: iteration, ...executionView(chat) }), 202)
  })
}
