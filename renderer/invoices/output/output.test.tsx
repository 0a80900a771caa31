/*
 * Exercises the PDF controls and the e-mail draft panel through what a user sees and presses, with
 * the desktop bridge replaced by mocks. Components get their data through a real query client, so
 * a test changes a mock's answer and invalidates the queries to play a later read. What reaches
 * the bridge and the parent's callbacks is checked from the mocks' recorded calls, which start
 * empty in every test.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DocumentPdfSnapshot } from '../../../shared/document-pdf.ts'
import { pathname } from '../../shell/index.ts'
import { DocumentEmailDraft, type DocumentEmailDraftProps } from './document-email-draft.tsx'
import { DocumentPdfControls } from './document-pdf-controls.tsx'

const invoice = { doctype: 'Sales Invoice', name: 'SINV-7' } as const
/**
 * One format offers a statement and one doesn't, so switching from the first to the second must
 * take the statement controls away.
 */
const formats = [
  { key: 'letter', label: 'Letterhead', renderer: 'native', statementAvailable: true },
  { key: 'plain', label: 'Plain', renderer: 'native', statementAvailable: false },
]
const snapshot = (changes: Partial<DocumentPdfSnapshot> = {}): DocumentPdfSnapshot => ({
  previewId: 'preview-1',
  filename: 'SINV-7.pdf',
  formatKey: 'letter',
  sourceModified: 'version 3',
  receiptId: 'receipt-1',
  sha256: '',
  statement: true,
  asOf: null,
  ...changes,
})
const sales = { key: 'sales', label: 'Sales', address: 'sales@north.test', canSend: true }

const documents = { pdfOptions: vi.fn(), previewPdf: vi.fn() }
const communications = { accountsWithStatus: vi.fn(), draftDocumentEmail: vi.fn() }
const busy = vi.fn()
const selected = vi.fn()
const previewed = vi.fn()
let client: QueryClient

beforeEach(() => {
  // This clears recorded calls and the answers set by a test, so the default answers have to be
  // set after it, each time.
  vi.resetAllMocks()
  Object.assign(window, { orvanta: { documents, communications } })
  documents.pdfOptions.mockResolvedValue({ available: true, defaultFormat: 'letter', formats })
  documents.previewPdf.mockResolvedValue(snapshot())
  communications.accountsWithStatus.mockResolvedValue({ accounts: [sales], native: null })
  communications.draftDocumentEmail.mockResolvedValue({ status: 'draft' })
  // A new client for each test, or options cached by one would show up in the next. Without
  // retries a failed read becomes an error at once.
  client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
})
afterEach(cleanup)

const inCache = (content: React.ReactNode) => <QueryClientProvider client={client}>{content}</QueryClientProvider>
const reports = { onBusyChange: busy, onSelectionChange: selected, onPreviewChange: previewed }
const showControls = () => render(inCache(<DocumentPdfControls {...invoice} {...reports} disabled={false} />))
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const press = async (name: string) => fireEvent.click(await button(name))
const choose = async (field: string, choice: string) => {
  const user = userEvent.setup()
  await user.click(screen.getByRole('combobox', { name: field }))
  await user.click(await screen.findByRole('option', { name: choice }))
}

it('prepares one PDF at a time, and keeps to it until something else is chosen', async () => {
  showControls()
  await screen.findByText(/An empty statement date uses today on the server\.$/)
  const preview = await button('Preview PDF')
  // Both clicks come before React renders again, so the button isn't disabled yet at the second
  // and the run itself must turn it away.
  act(() => {
    preview.click()
    preview.click()
  })
  await screen.findByText(/^Preview, save, print and email drafts use this PDF snapshot\. Source version: version 3\./)
  // Made anew: the invoice may have been paid since it was last printed.
  const anew = { ...invoice, formatKey: 'letter', statement: true, refresh: true }
  // The whole list of calls is compared, so a second request would fail here. No date was set,
  // hence no asOf.
  expect(documents.previewPdf.mock.calls).toEqual([[anew]])
  expect([busy.mock.calls, previewed.mock.lastCall]).toEqual([[[true], [false]], [snapshot()]])

  await press('Preview PDF')
  await waitFor(() => expect(documents.previewPdf).toHaveBeenLastCalledWith({ ...invoice, previewId: 'preview-1' }))
  // Set once the second request is known to have gone out, so that the fresh one is what gets
  // preview-2.
  documents.previewPdf.mockResolvedValue(snapshot({ previewId: 'preview-2', asOf: '2026-03-01' }))
  // The run before may not have ended yet, and a click on a disabled button would be lost.
  await waitFor(async () => expect((await button('Generate fresh PDF')).disabled).toBe(false))
  await press('Generate fresh PDF')
  await screen.findByDisplayValue('2026-03-01')
  // The request carries no date: 2026-03-01 came with the answer and was filled in afterwards.
  expect(documents.previewPdf).toHaveBeenLastCalledWith(anew)

  await choose('Print format', 'Plain')
  // Another format takes the snapshot back: the parent hears null, and the selection goes from a
  // preview id to the bare format.
  expect([selected.mock.lastCall, previewed.mock.lastCall]).toEqual([[{ formatKey: 'plain' }], [null]])
  expect(screen.queryByRole('checkbox')).toBeNull()
  // A first choice, two snapshots, another choice: nothing is told twice.
  expect(new Set(selected.mock.calls.map(call => JSON.stringify(call))).size).toBe(selected.mock.calls.length)
})

it('offers no PDF before a format is chosen, nor while the server makes none', async () => {
  documents.pdfOptions.mockResolvedValue({ available: true, defaultFormat: null, formats })
  showControls()
  expect((await button('Preview PDF')).disabled).toBe(true)
  expect(screen.getByRole('combobox').textContent).toBe('Choose a print format')
  await choose('Print format', 'Plain')
  expect((await button('Preview PDF')).disabled).toBe(false)
  // The picked format stays picked through the reread, so it is the server's answer alone that
  // disables the button again.
  documents.pdfOptions.mockResolvedValue({ available: false, defaultFormat: null, formats })
  await act(() => client.invalidateQueries())
  await waitFor(async () => expect((await button('Preview PDF')).disabled).toBe(true))
})

it('ends its report even when the panel is gone, and says what went wrong while it is there', async () => {
  const { unmount } = showControls()
  documents.previewPdf.mockRejectedValueOnce(new Error('The configured print format is unavailable.'))
  await press('Preview PDF')
  expect((await screen.findByRole('alert')).textContent).toBe('The configured print format is unavailable.')
  // Replaced as soon as the promise below is built, since its executor runs at once. The request
  // then hangs until the test fails it, after the panel is gone.
  let fail = (_: Error) => {}
  documents.previewPdf.mockReturnValue(
    new Promise((_, reject) => {
      fail = reject
    }),
  )
  await press('Preview PDF')
  expect(busy.mock.lastCall).toEqual([true])
  unmount()
  await act(async () => fail(new Error('Document output was canceled because this view changed.')))
  expect(busy.mock.lastCall).toEqual([false])
})

const email = (preview = snapshot()) => {
  const props: DocumentEmailDraftProps = { ...invoice, preview, disabled: false, onBusyChange: busy }
  return inCache(<DocumentEmailDraft {...props} />)
}
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })
/**
 * One key for each request so far, in order, repeats included; comparing its length with the size
 * of a set tells requests from e-mails.
 */
const keys = () => communications.draftDocumentEmail.mock.calls.map(([request]) => request.idempotencyKey)

it('saves an e-mail under one key for as long as it is the same e-mail', async () => {
  const { rerender } = render(email())
  await press('Draft email')
  expect(document.activeElement).toBe(screen.getByRole('combobox', { name: 'Email account' }))
  await waitFor(() => expect(screen.queryByText('Loading accounts…')).toBeNull())
  await choose('Email account', 'Sales · sales@north.test')
  // Two saves go out with these spaces and capitals and a third with the plain lower-case
  // spelling; all three must share one key, so the spelling doesn't make another e-mail.
  type('Recipient', ' Ada@Delmar.test ')
  communications.draftDocumentEmail.mockRejectedValueOnce(new Error('fetch failed'))
  await press('Save email draft')
  expect((await screen.findByRole('alert')).textContent).toBe('fetch failed')
  // An answer other than draft counts as not saved, so the form must still allow another try.
  communications.draftDocumentEmail.mockResolvedValueOnce({ status: 'queued' })
  await press('Save email draft')
  await screen.findByText('The server did not return a saved draft.')
  type('Recipient', 'ada@delmar.test')
  await press('Save email draft')
  await screen.findByText(/^Draft saved in Outbox\. It has not been sent\./)
  expect(communications.draftDocumentEmail).toHaveBeenLastCalledWith({
    ...invoice,
    previewId: 'preview-1',
    accountKey: 'sales',
    recipient: 'ada@delmar.test',
    subject: 'Sales Invoice SINV-7',
    message: 'Please find the document attached.',
    idempotencyKey: keys()[0],
  })
  expect([new Set(keys()).size, (await button('Save email draft')).disabled]).toEqual([1, true])

  // Another PDF makes another e-mail of it; what was typed stays.
  rerender(email(snapshot({ previewId: 'preview-2' })))
  expect(screen.queryByText(/^Draft saved/)).toBeNull()
  // Blanks don't count as a subject: this press must stop at the notice, without a request.
  type('Subject', '   ')
  await press('Save email draft')
  await screen.findByText('Complete the email account, recipient, subject and message.')
  // As a spreadsheet's cells are pasted.
  type('Subject', 'Your\tinvoice')
  await press('Save email draft')
  expect(communications.draftDocumentEmail.mock.lastCall).toMatchObject([{ subject: 'Your invoice' }])
  await press('Open Outbox')
  // Three requests for the first PDF under one key and one for the second under another make 4 and
  // 2. The press with the blank subject adds none.
  expect([keys().length, new Set(keys()).size, pathname()]).toEqual([4, 2, '/outbox'])
})

it.each([
  ['no account may send', { accounts: [{ ...sales, canSend: false }], native: null }, /^No available sending account/],
  [
    'the site has no mailbox',
    { accounts: [], native: { available: false, code: null, reason: 'no_user_email_membership' } },
    /^You have no ERPNext mailbox assigned/,
  ],
])('says why nothing can be sent: %s', async (_name, accounts, sentence) => {
  communications.accountsWithStatus.mockResolvedValue(accounts)
  render(email())
  await press('Draft email')
  await screen.findByText(sentence)
  expect((await button('Save email draft')).disabled).toBe(true)
})

it('keeps the e-mail when its accounts cannot be read anew, and offers none for a PDF without a receipt', async () => {
  const { rerender } = render(email())
  await press('Draft email')
  await waitFor(() => expect(screen.queryByText('Loading accounts…')).toBeNull())
  type('Message', 'Dear Ada')
  communications.accountsWithStatus.mockRejectedValue(new Error('fetch failed'))
  // Rereads the accounts while the form is open: the failure must show beside what was typed, not
  // replace it.
  await act(() => client.invalidateQueries())
  expect((await screen.findByRole('alert')).textContent).toBe('fetch failed')
  expect(screen.getByDisplayValue('Dear Ada')).toBeDefined()
  // The same PDF without its receipt: the panel must go, though a message was typed.
  rerender(email(snapshot({ receiptId: null })))
  expect(screen.queryByRole('region')).toBeNull()
})
