/*
 * Follows messages from the composer to the scripted service and back again when they fail. The
 * tests type into a conversation, have the service refuse, delay or lose the receipt, and then
 * look at the draft, the error line and the recorded send calls. Much turns on the client token: a
 * message whose outcome is uncertain goes out again with its old token, so the service can tell it
 * from a new one. Several tests open a second page over the same held drafts to see what outlives
 * the first.
 */
import { expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiMessageFailure } from '../../../shared/assistant/index.ts'
import { held, keepDrafts, message, openPage, ScriptedAssistant } from './scripted-assistant.ts'

const file = { id: 'a1', name: 'Invoice.pdf', mime_type: 'application/pdf', size: 10, sha256: 'x' }
const reference = { kind: 'file', source: 'vyn_pos', id: '5', path: 'a/b.pdf', name: 'b.pdf' } as const
const NOT_SENT = 'Your last message could not be sent. It is back in the composer.'
const EARLIER_NOT_SENT = 'An earlier message could not be sent. It is back in the composer.'
const failure: VynAiMessageFailure = {
  schema_version: 1,
  code: 'tool_error',
  category: 'site_error',
  step_label: 'save the invoice',
  public_reason: 'The tax row is missing. ',
  native_message: undefined,
  documents: [],
  confirmed_state: '',
  next_action: null,
  attempt: 1,
}

/**
 * Opens a page on a service with two chats: chat 1 holds message 10 and its reply 11, and chat 2
 * is empty. Without a route the page stands at a new chat, which becomes chat 3 once something is
 * sent. What more gives goes into the reply.
 */
const open = async (route?: number, more = {}) => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1, [message(10), message(11, { role: 'vyn', ...more })])
  assistant.addChat(2)
  const opened = await openPage(assistant, route)
  const sent = () =>
    assistant.calls.filter(({ name }) => name === 'send').map(({ input }) => input as { clientToken: string })
  const write = (draft: string) => opened.conversation.change({ draft })
  // Refuses the next send only. The service writes nothing then; the flag says whether the outcome
  // counts as uncertain, so that the same token may be used again.
  const refuse = (retry_same_token: boolean) =>
    assistant.instead.set('send', [() => ({ error: 'Not now.', retry_same_token })])
  /** The next message arrives, but the page hears neither a receipt nor an event of it. */
  const loseReceipt = () => {
    // The true send is put back first, so only one message is affected. Events are lost just while
    // it arrives. Afterwards the service has the message, while the page has been told of a
    // timeout.
    const { send } = assistant.service
    assistant.service.send = async input => {
      assistant.service.send = send
      assistant.loses = () => true
      await send(input)
      assistant.loses = () => false
      return { error: 'Timed out.', retry_same_token: true } as never
    }
  }
  return { ...opened, sent, write, refuse, loseReceipt }
}

it('sends once, however often Enter is pressed, and opens the new chat', async () => {
  const { conversation, page, sent, write } = await open()
  conversation.change({ draft: ' Hello ', pendingAttachments: [file], references: [reference], draftProjectId: 3 })
  const first = conversation.send()
  // The same text is typed again before the first send has ended. The second send must then do
  // nothing, and the new text stays in the composer.
  write('Hello')
  await Promise.all([first, conversation.send()])
  expect(sent()).toEqual([
    {
      chatId: null,
      body: 'Hello',
      title: 'Hello',
      clientToken: expect.stringMatching(/^[\w.-]{16,120}$/),
      permissionMode: 'auto',
      attachmentIds: ['a1'],
      references: [reference],
      projectId: 3,
    },
  ])
  // The chats 1 and 2 exist already, so the new one is 3, and its first message gets the id 101.
  expect(page.onChatSelected.mock.lastCall).toEqual([3])
  expect(conversation.get()).toMatchObject({ chatId: 3, draft: 'Hello', pendingAttachments: [], references: [] })
  expect(conversation.get().messages.map(({ id }) => id)).toEqual([101])
  expect(conversation.get().chats[0]).toMatchObject({ id: 3, project_id: 3 })
})

// A title holds at most 120 UTF-16 units, and an emoji takes two. After 119 letters a cut at 120
// would leave half of it, so the title ends at 119. A message without text is named after its
// file.
it.each([
  ['a long text', 'x'.repeat(130), [], 'x'.repeat(120)],
  ['a long text with an emoji at the limit', `${'x'.repeat(119)}😀`, [], 'x'.repeat(119)],
  ['a file alone', '', [file], 'Invoice.pdf'],
])('names a new chat after %s', async (_, draft, pendingAttachments, title) => {
  const { conversation, sent } = await open()
  conversation.change({ draft, pendingAttachments })
  await conversation.send()
  expect(sent()).toMatchObject([{ title }])
})

it('waits behind a running turn, and allows the next message with the first receipt', async () => {
  const { assistant, conversation, sent } = await open(1)
  assistant.happen(1, 'claimed')
  // The transcript never arrives in this test, so only the receipt and the event can clear the way
  // for the next message.
  assistant.delay = name => (name === 'messages' ? new Promise(() => undefined) : quiet())
  void conversation.send('One')
  await quiet()
  await quiet()
  expect(conversation.turn().activity?.status).toBe('queued')
  void conversation.send('Two')
  // Nothing is awaited after the second send, so it has to reach the service at once and not queue
  // behind the turn.
  expect(sent()).toHaveLength(2)
})

it('sends nothing while the chat opens or a file is still uploading', async () => {
  const { assistant, conversation, sent, write } = await open()
  const answer = held()
  // One held answer keeps the chat opening, and the upload flag is a second reason to wait. The
  // test takes them away one at a time.
  assistant.delay = () => answer.wait
  void conversation.openChat(1)
  conversation.change({ draft: 'Hello', uploadingAttachment: true })
  await conversation.send()
  expect(conversation.get().composerHint).toBe('Wait a moment — the chat is still opening.')
  answer.release()
  await quiet()
  expect(conversation.get().composerHint).toBe('')
  // The chat is open by now, but the upload still holds the message back. The text must stay where
  // it is.
  await conversation.send()
  expect(sent()).toEqual([])
  expect(conversation.get().draft).toBe('Hello')
  conversation.change({ uploadingAttachment: false })
  write('Hello')
  await conversation.send()
  expect(sent()).toHaveLength(1)
})

it('says that a chat is still opening only there', async () => {
  const { assistant, conversation } = await open(1)
  assistant.delay = () => new Promise(() => undefined)
  void conversation.openChat(2)
  await conversation.send('Hello')
  expect(conversation.get().composerHint).toBe('Wait a moment — the chat is still opening.')
  // Chat 2 never finishes opening here. Its hint must go as soon as the user is back in chat 1,
  // without waiting for any answer.
  void conversation.openChat(1)
  expect(conversation.get().composerHint).toBe('')
})

// The token is kept only when the service allows it and the text is unchanged. "Hello" after an
// uncertain end is the same message; after a clear refusal, or as "Hello!", it is a new one.
it.each([
  ['the same after an uncertain outcome', true, 'Hello', true],
  ['another after a clear refusal', false, 'Hello', false],
  ['another when it was changed', true, 'Hello!', false],
])('is %s', async (_, retrySameToken, again, isSame) => {
  const { conversation, sent, write, refuse } = await open(1)
  write('Hello')
  refuse(retrySameToken)
  await conversation.send()
  expect(conversation.get()).toMatchObject({ draft: 'Hello', error: 'Not now.' })
  // The message shown while it was being sent has to go again after the refusal. What remains are
  // those with ids above 0, here 10 and 11.
  expect(conversation.get().messages.every(({ id }) => id > 0)).toBe(true)
  write(again)
  await conversation.send()
  const [first, second] = sent()
  expect(first?.clientToken === second?.clientToken).toBe(isSame)
})

it.each([[1], [undefined]])('gives a failed message back once the next one was sent: chat %s', async route => {
  const { conversation, sent, write, refuse } = await open(route)
  refuse(true)
  conversation.change({ draft: 'First', pendingAttachments: [file] })
  const sending = conversation.send()
  // The composer is already taken when the refusal comes, so the first message has to wait and
  // must not overwrite the second.
  write('Second')
  await sending
  expect(conversation.get()).toMatchObject({ draft: 'Second', pendingAttachments: [], error: 'Not now.' })
  const next = conversation.send()
  // The third text is there before the second is through, so the first message goes on waiting.
  // Only when the third leaves the composer empty does it come back, together with its file.
  write('Third')
  await next
  expect(conversation.get()).toMatchObject({ draft: 'Third', error: '' })
  await conversation.send()
  expect(conversation.get()).toMatchObject({ draft: 'First', pendingAttachments: [file], error: EARLIER_NOT_SENT })
  await conversation.send()
  // The sends were First, Second, Third and First again, so the first and the fourth are compared.
  const [first, , , again] = sent()
  // In the chat that has begun meanwhile it is another message.
  if (route) expect(again).toEqual(first)
  else expect(again).toMatchObject({ body: 'First', chatId: 3 })
  expect(conversation.get()).toMatchObject({ draft: '', error: '' })
})

it.each<[string, (page: Awaited<ReturnType<typeof openPage>>) => Promise<unknown> | void]>([
  ['another chat', ({ conversation }) => conversation.openChat(2)],
  ['a new chat', ({ conversation }) => conversation.startNewChat()],
  [
    'another page',
    ({ conversation, stop }) => {
      // The returned messages are handed over before the page stops, so that the next page finds
      // them among the shared drafts.
      conversation.holdReturned()
      stop()
    },
  ],
])('keeps a message that has come back for who looks at %s', async (_, leave) => {
  const assistant = new ScriptedAssistant()
  for (const id of [1, 2]) assistant.addChat(id)
  const drafts = keepDrafts()
  const page = await openPage(assistant, 1, drafts)
  assistant.instead.set('send', [() => ({ error: 'Not now.', retry_same_token: true })])
  page.conversation.change({ draft: 'First' })
  const sending = page.conversation.send()
  page.conversation.change({ draft: 'Second' })
  await sending
  // With the second message gone, the composer is free and the first one comes back to it. The
  // user then leaves without sending it.
  await page.conversation.send()
  await leave(page)
  const { conversation } = await openPage(assistant, 1, drafts)
  expect(conversation.get().draft).toBe('First')
  await conversation.send()
  // First, Second and First again were sent. The last equals the first down to its token, though
  // another page sent it.
  const [first, , again] = assistant.calls.filter(({ name }) => name === 'send')
  expect(again).toEqual(first)
})

it('keeps a message that was to begin another chat for the next new one', async () => {
  const { conversation, sent, write, refuse } = await open()
  refuse(true)
  write('First')
  const sending = conversation.send()
  // The user begins yet another new chat while the first message is still on its way to open one.
  conversation.startNewChat()
  write('Second')
  await sending
  await conversation.send()
  // The second message has begun chat 3, and the failed one is not offered there. It was to open a
  // chat of its own, so it waits for the next new chat and still goes out with no chat id.
  expect(conversation.get()).toMatchObject({ chatId: 3, draft: '' })
  conversation.startNewChat()
  expect(conversation.get()).toMatchObject({ draft: 'First', error: NOT_SENT })
  await conversation.send()
  expect(sent()[2]).toEqual(sent()[0])
})

it('gives every failed message back, each as the same one, also after a look at another chat', async () => {
  const { assistant, conversation, sent, write, refuse } = await open(1)
  // Leaves two failed messages waiting behind a third: First is refused while Second is typed,
  // then Second is refused while Third is typed.
  for (const [text, next] of [
    ['First', 'Second'],
    ['Second', 'Third'],
  ] as const) {
    refuse(true)
    write(text)
    const sending = conversation.send()
    write(next)
    await sending
  }
  const answer = held()
  // Only send is held back, so both chats open normally while the third message is still under
  // way.
  assistant.delay = async name => name === 'send' && answer.wait
  const sending = conversation.send()
  await conversation.openChat(2)
  await conversation.openChat(1)
  answer.release()
  await sending
  // The latest failure comes back first, then the one before it. The five sends are therefore
  // First, Second, Third, Second and First.
  expect(conversation.get().draft).toBe('Second')
  await conversation.send()
  expect(conversation.get().draft).toBe('First')
  await conversation.send()
  const [first, second, , secondAgain, firstAgain] = sent()
  expect([firstAgain, secondAgain]).toEqual([first, second])
})

it('gives a message back in the new chat that stands in the place of a deleted one', async () => {
  const { assistant, conversation, write } = await open(1)
  // The chat disappears without an event, so it is the refusal of the next message, with the kind
  // gone, that tells of it.
  assistant.chats.delete(1)
  write('First')
  const sending = conversation.send()
  write('Second')
  await sending
  await quiet()
  expect(conversation.get()).toMatchObject({ chatId: null, draft: 'Second' })
  // Only chat 2 is left, so the second message begins chat 3. The first one, written for the
  // deleted chat, comes back there.
  await conversation.send()
  expect(conversation.get()).toMatchObject({ chatId: 3, draft: 'First' })
})

it('gives nothing back that has arrived after all', async () => {
  const { bodies, conversation, write, loseReceipt } = await open(1)
  loseReceipt()
  write('First')
  const sending = conversation.send()
  write('Second')
  await sending
  // For now the page takes the first message for failed and doesn't show it, although the service
  // has it.
  expect(bodies()).toEqual(['Message 10', 'Message 11'])
  await conversation.send()
  // The transcript read after the second send brings the first as well, so it must not return to
  // the composer and be sent twice.
  expect(bodies()).toEqual(['Message 10', 'Message 11', 'First', 'Second'])
  expect(conversation.get()).toMatchObject({ draft: '', error: '' })
})

it.each([
  ['in the composer', undefined],
  ['on a card', 'Yes'],
])('takes the same answer, given %s to the next question, for another message', async (_, choice) => {
  const { assistant, bodies, conversation, sent, write, loseReceipt } = await open(1)
  const answer = async () => {
    if (!choice) write('Yes')
    await conversation.send(choice)
  }
  await answer()
  loseReceipt()
  // This second "Yes" reaches the service, but the page is told that it failed and remembers it
  // under its token.
  await answer()
  assistant.write(1, 'vyn', { body: 'And the next one?' })
  assistant.happen(1, 'completed')
  await quiet()
  // The transcript now shows that answer, so its token is used up. With the old token the service
  // would return the old receipt, and the third "Yes" would never be written.
  expect(conversation.get().draft).toBe('')
  await answer()
  expect(bodies().slice(2)).toEqual(['Yes', 'Yes', 'And the next one?', 'Yes'])
  expect(new Set(sent().map(({ clientToken }) => clientToken)).size).toBe(3)
})

it('keeps an answer the same message until the transcript shows it, also where an older one says the same', async () => {
  const { assistant, bodies, conversation, sent, write, loseReceipt } = await open(1)
  await conversation.send('Yes')
  loseReceipt()
  write('Yes')
  await conversation.send()
  // The transcript shows one "Yes", but that is the older answer. Taking it for this one would
  // drop a message whose arrival is still unknown.
  expect(conversation.get().draft).toBe('Yes')
  await conversation.send()
  expect(sent()[1]).toEqual(sent()[2])
  expect(bodies().slice(2)).toEqual(['Yes', 'Yes'])
  // The messages 10 and 11 and two answers: the repeated send carried the old token and added
  // nothing.
  expect(assistant.chat(1).messages).toHaveLength(4)
})

it('takes a message out of the composer that the transcript comes to show, and no other', async () => {
  const { assistant, conversation, write, refuse, loseReceipt } = await open(1)
  refuse(true)
  write('First')
  const sending = conversation.send()
  write('Second')
  await sending
  // The second message arrives with a lost receipt and so stays in the composer, while the first
  // one waits behind it.
  loseReceipt()
  conversation.change({ pendingAttachments: [file] })
  await conversation.send()
  expect(conversation.get()).toMatchObject({ draft: 'Second', pendingAttachments: [file] })
  // The scripted send stores only the text. The file is added here, so that the stored message is
  // the same as the one in the composer.
  Object.assign(assistant.chat(1).messages.at(-1) ?? {}, { attachments: [file] })
  assistant.happen(1, 'completed')
  await quiet()
  expect(conversation.get()).toMatchObject({ draft: 'First', pendingAttachments: [], error: EARLIER_NOT_SENT })
  // This "Second" is typed anew and was not sent, so the next transcript must leave it alone,
  // although an older message says the same.
  write('Second')
  assistant.write(1, 'vyn')
  assistant.happen(1, 'completed')
  await quiet()
  expect(conversation.get().draft).toBe('Second')
})

it('leaves a text in the composer to which a file is being attached', async () => {
  const { assistant, conversation, write, loseReceipt } = await open(1)
  loseReceipt()
  write('Enter this invoice')
  await conversation.send()
  // The transcript would now show the message, but a file is being added to its text. The user is
  // making another message of it, so it stays.
  conversation.change({ uploadingAttachment: true })
  assistant.happen(1, 'completed')
  await quiet()
  expect(conversation.get().draft).toBe('Enter this invoice')
})

it.each([
  ['has just begun', 3],
  ['was last read on an earlier visit', 1],
])('knows a message that arrives in a chat that %s', async (_, id) => {
  const { assistant, bodies, conversation, sent, write, loseReceipt } = await open(1)
  conversation.startNewChat()
  assistant.instead.set('messages', [() => new Error('Offline.')])
  // The next read of a transcript fails either way. Chat 1 is then known only from the earlier
  // visit, and chat 3 only from the message that began it.
  await (id === 1 ? conversation.openChat(id) : conversation.send('Hello'))
  loseReceipt()
  write('Yes')
  await conversation.send()
  expect(conversation.get().draft).toBe('Yes')
  assistant.write(id, 'vyn', { body: 'And the next one?' })
  assistant.happen(id, 'completed')
  await quiet()
  // The first successful read shows the "Yes" that had arrived, and the composer is emptied
  // without an error. The same word sent afterwards must be a new message.
  expect(conversation.get()).toMatchObject({ draft: '', error: '' })
  await conversation.send('Yes')
  expect(bodies().slice(-3)).toEqual(['Yes', 'And the next one?', 'Yes'])
  expect(sent().at(-1)?.clientToken).not.toBe(sent().at(-2)?.clientToken)
})

it('gives a message back that says the same as an older one, also where the chat could not be read before', async () => {
  const assistant = new ScriptedAssistant()
  // The older "Yes" is in the service, but the first read fails, so the page doesn't know of it
  // when the same word is sent and refused.
  assistant.addChat(1, [message(10, { body: 'Yes' })])
  assistant.instead.set('messages', [() => new Error('Offline.')])
  assistant.instead.set('send', [() => ({ error: 'Offline.', retry_same_token: true })])
  const { bodies, conversation } = await openPage(assistant, 1)
  conversation.change({ draft: 'Yes' })
  const sending = conversation.send()
  conversation.change({ draft: 'And expenses?' })
  await sending
  await conversation.openChat(1)
  // This single "Yes" is message 10, not the refused one. The refused one must still come back
  // once the composer is free.
  expect(bodies()).toEqual(['Yes'])
  await conversation.send()
  expect(conversation.get()).toMatchObject({ draft: 'Yes', error: EARLIER_NOT_SENT })
})

it.each([1, 2])('gives a failed message back to its chat, as the same one, at %s clicks', async clicks => {
  const { conversation, sent, write, refuse } = await open(1)
  refuse(true)
  write('For chat 1')
  const sending = conversation.send()
  void conversation.openChat(2)
  await sending
  await quiet()
  // The message failed while chat 2 was shown. Neither its text nor its error belongs there.
  expect(conversation.get()).toMatchObject({ draft: '', error: '' })
  // With two clicks the chat is opened twice at the same time. The message must neither get lost
  // between them nor leave the chat loading.
  await Promise.all(Array.from({ length: clicks }, () => conversation.openChat(1)))
  expect(conversation.get()).toMatchObject({ draft: 'For chat 1', error: '', chatLoading: false })
  await conversation.send()
  expect(sent()[0]).toEqual(sent()[1])
})

it('gives a message back to whoever has left the chat and come back', async () => {
  const { conversation, write, refuse } = await open(1)
  refuse(true)
  write('For chat 1')
  const sending = conversation.send()
  void conversation.openChat(2)
  void conversation.openChat(1)
  // The refusal comes after the return to chat 1, whose composer is empty, so the message goes
  // straight back into it.
  await sending
  expect(conversation.get()).toMatchObject({
    draft: 'For chat 1',
    error: NOT_SENT,
  })
})

it('brings a message back after the next one that was begun meanwhile', async () => {
  const { conversation, write, refuse } = await open(1)
  refuse(true)
  write('First')
  const sending = conversation.send()
  write('Second')
  await sending
  await conversation.openChat(2)
  await conversation.openChat(1)
  // "Second" was typed but never sent. After the visit to chat 2 the composer holds the message
  // that had failed.
  expect(conversation.get().draft).toBe('First')
})

it.each([
  [1, 'before'],
  [1, 'after'],
  [undefined, 'before'],
  [undefined, 'after'],
])('gives back a message to chat %s, refused %s its closed page was opened again', async (route, when) => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1)
  const drafts = keepDrafts()
  const answer = held()
  // For "after", the answer is held until the second page is open. For "before", the refusal is
  // complete before that page starts, so it finds the message already among the drafts.
  if (when === 'after') assistant.delay = async name => name === 'send' && answer.wait
  const { conversation, stop } = await openPage(assistant, route, drafts)
  assistant.instead.set('send', [() => ({ error: 'Timed out.', retry_same_token: true })])
  conversation.change({ draft: 'Hello', pendingAttachments: [file] })
  const sending = conversation.send()
  stop()
  if (when === 'before') await sending
  const next = await openPage(assistant, route, drafts)
  answer.release()
  await sending
  // Both pages share only the service and the drafts, so the message with its file has come by way
  // of the drafts. Its token comes along, as the equal sends below show.
  expect(next.conversation.get()).toMatchObject({ draft: 'Hello', pendingAttachments: [file] })
  await next.conversation.send()
  const [first, second] = assistant.calls.filter(({ name }) => name === 'send')
  expect(second).toEqual(first)
})

it.each([
  [1, 'before the session ends'],
  [1, 'after it'],
  [1, 'after the next sign-in'],
  [undefined, 'before the session ends'],
  [undefined, 'after it'],
  [undefined, 'after the next sign-in'],
])('gives back a message to chat %s that fails %s, after the one that was being written', async (route, when) => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1)
  const drafts = keepDrafts()
  const { conversation, stop } = await openPage(assistant, route, drafts)
  const answer = held()
  assistant.delay = async name => name === 'send' && answer.wait
  assistant.instead.set('send', [() => ({ error: 'Timed out.', retry_same_token: false })])
  conversation.change({ draft: 'First', pendingAttachments: [file] })
  const sending = conversation.send()
  // Lets the held refusal through and waits for its end. A further call is harmless, since both
  // promises are settled by then.
  const fail = () => {
    answer.release()
    return sending
  }
  conversation.change({ draft: 'Second', references: [reference] })
  if (when === 'before the session ends') await fail()
  // Keeps the text that is still being written. It must be done before the page stops, and it goes
  // ahead of the failed message whenever that one fails.
  conversation.holdDraft()
  stop()
  if (when === 'after it') await fail()
  const next = await openPage(assistant, route, drafts)
  // Only for a failure after the next sign-in does this change anything; in the other cases the
  // message has failed already.
  await fail()
  expect(next.conversation.get()).toMatchObject({
    draft: 'Second',
    pendingAttachments: [],
    references: [reference],
    error: '',
  })
  // Once the second message is sent, the first follows with its own file and without the reference
  // that belonged to the second.
  await next.conversation.send()
  expect(next.conversation.get()).toMatchObject({
    draft: 'First',
    pendingAttachments: [file],
    references: [],
    error: EARLIER_NOT_SENT,
  })
})

it('says only of what was sent that it could not be', async () => {
  const drafts = keepDrafts()
  const first = await openPage(undefined, undefined, drafts)
  first.conversation.change({ draft: 'Hello' })
  first.conversation.holdDraft()
  first.stop()
  const { assistant, conversation, stop } = await openPage(undefined, undefined, drafts)
  // By a double click.
  conversation.startNewChat()
  conversation.startNewChat()
  // This text was held without ever being sent, so it comes back with no error, and a second click
  // on a new chat doesn't lose it.
  expect(conversation.get()).toMatchObject({ draft: 'Hello', error: '' })

  assistant.instead.set('send', [() => ({ error: 'Not now.', retry_same_token: true })])
  await conversation.send()
  conversation.holdDraft()
  stop()
  const last = await openPage(undefined, undefined, drafts)
  // The same text has now been refused once. The held draft carries that along, so the next page
  // says that it could not be sent.
  expect(last.conversation.get()).toMatchObject({ draft: 'Hello', error: NOT_SENT })
})

it('never opens a second chat for a message whose first sending has an uncertain end', async () => {
  const { assistant, conversation, sent, write, loseReceipt } = await open()
  // The service begins chat 3 for this message, but the page hears of neither the chat nor the
  // message.
  loseReceipt()
  write('Hello')
  const sending = conversation.send()
  await conversation.openChat(1)
  await sending
  conversation.startNewChat()
  // By a double click.
  conversation.startNewChat()
  expect(conversation.get()).toMatchObject({
    draft: 'Hello',
    error: NOT_SENT,
  })
  await conversation.send()
  expect(sent()).toHaveLength(2)
  // The repeated token brings the old receipt, so the chats are still 1, 2 and 3, and the page
  // ends up in the one begun by the first sending.
  expect(assistant.chats.size).toBe(3)
  expect(conversation.get().chatId).toBe(3)
})

it('leaves the composer alone when a text of its own fails', async () => {
  const { conversation, refuse } = await open(1)
  refuse(true)
  // A text passed to send directly, such as an answer on a card, was never in the composer. It is
  // not put there when it fails.
  const sending = conversation.send('An answer')
  void conversation.openChat(2)
  await sending
  await conversation.openChat(1)
  expect(conversation.get().draft).toBe('')
})

it('shows a message once when the transcript brings it before the receipt', async () => {
  const { assistant, conversation, bodies } = await open(1)
  const answer = held()
  // The service writes the message and tells its event before this wait, so the page can read it
  // in the transcript while the receipt is still missing.
  assistant.delay = async name => name === 'send' && answer.wait
  const sending = conversation.send('Hello')
  await quiet()
  expect(bodies()).toEqual(['Message 10', 'Message 11', 'Hello'])
  answer.release()
  await sending
  expect(bodies()).toEqual(['Message 10', 'Message 11', 'Hello'])
})

it('brings what others wrote before the message that was sent', async () => {
  const { assistant, conversation, bodies } = await open(1)
  // This is written without an event and gets the id 101. "Hello" gets 102, and the page must not
  // show it as if nothing stood between.
  assistant.write(1, 'owner', { body: 'From the phone' })
  await conversation.send('Hello')
  expect(bodies()).toEqual(['Message 10', 'Message 11', 'From the phone', 'Hello'])
})

it.each([
  ['accepted', undefined, ['Message 10', 'Message 11', 'Hello'], ''],
  ['refused', () => new Error('Not now.'), ['Message 10', 'Message 11'], 'Not now.'],
])('stopped meanwhile, a message that is %s leaves neither a ghost nor a secret', async (_, instead, left, error) => {
  const { assistant, conversation, bodies } = await open(1)
  // A running turn gives the stop something to end while the next message is still on its way.
  assistant.happen(1, 'claimed')
  await quiet()
  const answer = held()
  assistant.delay = async name => name === 'send' && answer.wait
  if (instead) assistant.instead.set('send', [instead])
  const sending = conversation.send('Hello')
  await conversation.stopGenerating()
  answer.release()
  await sending
  expect(bodies()).toEqual(left)
  // Stopping must not hide a refusal: its error is shown all the same. No chat may stay marked as
  // sending or stopping.
  expect(conversation.get()).toMatchObject({ error, sendingKeys: new Set(), stoppingChats: new Set() })
})

it('sends the files and references again with their message, also files alone', async () => {
  const { assistant, conversation, sent } = await open(2)
  // A message that is only a file. Sending it again needs the file's id, for there is no text to
  // repeat.
  assistant.write(2, 'owner', { body: '', attachments: [file] })
  assistant.happen(2, 'failed')
  await quiet()
  await conversation.sendAgain()
  expect(sent()).toMatchObject([{ body: '', attachmentIds: ['a1'] }])
  await conversation.stopGenerating()
  conversation.change({ draft: 'Read @b.pdf', references: [reference] })
  await conversation.send()
  await conversation.sendAgain()
  // The scripted service stores no references with a message, so the ones sent again come from
  // what the page itself remembers.
  expect(sent().slice(1)).toMatchObject([{ references: [reference] }, { body: 'Read @b.pdf', references: [reference] }])
})

it('sends again as a new message, stopping the turn first', async () => {
  const { assistant, conversation, sent, refuse } = await open(1)
  refuse(true)
  // Leaves an uncertain message with the same text as message 10. Sending again must not take over
  // its token, because the user is asking for a new message.
  await conversation.send('Message 10')
  assistant.happen(1, 'claimed')
  await conversation.sendAgain()
  expect(assistant.calls.map(({ name }) => name).filter(name => name === 'cancel' || name === 'send')).toEqual([
    'send',
    'cancel',
    'send',
  ])
  expect(sent()[0]?.clientToken).not.toBe(sent()[1]?.clientToken)
})

// When the service confirms a state, the reply is only retried; when it confirms nothing, the
// retry also asks for a rollback.
it.each([
  ['No record was changed.', 'retry_only'],
  ['', 'rollback_and_retry'],
])('retries a blocked reply with guidance when the service said %j', async (confirmed_state, mode) => {
  const { assistant, conversation, sent, write } = await open(1, { failure: { ...failure, confirmed_state } })
  conversation.turnAction('retry_with_guidance')
  // The reason ends in a space that is trimmed, so only one stands before "This time". The caret
  // goes to the end, where the user writes on.
  const prefill = 'Try again. Last time you stopped because: The tax row is missing. This time: '
  expect(conversation.get()).toMatchObject({ draft: prefill, pendingCaret: prefill.length })
  const guidance = `${prefill}Use 20 %`
  write(guidance)
  assistant.instead.set('retryMessage', [() => new Error('Busy.')])
  await conversation.send()
  // A refused retry leaves the guidance in the composer and ends the retrying state, so the next
  // send tries the same retry again.
  expect(conversation.get()).toMatchObject({ draft: guidance, error: 'Busy.', retrying: null })
  await conversation.send()
  expect(assistant.calls.findLast(({ name }) => name === 'retryMessage')?.input).toEqual({
    chatId: 1,
    messageId: 11,
    mode,
    guidance,
  })
  expect(sent()).toEqual([])
  // The next message is an ordinary one.
  await conversation.stopGenerating()
  write('Thanks')
  await conversation.send()
  expect(sent()).toHaveLength(1)
})

it('sends another question in place of the guidance as a message', async () => {
  const { assistant, conversation, sent, write } = await open(1, { failure })
  conversation.turnAction('retry_with_guidance')
  // The prepared text is gone altogether, so this is an ordinary message and no longer guidance
  // for the blocked reply.
  write('Who owes us money?')
  await conversation.send()
  expect(sent()).toMatchObject([{ body: 'Who owes us money?' }])
  expect(assistant.count('retryMessage')).toBe(0)
})

it('keeps guidance that was refused while the next message is being written', async () => {
  const { assistant, conversation, write } = await open(1, { failure })
  conversation.turnAction('retry_with_guidance')
  // The prepared text ends in a space, while the text that comes back after the refusal is
  // trimmed.
  const guidance = conversation.get().draft.trim()
  assistant.instead.set('retryMessage', [() => new Error('Busy.')])
  const sending = conversation.send()
  write('Who owes us money?')
  await sending
  expect(conversation.get().draft).toBe('Who owes us money?')
  // The composer was taken when the retry failed. Leaving the chat and coming back brings the
  // guidance up again.
  await conversation.openChat(2)
  await conversation.openChat(1)
  expect(conversation.get().draft).toBe(guidance)
})
