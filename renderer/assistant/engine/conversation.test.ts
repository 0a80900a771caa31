/*
 * Plays a user and a service against one conversation and checks what the page would then show:
 * transcript, notice, chat list, draft and references. A test fills a `ScriptedAssistant`, opens a
 * page on it, calls the conversation or lets the service announce something, and compares `get()`
 * or `bodies()`. Where the order of answers matters, `assistant.delay` waits on a `held()` answer
 * until the test releases it. Failures are queued by call name in `assistant.instead`, and once
 * they are used up the scripted service answers again. Work that hands back no promise needs
 * `await quiet()` before its result can be checked.
 */
import { expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { KnownFailure } from '../../../shared/failures.ts'
import type { ChangeChats } from './chat-records.ts'
import { held, job, message, openPage, ScriptedAssistant, settings } from './scripted-assistant.ts'

type Page = Awaited<ReturnType<typeof openPage>>

/**
 * Message ids come from the chat's id, so a transcript tells whose it is: chat 2 gets 20 and 21,
 * shown as "Message 20" and "Message 21".
 */
const withChats = (...ids: number[]) => {
  const assistant = new ScriptedAssistant()
  for (const id of ids) assistant.addChat(id, [message(id * 10), message(id * 10 + 1, { role: 'vyn' })])
  return assistant
}

it('opens the chat of its address once, and the user’s choice after it', async () => {
  const { assistant, conversation, page, bodies } = await openPage(withChats(1, 2), 1)
  expect(bodies()).toEqual(['Message 10', 'Message 11'])
  // The address names the chat that is already open, so nothing may be selected or read again.
  // That is why 1 and 2 are each reported once below, with two readings in all.
  conversation.followRoute(1)
  await conversation.openChat(2)
  conversation.followRoute(2)
  expect(page.onChatSelected.mock.calls).toEqual([[1], [2]])
  expect(assistant.count('messages')).toBe(2)
  // The address still names the chat that the user has left.
  conversation.startNewChat()
  conversation.followRoute(2)
  expect(conversation.get().chatId).toBeNull()
  // An address without a chat comes in between, so naming 2 again counts as a new wish and opens
  // it. Without this step the same id was ignored.
  conversation.followRoute(undefined)
  conversation.followRoute(2)
  await quiet()
  expect(conversation.get().chatId).toBe(2)
})

it('shows a chat that was read before at once, and then as the service has it now', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1, 2), 1)
  await conversation.openChat(2)
  assistant.chat(1).messages.push(message(12))
  // Every call from here on waits for this one answer, which leaves time to look at the state
  // between asking and answering.
  const answer = held()
  assistant.delay = () => answer.wait
  const opening = conversation.openChat(1)
  // Message 12 is already with the service but missing here: what is shown comes from the first
  // reading of chat 1.
  expect(bodies()).toEqual(['Message 10', 'Message 11'])
  expect(conversation.get().chatLoading).toBe(true)
  answer.release()
  await opening
  expect(bodies()).toEqual(['Message 10', 'Message 11', 'Message 12'])
  expect(conversation.get().chatLoading).toBe(false)
})

it('reads a long transcript page by page and refuses an endless one', async () => {
  const assistant = withChats(1)
  // The ids run from 1 to 250. The first page ends at 100 and the second at 200, the third brings
  // the last 50, and no fourth is asked for.
  assistant.chat(1).messages = Array.from({ length: 250 }, (_, at) => message(at + 1))
  const { conversation } = await openPage(assistant, 1)
  expect(conversation.get().messages).toHaveLength(250)
  expect(assistant.calls.filter(({ name }) => name === 'messages').map(({ input }) => input)).toEqual([
    { chatId: 1 },
    { chatId: 1, after: 100 },
    { chatId: 1, after: 200 },
  ])
  assistant.addChat(
    2,
    Array.from({ length: 5_000 }, (_, at) => message(at + 1)),
  )
  // Refused as a whole: no part of what was read is shown. The test doesn't fix the limit, only
  // that 250 messages pass and 5,000 don't.
  await conversation.openChat(2)
  expect(conversation.get()).toMatchObject({
    messages: [],
    chatLoading: false,
    error: 'This conversation is too long to open safely right now.',
  })
})

it('reads a chat again that could not be read, and keeps what was written meanwhile', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1))
  // One failing answer: the first opening uses it up, and the second gets the real transcript.
  assistant.instead.set('messages', [() => new Error('Away')])
  await conversation.openChat(1)
  expect([bodies(), conversation.get().error]).toEqual([[], 'Away'])
  conversation.change({ draft: 'Hello' })
  await conversation.openChat(1)
  expect(conversation.get()).toMatchObject({ draft: 'Hello', error: '', chatLoading: false })
  expect(bodies()).not.toEqual([])
  const reads = assistant.count('messages')
  // Opening the open chat again reads only after a failure. Now that it has been read, the count
  // stays the same.
  await conversation.openChat(1)
  expect(assistant.count('messages')).toBe(reads)
})

// The page learns of the deletion from its own call or from a list that has the chat no more. Both
// must drop the earlier reading, or chat 1 would be shown at once when it is opened again.
it.each([
  ['here', (page: Page) => page.conversation.forgetChat(1)],
  ['elsewhere', (page: Page) => page.conversation.refreshChats()],
])('shows nothing more of a chat that was deleted %s', async (_, learn) => {
  const assistant = withChats(1, 2)
  assistant.jobs = [job(5)]
  const opened = await openPage(assistant, 1)
  await opened.conversation.openChat(2)
  assistant.chats.delete(1)
  await learn(opened)
  await opened.conversation.openChat(1)
  expect([opened.bodies(), opened.conversation.get().error]).toEqual([[], 'That chat is not available.'])
  opened.conversation.forgetChat(1)
  expect(opened.conversation.get().jobs).toEqual([])
})

const GONE = 'That chat is not available.'
/**
 * What both halves of the next test expect: no chat, the sentence as the notice, and the draft
 * still there.
 */
const begunAnew = { chatId: null, chatLoading: false, error: GONE, draft: 'Hello' }

it('begins a new chat for one that was deleted elsewhere, with the sentence and what was typed', async () => {
  const assistant = withChats(1, 2)
  const { conversation, page } = await openPage(assistant, 1)
  conversation.change({ draft: 'Hello' })
  assistant.chats.delete(1)
  // The open one is missed as soon as somebody writes to it.
  await conversation.send()
  await quiet()
  expect(conversation.get()).toMatchObject({ ...begunAnew, messages: [] })
  // The address lags behind: it first names the deleted chat, then none. Neither may disturb the
  // new chat, whose first message then creates chat 3 and clears the notice.
  conversation.followRoute(1)
  conversation.followRoute(undefined)
  await conversation.send()
  expect(conversation.get()).toMatchObject({ chatId: 3, error: '' })

  // The second half starts from an address whose chat the service never had. The held answer
  // leaves time to type while the chat opens.
  const next = await openPage(withChats(2))
  const answer = held()
  next.assistant.delay = () => answer.wait
  next.conversation.followRoute(1)
  next.conversation.change({ draft: 'Hello' })
  answer.release()
  await quiet()
  expect(next.conversation.get()).toMatchObject(begunAnew)
  expect(next.page.onChatSelected).toHaveBeenLastCalledWith(null)
  // On the first page: chat 1 from the address, null when it was found to be gone, and 3 once the
  // message was sent.
  expect(page.onChatSelected.mock.calls).toEqual([[1], [null], [3]])
})

// A transcript that is "gone" doesn't prove a deletion by itself. The page gives the chat up only
// when a list that could be read lacks it, and in neither of these cases does one.
it.each([
  ['its list has it', undefined],
  ['its list can’t be had either', () => new KnownFailure('gone', 'Not here.')],
])('stays with a chat that the service doesn’t find while %s', async (_, list) => {
  const { assistant, conversation, bodies } = await openPage(withChats(1, 2), 2)
  if (list) assistant.instead.set('chats', [list])
  assistant.instead.set('messages', [() => new KnownFailure('gone', 'Not here.')])
  await conversation.openChat(1)
  expect(conversation.get()).toMatchObject({ chatId: 1, chatLoading: false, error: 'Not here.' })
  await conversation.openChat(1)
  expect(bodies()).toEqual(['Message 10', 'Message 11'])
})

it('keeps what was read of an archived chat when it can’t be read again', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1, 2), 1)
  const before = bodies()
  await conversation.openChat(2)
  // Leaving the list this way is no deletion: the earlier reading survives, unlike after
  // `forgetChat`.
  conversation.changeChats(chats => chats.filter(({ id }) => id !== 1))
  assistant.instead.set('messages', [() => new Error('Away')])
  await conversation.openChat(1)
  expect([bodies(), conversation.get().error]).toEqual([before, 'Away'])
})

it('lets the newest opening win', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1, 2))
  const answers = [held(), held()]
  let asked = 0
  // The first reading of a transcript waits for the first answer and the second for the second.
  // Other calls aren't held, and don't move the counter.
  assistant.delay = async name => name === 'messages' && answers[asked++]?.wait
  const first = conversation.openChat(1)
  const second = conversation.openChat(2)
  // The answers come in reverse order. The one for chat 1 arrives when chat 2 is already shown,
  // and must change nothing.
  answers[1]?.release()
  await second
  answers[0]?.release()
  await first
  expect(bodies()).toEqual(['Message 20', 'Message 21'])
  expect(conversation.get()).toMatchObject({ chatId: 2, chatLoading: false })
})

it('brings what was announced while a chat opened', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1))
  const answer = held()
  assistant.delay = async name => name === 'messages' && answer.wait
  const opening = conversation.openChat(1)
  // Written and announced after the transcript was asked for, and before its answer is let
  // through.
  assistant.write(1, 'vyn', { body: 'Late' })
  assistant.happen(1, 'completed')
  answer.release()
  await opening
  expect(bodies()).toContain('Late')
})

it('files a new chat where the user comes from, if that still exists', async () => {
  const assistant = withChats(1, 2)
  Object.assign(assistant.chat(1), { projectId: 3 })
  Object.assign(assistant.chat(2), { projectId: 4 })
  const { conversation, page } = await openPage(assistant, 1)
  const filed = () => conversation.get().draftProjectId
  conversation.startNewChat()
  expect(filed()).toBe(3)
  expect(page.expandProject).toHaveBeenCalledWith(3)
  // Chat 2 is filed in project 4, which is not taken over: the new chat ends up in no project.
  await conversation.openChat(2)
  conversation.startNewChat()
  expect(filed()).toBeNull()
  conversation.change({ projectPageId: 3 })
  // An explicit null outweighs the project page that is open.
  conversation.startNewChat({ projectId: null })
  expect(filed()).toBeNull()
})

it('follows a live voice session into its chat, also while another chat opens', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1, 2))
  conversation.change({ draft: 'Mine' })
  const answer = held()
  assistant.delay = async name => name === 'messages' && answer.wait
  void conversation.openChat(1)
  // Typed again after the opening has begun, so that there is a draft at the moment the voice
  // session takes the page to chat 2.
  conversation.change({ draft: 'Mine' })
  conversation.followLiveVoice(2)
  answer.release()
  await quiet()
  expect(bodies()).toEqual(['Message 20', 'Message 21'])
  expect(conversation.get()).toMatchObject({ chatLoading: false, draft: 'Mine' })
})

it('fetches what was missed once the connection lives again, and only then', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1), 1)
  conversation.setConnection('live')
  // Neither the first "live" nor its repetition is a return, so the list has been read just once,
  // when the page opened.
  conversation.setConnection('live')
  await quiet()
  expect(assistant.count('chats')).toBe(1)
  conversation.setConnection('reconnecting')
  // The events are lost from here on, so "Missed" can only come from the reading that the step
  // from "reconnecting" to "live" sets off.
  assistant.loses = () => true
  assistant.write(1, 'vyn', { body: 'Missed' })
  assistant.happen(1, 'completed')
  conversation.setConnection('live')
  await quiet()
  expect(bodies()).toContain('Missed')
})

it('reads what a background job has said when every event of its end was lost', async () => {
  const { assistant, clock, bodies } = await openPage(withChats(1), 1)
  // This event still arrives and tells the page of the job. The later ones are lost, so only the
  // passing of time can make the page look again.
  assistant.happen(1, 'job', { job: job(5) })
  await quiet()
  assistant.loses = () => true
  assistant.write(1, 'vyn', { body: 'The drafts are ready.' })
  assistant.happen(1, 'job')
  await clock.pass(60_000)
  await quiet()
  expect(bodies()).toContain('The drafts are ready.')
})

it('opens a chat once the connection lives again that could not be opened without it', async () => {
  const { assistant, conversation, bodies } = await openPage(withChats(1))
  conversation.setConnection('reconnecting')
  assistant.instead.set('messages', [() => new Error('Check your connection.')])
  await conversation.openChat(1)
  expect([bodies(), conversation.get().error]).toEqual([[], 'Check your connection.'])
  // Nobody opens the chat a second time: the returning connection alone has it read and takes the
  // notice away.
  conversation.setConnection('live')
  await quiet()
  expect([bodies(), conversation.get().error]).toEqual([['Message 10', 'Message 11'], ''])
})

it('says no more that a chat couldn’t be read once it has been, but still that a message couldn’t be sent', async () => {
  const assistant = withChats(1)
  const unreachable = () => new Error('Check your connection.')
  // Both readings fail in the same words. Whichever is told first, the store ends with `unread` at
  // "chat": `set` skips a settings error that already stands there, and `tellUnread` takes over
  // one that came from the settings. So reading the chat clears it.
  for (const name of ['messages', 'settings'] as const) assistant.instead.set(name, [unreachable])
  const { conversation, bodies } = await openPage(assistant, 1)
  expect([bodies(), conversation.get().error]).toEqual([[], 'Check your connection.'])
  assistant.loses = () => true
  const readAgain = async () => {
    assistant.happen(1, 'completed')
    // The event before it is lost, so it takes the refreshed list to make the page read the open
    // chat again.
    await conversation.refreshChats()
    await quiet()
  }
  await readAgain()
  expect([bodies(), conversation.get().error]).toEqual([['Message 10', 'Message 11'], ''])
  assistant.instead.set('send', [unreachable])
  // The sentence is the same as before but now tells of the message. A plain error sets `unread`
  // to null, and `noteRead` then leaves the notice alone.
  await conversation.send('Hello')
  assistant.write(1, 'vyn', { body: 'Missed' })
  await readAgain()
  expect([bodies().at(-1), conversation.get().error]).toEqual(['Missed', 'Check your connection.'])
})

it.each([
  ['', false],
  [' on a page that was opened without a network', true],
])('still says that a message couldn’t be sent when a reading failed in the same words%s', async (_, isAway) => {
  const assistant = withChats(1)
  const unreachable = () => new Error('Check your connection.')
  if (isAway) for (const name of ['messages', 'settings'] as const) assistant.instead.set(name, [unreachable])
  const { conversation, bodies } = await openPage(assistant, 1)
  assistant.loses = () => true
  assistant.instead.set('send', [unreachable])
  // The message fails before the reading does. `tellUnread` then finds its own words standing with
  // `unread` at null and returns, so the later success has nothing to clear.
  await conversation.send('Hello')
  assistant.instead.set('messages', [unreachable])
  // The first round meets the failing reading, the second gets through and brings "Read".
  for (const body of ['Unread', 'Read']) {
    assistant.write(1, 'vyn', { body })
    assistant.happen(1, 'completed')
    await conversation.refreshChats()
    await quiet()
  }
  expect([bodies().at(-1), conversation.get().error]).toEqual(['Read', 'Check your connection.'])
})

it('holds references until it is known whether the account may refer to files', async () => {
  const { conversation } = await openPage(withChats(1))
  const file = (id: number) =>
    ({ kind: 'file', source: 'vyn_pos', id: `${id}`, path: `${id}.pdf`, name: `${id}.pdf` }) as const
  // Held back, since it isn't known yet whether files may be used. Of the 25 the last 20 are kept,
  // ids 5 to 24, and the draft names them in that order.
  conversation.handReferences(Array.from({ length: 25 }, (_, at) => file(at)))
  expect(conversation.get().references).toEqual([])
  conversation.setFilesAccess({ resolved: true, enabled: true })
  expect(conversation.get().references.map(({ id }) => id)).toEqual(Array.from({ length: 20 }, (_, at) => `${at + 5}`))
  expect(conversation.get().draft.startsWith('@5.pdf @6.pdf ')).toBe(true)

  const elsewhere = await openPage(withChats(1))
  elsewhere.conversation.handReferences([file(1)])
  // The references were meant for the chat that was open when they came. A new chat drops them,
  // also while they are still held back.
  elsewhere.conversation.startNewChat()
  elsewhere.conversation.setFilesAccess({ resolved: true, enabled: true })
  expect(elsewhere.conversation.get().references).toEqual([])
})

it('begins a new chat with the skills that the assistant has now', async () => {
  const { assistant, conversation } = await openPage(withChats(1))
  const skills = [{ slug: 'vat', name: 'VAT', blurb: '', prompt: 'Explain VAT' }]
  // The first new chat gets the new skills. The second meets the failure, which must neither lose
  // them nor raise a notice.
  assistant.instead.set('settings', [() => ({ ...settings, preferences: {}, skills }), () => new Error('Down')])
  conversation.startNewChat()
  await quiet()
  conversation.startNewChat()
  await quiet()
  // Only `skills` may differ from the settings that were read when the page opened.
  expect(conversation.get().settings).toEqual({ ...settings, skills })
  expect(conversation.get().error).toBe('')
})

it('leaves no timer, listener or late answer behind', async () => {
  const { assistant, conversation, clock, stop } = await openPage(withChats(1), 1)
  assistant.jobs = []
  assistant.happen(1, 'claimed')
  await quiet()
  const answer = held()
  assistant.delay = () => answer.wait
  conversation.change({ draft: 'Later' })
  void conversation.send()
  conversation.checkStatus()
  stop()
  // Compared by identity below. The store makes a new object for each patch, so even a late write
  // of equal values would be noticed.
  const left = conversation.get()
  answer.release()
  await quiet()
  expect(conversation.get()).toBe(left)
  expect(assistant.listening).toBe(0)
  await clock.pass(120_000)
  expect(clock.waits).toEqual([])
  expect(conversation.get()).toBe(left)
})

it('never lists a chat as it was before the user changed it', async () => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1)
  assistant.addChat(2)
  const { conversation } = await openPage(assistant)
  const ids = () => conversation.get().chats.map(({ id }) => id)
  const without = (chats: readonly VynAiChatSummary[]) => chats.filter(({ id }) => id !== 1)
  // `keepChange` covers what the service will say and `changeChats` what is listed now. The
  // refresh that follows still gets chat 1 from the service and must not show it.
  const end = conversation.keepChange(without)
  conversation.changeChats(without)
  await conversation.refreshChats()
  expect(ids()).toEqual([2])

  const answer = held()
  assistant.delay = () => answer.wait
  // Asked for before the deletion, so its answer may still have chat 1, and `end` takes away the
  // filter that hid it. The reading begun with `anew` has to win.
  const stale = conversation.refreshChats()
  assistant.chats.delete(1)
  end()
  void conversation.refreshChats({ anew: true })
  const seen: number[][] = []
  // Looks at every state on the way, because chat 1 could come back for a moment and be gone again
  // by the end.
  conversation.subscribe(() => seen.push(ids()))
  answer.release()
  await stale
  expect([ids(), seen.some(list => list.includes(1))]).toEqual([[2], false])
})

it('lists the older chats of a project from when they are asked for until they are gone', async () => {
  const assistant = new ScriptedAssistant()
  for (const id of [1, 2, 3]) assistant.addChat(id)
  for (const id of [1, 2]) assistant.chat(id).projectId = 5
  // The service now lists just its newest chat, so 1 and 2 can only come from reading their
  // project.
  assistant.listed = 1
  const { conversation } = await openPage(assistant)
  const titles = () => conversation.get().chats.map(({ title }) => title)
  expect(titles()).toEqual(['Talk 3'])
  await conversation.listProject(5)
  conversation.changeChats(chats => chats.map(chat => (chat.id === 1 ? { ...chat, title: 'New' } : chat)))
  assistant.addChat(4)
  await conversation.refreshChats()
  // Chat 4 takes the one listed place. Chat 3 goes, as it belongs to no project that was asked
  // for, while 2 and the renamed 1 stay.
  expect(titles()).toEqual(['Talk 4', 'Talk 2', 'New'])
  assistant.chats.delete(2)
  // The list never named chat 2, so its absence there says nothing. Only opening it shows that it
  // is gone, which removes the row and leaves a new chat.
  await conversation.openChat(2)
  expect([titles(), conversation.get().chatId]).toEqual([['Talk 4', 'New'], null])
})

it('lists no older chat that has been deleted, neither while its project is read nor after it was listed', async () => {
  const assistant = new ScriptedAssistant()
  for (const id of [1, 2, 3]) assistant.addChat(id).projectId = 5
  assistant.listed = 1
  const { conversation } = await openPage(assistant)
  const ids = () => conversation.get().chats.map(({ id }) => id)
  const answer = held()
  assistant.delay = () => answer.wait
  const reading = conversation.listProject(5)
  // Deleted while the project's reading is under way and before the list is asked for again. Chat
  // 2 must still come in from the project, chat 1 must not.
  assistant.chats.delete(1)
  const refreshing = conversation.refreshChats({ anew: true })
  answer.release()
  await Promise.all([reading, refreshing])
  expect(ids()).toEqual([3, 2])

  // Now the list itself names 2, and after the deletion it doesn't. Having once come in as an
  // older chat must not keep its row.
  assistant.listed = 2
  await conversation.refreshChats()
  assistant.chats.delete(2)
  await conversation.refreshChats()
  expect(ids()).toEqual([3])
})

it('keeps the new name of a chat whose transcript or events are older', async () => {
  const { assistant, conversation } = await openPage(withChats(1, 2), 1)
  const title = () => conversation.get().chats.find(({ id }) => id === 2)?.title
  const rename: ChangeChats = chats => chats.map(chat => (chat.id === 2 ? { ...chat, title: 'New' } : chat))
  const read = held()
  assistant.delay = async name => name === 'messages' && read.wait
  const opening = conversation.openChat(2)
  const end = conversation.keepChange(rename)
  conversation.changeChats(rename)
  // The event carries the old title. The kept change is applied after what the service says, so
  // the new name stands.
  assistant.happen(2, 'progress', { title: 'Talk 2' })
  expect(title()).toBe('New')
  // The change is no longer kept when the transcript arrives, yet that reading was asked for
  // before the renaming and must not bring the old title back.
  end()
  read.release()
  await opening
  expect(title()).toBe('New')
})

it('lists an archived chat that is opened only until the list is read again', async () => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1)
  const { conversation } = await openPage(assistant)
  assistant.addChat(9)
  // Bound, because the replacement below calls the original without its object.
  const rows = assistant.rows.bind(assistant)
  assistant.rows = () => rows().filter(({ id }) => id !== 9)
  await conversation.openChat(9)
  await quiet()
  expect(conversation.get().chats.map(({ id }) => id)).toEqual([1])
  // The refreshed list has dropped the row, but the open chat still has its own copy, title
  // included.
  expect(conversation.get().openRow?.title).toBe('Talk 9')
})
