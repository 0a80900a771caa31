// What the owner says, and how a turn is steered.

import type { Hono } from 'hono'
import { PosError, posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import { isRecord } from '../../secrets.ts'
import type { Assistant } from '../assistant.ts'
import { now } from '../chats.ts'
import { type Attachment, isWorking, type Owner, type Reference } from '../records.ts'
import { chatView } from '../views.ts'
import { busy, have, idOf, invalid, messageOf, ownerOf, textOf } from './common.ts'

const ATTACHMENTS = 3
const REFERENCES = 20
/**
 * Must stay in alphabetical order, because it is compared with the sorted keys of each reference.
 */
const REFERENCE_MEMBERS = ['id', 'kind', 'name', 'path', 'source']

/**
 * A missing list means no references, but an empty one is refused, and one unsound entry refuses
 * them all.
 */
const readReferences = (value: unknown, { service }: Owner): Reference[] => {
  if (value === undefined) return []
  const source = service === 'pos' ? 'vyn_pos' : 'enterprise'
  // Exactly the five members, no more and no fewer, each a string that is not blank and has at
  // most 1024 characters. The source must belong to the service where the owner is signed in.
  const sound = (one: unknown): one is Reference =>
    isRecord(one) &&
    Object.keys(one).sort().join() === REFERENCE_MEMBERS.join() &&
    Object.values(one).every(text => typeof text === 'string' && text.trim() !== '' && text.length <= 1024) &&
    ['file', 'folder'].includes(String(one.kind)) &&
    one.source === source
  if (!Array.isArray(value) || value.length === 0 || value.length > REFERENCES || !value.every(sound))
    throw invalid('references', 'A referenced file is not available.')
  return value
}

export const turnRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  const { chats, turns } = assistant

  // Returns the attachments in the order of their ids. A single id that is not found for this
  // owner refuses the whole message.
  const readAttachments = (value: unknown, owner: Owner): Attachment[] => {
    if (value === undefined) return []
    // A set drops repeated ids, so a smaller size than the list's means that one was given twice.
    if (!Array.isArray(value) || value.length === 0 || value.length > ATTACHMENTS || new Set(value).size < value.length)
      throw invalid('attachment_ids', 'Attach one to three different files.')
    return value.map(id => {
      const found = assistant.attachment(owner, String(id))
      if (!found) throw invalid('attachment_ids', 'An attachment was not found.')
      return found
    })
  }

  app.post('/chats/messages', async context => {
    const owner = ownerOf(context)
    const body = await readBody(
      context,
      'chat_id',
      'body',
      'title',
      'client_token',
      'permission_mode',
      'attachment_ids',
      'references',
      'project_id',
    )
    if (body.client_token !== context.req.header('idempotency-key'))
      throw invalid('client_token', 'The client token must be the Idempotency-Key.')
    const mode = assistant.mode(context, body.permission_mode)
    // Read ahead of the text, because the last argument of `textOf` below depends on whether there
    // are attachments.
    const attachments = readAttachments(body.attachment_ids, owner)
    const text = textOf(body, 'body', 8000, attachments.length === 0)
    const references = readReferences(body.references, owner)
    const title = textOf(body, 'title', 180).trim()
    if (body.chat_id !== undefined && body.project_id !== undefined)
      throw invalid('project_id', 'Only a new chat can begin in a project.')
    const given = { attachments, references }
    // Null in place of a chat stands for a new one, and only then do the title and the project go
    // along. For an existing chat the title is read but not used.
    const sent =
      body.chat_id === undefined
        ? assistant.say(owner, null, text, mode, given, title, body.project_id)
        : assistant.say(owner, have(chats.find(owner, Number(body.chat_id)), 'chat'), text, mode, given)
    return context.json(posData(sent), 202)
  })

  app.post('/chats/:id/messages/:message/retry', async context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    const reply = messageOf(chat, idOf(context, 'message'))
    const body = await readBody(context, 'mode', 'guidance')
    if (!['rollback_and_retry', 'retry_only'].includes(String(body.mode)))
      throw invalid('mode', 'The retry mode is invalid.')
    const guidance = textOf(body, 'guidance', 20_000)
    // The question behind the reply is the nearest owner's message before it; ids grow with the
    // order of the chat.
    const asked = chat.messages.findLast(message => message.id < reply.id && message.role === 'owner')
    if (reply.role !== 'vyn' || reply.supersededAt !== null || !asked)
      throw new PosError(422, 'NOT_A_VYN_REPLY', 'Only an answer of the assistant can be retried.')
    // Comes before the first change, so a chat that is still at work is refused with its messages
    // untouched.
    if (isWorking(chat)) throw busy()

    const at = now()
    // The reply and all after it go, the owner's later messages too. With 1 asked, 2 answered, 3
    // asked and 4 answered, retrying 2 supersedes 2, 3 and 4 and puts question 1 again.
    const rejected = chat.messages.filter(message => message.id >= reply.id && message.supersededAt === null)
    // From the newest back, so that a later change is undone before the earlier one that it may
    // build on.
    for (const message of rejected.toReversed()) {
      // With `retry_only` the messages are superseded but what they did stays in place.
      if (body.mode === 'rollback_and_retry') message.undo?.()
      message.supersededAt = at
    }
    // The old question is queued again along with the guidance; no new owner's message is written
    // here.
    turns.begin(chat, chats.enqueue(asked, guidance))
    return context.json(
      posData({
        chat_id: chat.id,
        message_id: asked.id,
        superseded: rejected.length,
        event_version: chat.events.length,
      }),
      202,
    )
  })

  /** Stopping what has just ended by itself is no failure. */
  app.post('/chats/:id/cancel', context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    // Asked before `stop`, since afterwards it could no longer be told whether there was a turn to
    // cancel. The status set here replaces the one from `chatView`.
    const stopped = isWorking(chat)
    turns.stop(chat)
    return context.json(posData({ chat: { ...chatView(chat), status: stopped ? 'cancelled' : 'stopped' } }))
  })
}
