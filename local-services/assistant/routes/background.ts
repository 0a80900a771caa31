// Whether the assistant may reach its owner without a window, and what it then asks.

import { randomUUID } from 'node:crypto'
import type { Hono } from 'hono'
import { PosError, posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import type { Clarification } from '../clarifications.ts'
import type { Owner } from '../records.ts'
import { have, invalid, ownerOf, pageSize, textOf } from './common.ts'

const MOST = 50
/**
 * Sent with each question and expected back with its answer.
 */
const REVISION = 1

/**
 * Serves the owner's background settings and the questions that wait for an answer. Settings are
 * guarded by a revision that grows with each save; questions have a fixed revision and are guarded
 * by their state.
 */
export const backgroundRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  const { clarifications } = assistant

  const settingsView = (owner: Owner) =>
    posData({
      settings: {
        owner_user_id: owner.userId,
        business_id: owner.businessId,
        ...clarifications.settings(owner),
        notification_policy: 'clarifications_only',
      },
    })
  // Option ids are just positions counted from 1. An answer is matched by label, not by these ids.
  const view = (found: Clarification) => ({
    id: clarifications.idOf(found),
    owner_user_id: found.chat.owner.userId,
    business_id: found.chat.owner.businessId,
    chat_id: found.chat.id,
    message_id: found.message.id,
    revision: REVISION,
    state: found.state,
    prompt: found.question.prompt,
    allow_custom: found.question.allow_custom,
    account_key: null,
    options: found.question.options.map(({ label }, at) => ({ id: String(at + 1), label })),
  })
  // Looks only among the questions listed for this owner, so any other id ends as not found.
  const find = (owner: Owner, id: string) =>
    have(
      clarifications.of(owner).find(one => clarifications.idOf(one) === id),
      'question',
    )

  app.get('/automation-settings', context => context.json(settingsView(ownerOf(context))))

  app.patch('/automation-settings', async context => {
    const owner = ownerOf(context)
    // The revision is split off so that `flags` holds just what is to be saved.
    const { revision, ...flags } = await readBody(context, 'revision', 'background_enabled', 'background_paused')
    // One flag is enough; a flag that was not sent keeps its value.
    const given = Object.values(flags)
    if (given.length === 0 || !given.every(flag => typeof flag === 'boolean'))
      throw invalid('background_enabled', 'The field must be true or false.')
    const settings = clarifications.settings(owner)
    // The caller must send the revision it last saw. If two devices both hold 3, the first save
    // makes it 4 and the second gets the conflict instead of overwriting the first.
    if (revision !== settings.revision)
      throw new PosError(409, 'REVISION_CONFLICT', 'These settings were changed by another device.')
    // Changes the object in place with no further call to store it, so this relies on `settings`
    // handing out the kept object and not a copy.
    Object.assign(settings, flags, { revision: settings.revision + 1 })
    return context.json(settingsView(owner))
  })

  /** The cursor is the last question of the page before. */
  app.get('/clarifications', context => {
    const { status, limit = '50', cursor } = context.req.query()
    // The limit arrives as text, or as the default; pageSize turns it into a number and refuses
    // what is outside 1 to MOST.
    const size = pageSize(limit, MOST)
    const all = clarifications
      .of(ownerOf(context))
      .filter(({ state }) => status === undefined || state === status)
      .map(view)
    // Without a cursor, or with one that is not in the filtered list, findIndex gives -1 and the
    // page starts at 0.
    const start = all.findIndex(({ id }) => id === cursor) + 1
    const page = all.slice(start, start + size)
    // Null marks the last page. Of 120 questions in pages of 50, the third starts at 100, and 150
    // is not below 120.
    const next = start + size < all.length ? page.at(-1)?.id : null
    return context.json(posData({ clarifications: page, next_cursor: next }))
  })

  app.get('/clarifications/:id', context =>
    context.json(posData({ clarification: view(find(ownerOf(context), context.req.param('id'))) })),
  )

  /** The answer is a message of the owner like any other. */
  app.post('/clarifications/:id/answer', async context => {
    const owner = ownerOf(context)
    const found = find(owner, context.req.param('id'))
    const body = await readBody(context, 'revision', 'answer')
    const answer = textOf(body, 'answer', 8000, true)
    // Checked before the answer is compared with the options, so a closed question is reported as
    // closed and not as a wrong choice.
    if (body.revision !== REVISION || found.state !== 'pending')
      throw new PosError(409, 'QUESTION_CLOSED', 'This question has been answered or changed.')
    // The comparison is exact: other capitals or a space around the label are refused.
    if (!found.question.allow_custom && !found.question.options.some(({ label }) => label === answer))
      throw invalid('answer', 'Choose one of the answers.')
    // The answer is said in the chat that asked, in that chat's present mode.
    const { message_id } = assistant.say(owner, found.chat, answer, found.chat.mode)
    // The state is set on a copy for this response only; the stored question is not changed here.
    const clarification = view({ ...found, state: 'answered' })
    return context.json(posData({ clarification, answer_id: randomUUID(), answer_message_id: message_id }))
  })
}
