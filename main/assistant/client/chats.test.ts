/*
 * Checks the calls for chats, transcripts and event replays against a scripted service. Small
 * builders make sound answers, and each case changes one or two things in them, so that the
 * expected refusal can be put down to that change. The recorded requests show what was asked for,
 * or that nothing was sent.
 */
import { describe, expect, it } from 'vitest'
import type { VynAiChatFilter, VynAiChatPatch } from '../../../shared/assistant/index.ts'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

/**
 * The title is filled in so that a chat is valid by default; a case adds only what it is about.
 */
const chat = (id: number, more: object = {}) => ({ id, title: `Chat ${id}`, ...more })

describe('the list of chats', () => {
  // One live chat, one archived, one live in project 7, and one with an id that isn't valid, which
  // must vanish from every result.
  const chats = [chat(1), chat(2, { archived_at: '2026-01-02' }), chat(3, { project_id: 7 }), { id: 0 }]

  // Each filter gets the same four chats as its answer, so the expected ids show that the client
  // filters for itself and doesn't rely on the service. With both filters nothing is left: chat 2
  // is archived but in no project, chat 3 the reverse.
  it.each<[VynAiChatFilter | undefined, string, number[]]>([
    [undefined, '/chats', [1, 3]],
    [{ archived: true }, '/chats?archived=1', [2]],
    [{ archived: false, projectId: 7 }, '/chats?project_id=7', [3]],
    [{ archived: true, projectId: 7 }, '/chats?archived=1&project_id=7', []],
  ])('%j asks for %s', async (filter, path, ids) => {
    const { vynAi, asked } = scriptedService(success({ chats }))
    const found = await vynAi.chats(posSession, filter)
    expect(found.chats.map(({ id }) => id)).toEqual(ids)
    expect(asked()).toEqual([`GET ${path}`])
  })

  it('is refused when it is too long', async () => {
    // One more than the limit. Without its first chat the list has 200 and passes.
    const list = Array.from({ length: 201 }, (_, at) => chat(at + 1))
    await expect(scriptedService(success({ chats: list })).vynAi.chats(posSession)).rejects.toThrow(
      'Vyn returned an invalid chat history.',
    )
    expect((await scriptedService(success({ chats: list.slice(1) })).vynAi.chats(posSession)).chats).toHaveLength(200)
    // An answer without a list reads as no chats, not as a fault.
    expect(await scriptedService(success({})).vynAi.chats(posSession)).toEqual({ chats: [] })
  })
})

describe('a change of a chat', () => {
  it('carries what is given', async () => {
    const { vynAi, sent } = scriptedService(success({ chat: chat(5) }))
    // The control character and the outer blanks go, which leaves "AB". A project of null must be
    // sent as null, whereas undefined would be left out.
    await vynAi.updateChat(posSession, 5, { title: ' A\u0007B ', projectId: null })
    expect(sent[0]?.body).toEqual({ title: 'AB', project_id: null })
    // No key was given, so the method must have made a UUID of its own.
    expect(sent[0]?.headers?.['Idempotency-Key']).toMatch(/^[0-9a-f-]{36}$/)
  })

  // The title has 121 characters, one too many. The cast lets a value through that the type
  // forbids, to reach the check made at run time.
  it.each<[VynAiChatPatch, string]>([
    [{}, 'There is nothing to change on this chat.'],
    [{ title: ' ' }, 'Give the chat a name.'],
    [{ title: 'x'.repeat(121) }, 'A chat name may be at most 120 characters.'],
    [{ projectId: 0 }, 'That project is not available.'],
    [{ archived: 'yes' as never }, 'That chat change is not available.'],
  ])('%j is not sent', async (patch, message) => {
    const { vynAi, sent } = scriptedService()
    await expect(vynAi.updateChat(posSession, 5, patch)).rejects.toThrow(message)
    // The refusal has to come before any request.
    expect(sent).toEqual([])
  })

  it('must be confirmed for this chat', async () => {
    const uncertain = { retrySameToken: true }
    // The first answer is about chat 6, the second has the id as a string. Neither confirms chat
    // 5, and as both requests were made, the outcome is uncertain and the refusals say so.
    const { vynAi } = scriptedService(success(chat(6)), success({ deleted: true, id: '5' }))
    await expect(vynAi.updateChat(posSession, 5, { archived: true })).rejects.toMatchObject(uncertain)
    await expect(vynAi.deleteChat(posSession, 5)).rejects.toMatchObject(uncertain)
  })
})

describe('a transcript', () => {
  // Each case asks for chat 5 after message 10. The 101 messages start at 11 and are in order, so
  // only their number is at fault; message 10 itself is too early because the caller has it
  // already.
  it.each<[string, object, string]>([
    ['of another chat', { chat: { id: 6 } }, 'Vyn returned an invalid chat transcript.'],
    ['with a bad message', { chat: { id: 5 }, messages: [{ id: 11 }, {}] }, 'invalid chat transcript page.'],
    [
      'that is too long',
      { chat: { id: 5 }, messages: Array.from({ length: 101 }, (_, at) => ({ id: 11 + at })) },
      'invalid chat transcript page.',
    ],
    ['that starts too early', { chat: { id: 5 }, messages: [{ id: 10 }] }, 'invalid chat transcript sequence.'],
    ['out of order', { chat: { id: 5 }, messages: [{ id: 12 }, { id: 11 }] }, 'invalid chat transcript sequence.'],
  ])('%s is refused', async (_, answer, message) => {
    const { vynAi } = scriptedService(success(answer))
    await expect(vynAi.messages(posSession, 5, 10)).rejects.toThrow(message)
  })

  it('is read from the beginning or after a message', async () => {
    const { vynAi, asked } = scriptedService(success({ chat: { id: 5 }, messages: [{ id: 11, body: 'Hi' }] }))
    // Without a message to start after, the query is left out altogether. The single scripted
    // answer also serves the second call.
    expect(await vynAi.messages(posSession, 5)).toMatchObject({ chat: { id: 5 }, messages: [{ body: 'Hi' }] })
    await vynAi.messages(posSession, 5, 10)
    expect(asked()).toEqual(['GET /chats/5', 'GET /chats/5?after=10'])
  })
})

describe('a page of events', () => {
  // Many facts come twice under two names, such as version and sequence, or tenant_id and
  // business_id. A case that changes one changes its twin as well, so that the event stays
  // consistent in itself.
  const event = (version: number, more: object = {}) => ({
    ...{ schema_version: 1, id: `e${version}`, event_id: `e${version}`, version, sequence: version, type: 'progress' },
    ...{ chat_id: 5, conversation_id: 5, task_id: 5, tenant_id: 7, business_id: 7, user_id: 3, owner_user_id: 3 },
    ...{ message_id: null, execution_id: null, state: null, status: 'working', progress: null, occurred_at: null },
    ...more,
  })
  // A page asked for after version 7 while the head is 9. Two events lead to 9 with nothing left;
  // one event leads to 8, so has_more is true.
  const page = (events: object[], more: object = {}) => ({
    ...{ chat_id: 5, requested_after_version: 7, current_version: 9, next_after_version: 7 + events.length },
    ...{ has_more: events.length < 2, reset_required: false, reset_reason: null, snapshot: null, events },
    ...more,
  })
  // The state of the chat at one version, in place of events. Version and event_version agree, as
  // do the tenant and the business.
  const snapshot = (version: number, tenant = 7) => ({
    ...{ schema_version: 1, tenant_id: tenant, business_id: tenant, user_id: 3, owner_user_id: 3 },
    ...{ task_id: 5, chat_id: 5, conversation_id: 5, version, event_version: version, status: 'done', progress: 0 },
    ...{ owner_message_pending: false, working: false, work_state: null, elapsed_seconds: null, claimed_at: null },
    ...{ cancelled_at: null, last_activity_at: null, execution_id: null, execution_state: null },
    ...{ execution_queued_at: null, execution_started_at: null, execution_first_output_at: null },
    execution_last_progress_at: null,
  })
  // The caller asked after 7 but the service is only at 5, so the cursor is ahead. Both versions
  // go back to 5, no events are sent, and the snapshot must be of version 5 too.
  const reset = (more: object = {}) =>
    page([], {
      ...{ current_version: 5, next_after_version: 5, has_more: false, reset_required: true },
      ...{ reset_reason: 'cursor_ahead', snapshot: snapshot(5) },
      ...more,
    })
  // A session whose business_id is 0, so it has no business of its own to compare events with.
  const enterprise = { ...siteSession, vyn: { ...posSession.vyn, business_id: 0, source: 'enterprise' } }

  // The last column is the final word of the refusal, or null for a page that passes. In "with a
  // gap", 8 is followed by 10, and the head is moved to 10 so that the missing 9 is the only
  // fault. "Behind the head" differs from a proper reset in that reset_required is false, with
  // neither reason nor snapshot.
  it.each<[string, object, string | null]>([
    ['whole', page([event(8), event(9)]), null],
    ['with more to come', page([event(8)]), null],
    ['at the head', page([], { current_version: 7, has_more: false }), null],
    ['behind the head', page([], { current_version: 5 }), 'cursor'],
    ['with a gap', page([event(8), event(10)], { current_version: 10, next_after_version: 10 }), 'sequence'],
    ['without a task', page([event(8, { task_id: undefined }), event(9)]), 'sequence'],
    ['of two users', page([event(8), event(9, { user_id: 4, owner_user_id: 4 })]), 'sequence'],
    ['of another business', page([event(8, { tenant_id: 8, business_id: 8 })]), 'sequence'],
    ['with a bad event', page([event(8), {}]), 'page'],
    ['without a reason', page([], { reset_reason: undefined }), 'page'],
    ['for another version', page([], { requested_after_version: 6 }), 'page'],
    ['that resets', reset(), null],
    ['that resets with an event', reset({ events: [event(8)], current_version: 8, snapshot: snapshot(8) }), 'cursor'],
    ['that resets to another business', reset({ snapshot: snapshot(5, 8) }), 'identity'],
    ['that resets to another version', reset({ snapshot: snapshot(4) }), 'page'],
  ])('%s', async (_, answer, fault) => {
    // The 7 is the version that every page above claims to follow, except the one for another
    // version.
    const asked = scriptedService(success(answer)).vynAi.events(posSession, 5, 7)
    if (fault === null) expect(await asked).toMatchObject({ chat_id: 5 })
    else
      await expect(asked).rejects.toMatchObject({
        message: `Vyn returned an invalid event replay ${fault}.`,
        retrySameToken: true,
      })
  })

  it('of a workspace may name any business, but one alone', async () => {
    const other = { tenant_id: 8, business_id: 8 }
    // Two events of business 8 pass together; one of 7 followed by one of 8 is refused, so the
    // first event settles the business for the page.
    const { vynAi } = scriptedService(
      success(page([event(8, other), event(9, other)])),
      success(page([event(8), event(9, other)])),
    )
    expect((await vynAi.events(enterprise, 5, 7)).events).toHaveLength(2)
    await expect(vynAi.events(enterprise, 5, 7)).rejects.toThrow('sequence')
  })

  // A negative version becomes 0. The limit is kept between 1 and 100: 500 comes down to 100 and 0
  // goes up to 1, while 2.5 is no whole number and gives way to 100.
  it.each([
    [-5, 500, 'after_version=0&limit=100'],
    [2, 0, 'after_version=2&limit=1'],
    [2, 2.5, 'after_version=2&limit=100'],
  ])('after %d, at most %d, is asked for with %s', async (after, limit, search) => {
    // The empty answer makes each call fail after it was sent; only the address asked for matters
    // here.
    const { vynAi, asked } = scriptedService(success({}))
    await expect(vynAi.events(posSession, 5, after, limit)).rejects.toThrow()
    expect(asked()).toEqual([`GET /chats/5/events?${search}`])
  })
})
