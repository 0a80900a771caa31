/*
 * Drives the document card, its feedback form and the review panel as a user would, by role and
 * visible text. `open` puts a reply with documents into a scripted chat and renders it on a real
 * conversation, so a test can check both the screen and the calls that were made. Where documents
 * are opened or reviewed, a stub on `window.orvanta` takes the place of the desktop bridge, and
 * its promises stay pending until the test settles them. That makes the moments in between
 * visible, such as a second press or an answer that comes too late.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { VynAiDocumentFeedback, VynAiDocumentTarget, VynAiDocumentWork } from '../../../shared/assistant/index.ts'
import { emptyQueryCache } from '../../shell/index.ts'
import { ConversationContext } from '../engine/index.ts'
import { message, openPage, ScriptedAssistant, uuid } from '../engine/scripted-assistant.ts'
import { VynAiDocumentReview } from './document-review.tsx'
import { MessageDocuments } from './message-documents.tsx'

// Without it, `screen` would also find what an earlier test has rendered.
afterEach(cleanup)

/**
 * Hides the global `document` in this module. The name is missing, so that each listed document
 * can add its own.
 */
const document = { provider: 'erpnext', doctype: 'Journal Entry', company: 'Halden', modified: '2026-03-02 08:00:00' }
/**
 * Completed and open to feedback unless `more` says otherwise.
 */
const work = (more: Partial<VynAiDocumentWork> = {}): VynAiDocumentWork => ({
  iteration_id: uuid(1),
  state: 'completed',
  summary: 'Three accruals are submitted.',
  documents: [{ ...document, name: 'ACC-1' } as VynAiDocumentWork['documents'][0]],
  can_give_feedback: true,
  ...more,
})

/** Chat 1 is open, and its last reply has prepared documents. */
const open = async (given = work()) => {
  // The chat has to exist before `openPage` opens it. The same reply is in the chat and in the
  // rendered component, which compares its id, 11, with those of later messages.
  const assistant = new ScriptedAssistant()
  const reply = message(11, { role: 'vyn', document_work: given })
  assistant.addChat(1, [message(10), reply])
  const { conversation } = await openPage(assistant, 1)
  render(
    <ConversationContext value={conversation}>
      <MessageDocuments message={reply} />
    </ConversationContext>,
  )
  const user = userEvent.setup()
  const press = (name: string) => user.click(screen.getByRole('button', { name }))
  const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'What needs changing?' })
  // Counts attempts and not successes: a call that was answered with an error is listed too, in
  // the order of sending.
  const sent = () =>
    assistant.calls.flatMap(({ name, input }) => (name === 'documentFeedback' ? [input as VynAiDocumentFeedback] : []))
  return { assistant, conversation, user, press, field, sent }
}

it('sends feedback once, however uncertain its delivery', async () => {
  const { assistant, conversation, user, press, field, sent } = await open()
  await press('Give feedback')
  await user.type(field(), '  Book it to Utilities ')
  // One answer for each of the next three attempts: a rejection, a doubtful answer and a definite
  // refusal. The fourth attempt gets the assistant's ordinary answer.
  assistant.instead.set('documentFeedback', [
    () => new Error(''),
    () => ({ error: 'The service did not answer.', retry_same_token: true }),
    () => ({ error: 'These documents have changed.', retry_same_token: false }),
  ])
  await press('Send feedback')
  expect((await screen.findByRole('alert')).textContent).toBe(
    'Feedback could not be confirmed. Retry to check the same request.',
  )
  // Closing the form gives up neither the text nor the held request.
  await press('Close')
  await press('Give feedback')
  expect([field().readOnly, field().value]).toEqual([true, '  Book it to Utilities '])
  await press('Retry feedback')
  await screen.findByText('The service did not answer.')
  await press('Retry feedback')
  await screen.findByText('These documents have changed.')
  // The definite refusal has ended the doubt, so the text may change again.
  expect(field().readOnly).toBe(false)

  await user.type(field(), 'costs')
  await press('Send feedback')
  // The first three are one request with one token. The typed word follows the blank that ended
  // the old text, so the last message is new and has a token of its own.
  const [first, second, third, last] = sent()
  expect(first).toMatchObject({ chatId: 1, iterationId: uuid(1), message: 'Book it to Utilities' })
  expect([second, third]).toEqual([first, first])
  expect(last?.message).toBe('Book it to Utilities costs')
  expect(last?.clientToken).not.toBe(first?.clientToken)
  expect(await screen.findByText('Feedback sent. Vyn AI will review the requested changes.')).toBeDefined()
  expect(screen.queryByRole('button', { name: 'Give feedback' })).toBeNull()
  expect(conversation.get().messages.at(-1)?.body).toBe('Book it to Utilities costs')
})

it('names what can’t be sent and leaves it to be corrected', async () => {
  const shown: (string | null)[] = []
  // Records the text of each element that is scrolled to. It is a `function` because an arrow
  // would not get the element as `this`.
  Element.prototype.scrollIntoView = function () {
    shown.push(this.textContent)
  }
  const { user, press, field, sent } = await open()
  await press('Give feedback')
  await user.type(field(), ' ')
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send feedback' }).disabled).toBe(true)
  // `trim` leaves the control character in place, so the button is enabled and the check before
  // sending has to refuse the message.
  await user.type(field(), 'Pasted\u0007')
  await press('Send feedback')
  expect((await screen.findByRole('alert')).textContent).toBe('Enter feedback of up to 8,000 characters.')
  // It stands below the form, where the transcript may end.
  expect(shown.at(-1)).toBe('Enter feedback of up to 8,000 characters.')
  expect([sent(), field().readOnly]).toEqual([[], false])
  // Removes the control character. The blank typed first is still there and is trimmed on sending.
  await user.type(field(), '{Backspace}')
  await press('Send feedback')
  expect(sent()).toMatchObject([{ message: 'Pasted' }])
})

it('opens one document at a time, and says why one does not open', async () => {
  // Each call adds a function that rejects it, so a document keeps opening until the test ends it.
  const refusals: (() => void)[] = []
  const openWorkDocument = vi.fn<(input: object) => Promise<void>>(
    () => new Promise((_, refuse) => refusals.push(() => refuse(new Error('')))),
  )
  Object.assign(window, { orvanta: { vynAi: { openWorkDocument } } })
  const { documents } = work()
  // Same type, different names: list keys and button labels are made of both.
  const both = [...documents, { ...documents[0], name: 'ACC-2' }] as VynAiDocumentWork['documents']
  const { press } = await open(work({ documents: both, can_give_feedback: false }))
  expect(screen.queryByRole('button', { name: 'Give feedback' })).toBeNull()
  // ACC-2 is second in the list, hence index 1. The press on ACC-1 has no effect, as both buttons
  // are disabled while one document opens.
  await press('Open Journal Entry ACC-2')
  await press('Open Journal Entry ACC-1')
  expect(openWorkDocument.mock.calls).toEqual([[{ chatId: 1, iterationId: uuid(1), documentIndex: 1 }]])
  // The error has no text of its own, so the general sentence is shown. After it the buttons work
  // again.
  await act(async () => refusals[0]?.())
  expect((await screen.findByRole('alert')).textContent).toBe('The document could not be opened.')
  await press('Open Journal Entry ACC-1')
  expect(openWorkDocument).toHaveBeenCalledTimes(2)
})

it('waits for approval, until a later reply tells how it went on', async () => {
  const waiting = work({ state: 'pending_approval', documents: [], can_give_feedback: false })
  const { assistant, conversation } = await open(waiting)
  expect(await screen.findByText(/^Waiting for an approver to approve in Approvals\./)).toBeDefined()
  expect([screen.getByRole('link').getAttribute('href'), screen.queryByRole('list')]).toEqual([
    '#/native-approvals',
    null,
  ])
  // The new reply carries the same `iteration_id`, `uuid(1)`, and so takes the documents over.
  // Only the first reply is rendered here, so its card disappears and no other replaces it.
  assistant.write(1, 'vyn', { document_work: work() })
  await act(async () => void assistant.happen(1, 'completed'))
  await vi.waitFor(() => expect(conversation.get().messages).toHaveLength(3))
  const card = () => screen.queryByRole('region', { name: 'Document request' })
  expect(card()).toBeNull()
  // A reply that is retried no longer shows them.
  await act(async () => void (await conversation.retryMessage(message(101, { role: 'vyn' }))))
  expect(card()).not.toBeNull()
})

it('reviews the documents that were asked for last', async () => {
  // Keyed by iteration. A retry calls again and replaces the entry, so the later `answer` settles
  // the new reading and not the refused one.
  const answers = new Map<string, { answer: (value: unknown) => void; refuse: () => void }>()
  const documentWork = ({ iterationId }: VynAiDocumentTarget) =>
    new Promise((answer, refuse) => answers.set(iterationId, { answer, refuse: () => refuse(new Error('')) }))
  Object.assign(window, { orvanta: { vynAi: { documentWork } } })
  const { conversation } = await openPage()
  // `client` is declared further down, which works because `review` is not called before that.
  const review = (at: number) => (
    <QueryClientProvider client={client}>
      <ConversationContext value={conversation}>
        <VynAiDocumentReview target={{ chatId: 1, iterationId: uuid(at) }} onClose={() => undefined} />
      </ConversationContext>
    </QueryClientProvider>
  )
  const client = new QueryClient()
  const { rerender } = render(review(1))
  rerender(review(2))
  // The first reading ends after the target has changed. Its summary must not appear, and the
  // panel goes on waiting for the second.
  await act(async () => answers.get(uuid(1))?.answer(work({ summary: 'The old ones.' })))
  expect(await screen.findByText('Loading document review…')).toBeDefined()
  await act(async () => answers.get(uuid(2))?.refuse())
  expect((await screen.findByRole('alert')).textContent).toMatch('The document request could not be loaded.')
  await userEvent.click(screen.getByRole('button', { name: 'Retry review' }))
  await act(async () => answers.get(uuid(2))?.answer(work()))
  await userEvent.click(await screen.findByRole('button', { name: 'Give feedback' }))
  await userEvent.type(screen.getByRole('textbox'), 'Book it to Utilities')

  // A renewed session reads everything anew.
  await act(async () => emptyQueryCache(client))
  // The text lives in the card's state, so it would be lost if the card were unmounted while its
  // data is read again.
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Book it to Utilities')
})
