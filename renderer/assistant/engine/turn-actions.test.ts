/*
 * Runs a conversation against a scripted service and a clock moved by hand, and checks what an
 * owner can do about a turn: stop it, retry an answer, ask for help with a failure, follow a
 * notice or send document feedback. Each test opens chat 1 through `open`, steers the service with
 * `happen`, `write`, `delay` or `instead`, and reads the outcome from the conversation's state and
 * the recorded calls. Answers are held back where the order matters in which they meet what the
 * owner does next.
 */
import { expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiMessageFailure } from '../../../shared/assistant/index.ts'
import { held, message, openPage, ScriptedAssistant } from './scripted-assistant.ts'

/**
 * Chat 1 starts with messages 10 to 13, even ids from the owner and odd ids from the assistant, so
 * 11 and 13 are the replies that can be retried. Chat 2 starts empty.
 */
const open = async () => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(
    1,
    [10, 11, 12, 13].map(id => message(id, { role: id % 2 ? 'vyn' : 'owner' })),
  )
  assistant.addChat(2)
  const opened = await openPage(assistant, 1)
  // Looks the message up at each call, because a change puts a new object in the list and an old
  // reference would miss it. An id that isn't in the transcript gives a fresh message.
  const at = (id: number) => opened.conversation.get().messages.find(found => found.id === id) ?? message(id)
  return { ...opened, at }
}

it('stops a running turn once, and says so before the service does', async () => {
  const { assistant, conversation, page } = await open()
  // No turn runs yet, so this stop must do nothing. If it got through, the counts of 1 below would
  // be 2.
  await conversation.stopGenerating()
  assistant.happen(1, 'claimed')
  // The first call marks the chat as stopping before it waits for anything, so the second finds
  // the mark and returns.
  const stopping = Promise.all([conversation.stopGenerating(), conversation.stopGenerating()])
  expect(conversation.turn().signal.state).toBe('stopping')
  expect(page.stopReading).toHaveBeenCalledTimes(1)
  await stopping
  expect(assistant.count('cancel')).toBe(1)
  expect(conversation.turn()).toMatchObject({ busy: false, signal: { state: 'stopped' } })
})

it('shows why a turn could not be stopped, but only in its own chat', async () => {
  const { assistant, conversation } = await open()
  assistant.happen(1, 'claimed')
  // Two failures in turn, one for each stop below. The second belongs to chat 1 but arrives once
  // chat 2 is open, so its text must not appear there.
  assistant.instead.set('cancel', [() => new Error(''), () => new Error('Too late.')])
  await conversation.stopGenerating()
  expect(conversation.get().error).toBe('Vyn could not stop this response yet.')
  const stopping = conversation.stopGenerating()
  await conversation.openChat(2)
  await stopping
  expect(conversation.get().error).toBe('')
})

it('reads a chat that was stopped while it opened', async () => {
  const { assistant, conversation, clock } = await open()
  assistant.chat(2).messages.push(message(20))
  assistant.happen(2, 'claimed')
  const answer = held()
  let asked = 0
  // Only the first reading of messages hangs; `asked` has moved on by the next one, which passes.
  assistant.delay = async name => name === 'messages' && asked++ === 0 && answer.wait
  void conversation.openChat(2)
  // The stop cuts the opening short and has the chat read anew. That second reading fills the
  // transcript while the first is still held.
  await conversation.stopGenerating()
  await clock.pass(250)
  expect(conversation.get().messages).toHaveLength(1)
  // The first reading now ends late, for a view that the stop has replaced. It must not bring the
  // loading state back.
  answer.release()
  await quiet()
  expect(conversation.get()).toMatchObject({ chatLoading: false, chatId: 2 })
})

it('misses no message of a chat that was left before its reply was read, and then stopped while it opened', async () => {
  const { assistant, conversation, bodies, clock } = await open()
  assistant.write(1, 'vyn', { body: 'Unread' })
  // Neither the reading after the message nor that of the next opening comes to its end.
  let asked = 0
  assistant.delay = async name => name === 'messages' && asked++ < 2 && held().wait
  void conversation.send('Mine')
  await quiet()
  conversation.startNewChat()
  void conversation.openChat(1)
  await conversation.stopGenerating()
  await clock.pass(250)
  // Two readings hang for good, so a third one must have come from the stop. Without it the unread
  // message would stay missing.
  expect(asked).toBeGreaterThan(2)
  expect(bodies()).toEqual(assistant.chat(1).messages.map(({ body }) => body))
})

it('sets aside what stood there when the retry began, not the answer that is already coming', async () => {
  const { assistant, conversation, at } = await open()
  const answer = held()
  assistant.delay = async name => name === 'retryMessage' && answer.wait
  // What is set aside is settled here, before the service answers: 11, 12 and 13. Message 10 is
  // older than the retried reply and stays.
  const retry = conversation.retryMessage(at(11))
  // Refused because the first retry still waits for the service.
  expect(await conversation.retryMessage(at(13))).toBe(false)
  assistant.write(1, 'vyn', { body: 'New answer' })
  assistant.happen(1, 'completed')
  await quiet()
  // Switched on so that the last check can tell that an accepted retry switches it off.
  conversation.change({ showSuperseded: true })
  answer.release()
  expect(await retry).toBe(true)
  const { messages, showSuperseded } = conversation.get()
  expect(messages.filter(found => found.superseded_at).map(({ id }) => id)).toEqual([11, 12, 13])
  expect(messages.at(-1)?.body).toBe('New answer')
  expect(showSuperseded).toBe(false)
})

it('never brings back what a retry has set aside, however late the transcript comes', async () => {
  const { assistant, conversation, at } = await open()
  const retried = held()
  const read = held()
  // The service answers the reading as it is before the retry.
  const { retryMessage } = assistant.service
  // Holds the call itself and not just its answer, so message 13 stays unmarked in the service
  // until `retried` is released.
  assistant.service.retryMessage = async input => {
    await retried.wait
    return retryMessage(input)
  }
  const retry = conversation.retryMessage(at(13))
  // Leaving chat 1 and coming back starts a new reading while the retry is under way. The retry is
  // released first and the reading second, so the older transcript arrives last.
  void conversation.openChat(2)
  assistant.delay = async name => name === 'messages' && read.wait
  const opening = conversation.openChat(1)
  await quiet()
  retried.release()
  await retry
  read.release()
  await opening
  expect(at(13).superseded_at).toBeDefined()
})

it('asks for no retry while the chat is read again', async () => {
  const { assistant, conversation, at } = await open()
  await conversation.openChat(2)
  const read = held()
  assistant.delay = async name => name === 'messages' && read.wait
  const opening = conversation.openChat(1)
  // The hint shows that the opening chat is the reason for the refusal. The same request goes
  // through once the reading has ended.
  expect(await conversation.retryMessage(at(13))).toBe(false)
  expect(conversation.get().composerHint).toBe('Wait a moment — the chat is still opening.')
  read.release()
  await opening
  expect(conversation.get().composerHint).toBe('')
  expect(await conversation.retryMessage(at(13))).toBe(true)
})

it('leaves the transcript alone when a retry is refused', async () => {
  const { assistant, conversation, at } = await open()
  assistant.instead.set('retryMessage', [() => new Error('')])
  // A refusal skips the step that marks messages, and `retrying` is cleared so that the owner can
  // try again.
  expect(await conversation.retryMessage(at(13))).toBe(false)
  expect(conversation.get()).toMatchObject({ error: 'Vyn AI could not retry that answer.', retrying: null })
  expect(at(13).superseded_at).toBeUndefined()
})

const permission = { doctype: 'Sales Invoice', perm: 'submit', user: 'ada@example.com' }
const failure = {
  step_label: '',
  next_action: { kind: 'permission', text: 'Ask', permission },
} as unknown as VynAiMessageFailure

it('copies a request that an administrator can act on, and marks it for a moment', async () => {
  const { conversation, clock, writeClipboard } = await open()
  // A failure that names a permission becomes a sentence for the administrator. A message without
  // one is copied as its own text, as message 11 shows below.
  await conversation.copyAdminRequest(message(13, { failure }))
  expect(writeClipboard).toHaveBeenLastCalledWith(
    'Please grant submit on Sales Invoice for ada@example.com so Vyn AI can complete this request.',
  )
  await clock.pass(1_000)
  await conversation.copyAdminRequest(message(11))
  expect(writeClipboard).toHaveBeenLastCalledWith('Message 11')
  // The first copy is now 2,000 ms old and the second 1,000 ms. The end of the first mark must not
  // take the second with it, which is gone 500 ms later.
  await clock.pass(1_000)
  expect(conversation.get().copiedMessage).toBe(11)
  await clock.pass(500)
  expect(conversation.get().copiedMessage).toBeNull()
  writeClipboard.mockRejectedValueOnce(new Error('Denied'))
  await conversation.copyAdminRequest(message(11))
  expect(conversation.get()).toMatchObject({ copiedMessage: null, error: 'Orvanta could not copy that request.' })
})

it('opens and closes what a failure tells, and asks when it tells nothing', async () => {
  const { assistant, conversation } = await open()
  // The same call opens and closes: id 13 enters the set, then leaves it.
  conversation.whatBlocked(message(13, { failure }))
  expect(conversation.get().blockedDetailsOpen).toEqual(new Set([13]))
  conversation.whatBlocked(message(13, { failure }))
  expect(conversation.get().blockedDetailsOpen).toEqual(new Set())
  conversation.turnAction('what_blocked')
  await quiet()
  expect(assistant.calls.findLast(({ name }) => name === 'send')?.input).toMatchObject({
    body: 'Explain exactly which step failed, the error you received in plain words, and what you need from me to finish.',
  })
})

it('does what notices offer', async () => {
  const { assistant, conversation, openPath } = await open()
  const notice = message(14, { role: 'system' })
  // Only growth is checked below, as reconnecting may ask for the list more than once.
  const lists = assistant.count('chats')
  conversation.systemNoticeAction('reconnect', notice)
  await quiet()
  expect(assistant.count('chats')).toBeGreaterThan(lists)
  conversation.systemNoticeAction('open_approvals', notice)
  expect(openPath).toHaveBeenCalledWith('/native-approvals')
  // Message 12 is the owner's last one before the notice, so its text is what goes out again.
  conversation.systemNoticeAction('try_again_after', notice)
  await quiet()
  expect(assistant.calls.findLast(({ name }) => name === 'send')?.input).toMatchObject({ body: 'Message 12' })
  conversation.systemNoticeAction('new_chat', notice)
  expect(conversation.get().chatId).toBeNull()
  conversation.turnAction('retry_with_guidance')
  expect(conversation.get().draft).toBe('')
})

const feedback = { chatId: 1, iterationId: 'i', message: 'Use the new address', clientToken: 't' }

it('gives feedback on documents as a message of its own, one at a time', async () => {
  const { assistant, conversation, bodies } = await open()
  // Both calls start before either ends. The first occupies the chat, so the second gets an error
  // as its result and never reaches the service.
  const [receipt, second] = await Promise.all([
    conversation.submitDocumentFeedback(feedback),
    conversation.submitDocumentFeedback(feedback),
  ])
  expect(second).toEqual({ error: 'Wait for the chat to be ready before sending feedback.', retry_same_token: false })
  if ('error' in receipt) throw new Error(receipt.error)
  // Reporting the same receipt twice must leave one message in the transcript.
  conversation.documentFeedbackSubmitted(receipt, feedback.message)
  conversation.documentFeedbackSubmitted(receipt, feedback.message)
  await quiet()
  expect(bodies().filter(body => body === feedback.message)).toHaveLength(1)
  expect(conversation.turn().working).toBe(true)
  expect(assistant.count('documentFeedback')).toBe(1)
  assistant.instead.set('documentFeedback', [() => new Error('Too long.')])
  // A failure of the service is thrown to the caller, unlike the refusal above, which is returned.
  // The chat must be free to send again either way.
  await expect(conversation.submitDocumentFeedback(feedback)).rejects.toThrow('Too long.')
  expect(conversation.turn().sending).toBe(false)
})
