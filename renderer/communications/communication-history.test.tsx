/*
 * Drives the mail history through its rendered page, with a faked bridge on `window.orvanta`
 * answering in place of the main process. A test sets what `history` returns, mounts the component
 * with `open`, presses buttons by their accessible names and reads the list back with `subjects`.
 * The mocks are shared between tests, so they are reset and the page is unmounted after each one.
 * `open` makes a new query client unless it is handed one, which is how a test keeps the cache
 * from one visit to the next.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CommunicationHistoryQuery, CommunicationPage, CommunicationRecord } from '../../shared/communications.ts'
import { CommunicationHistory, type CommunicationHistoryProps } from './communication-history.tsx'

const person = (name: string) => ({ name, email: `${name.toLowerCase()}@north.test` })
/**
 * The id comes from `at` alone, so two calls with the same number make two versions of one
 * message. `more` is spread last and wins over the defaults.
 */
const record = (at: number, more: Partial<CommunicationRecord> = {}): CommunicationRecord => ({
  ...{ id: `${at}`, accountKey: 'own', subject: `Subject ${at}`, bodyText: '', status: 'received' },
  ...{ direction: 'incoming', assistantRole: 'sales', from: [person('Ada')], to: [person('Ben')], cc: [], bcc: [] },
  ...{ attachments: [], createdAt: null, sentAt: null, failedAt: null, cancelledAt: null, providerMessageId: null },
  ...{ messageIdHeader: null, sentCopyStatus: null, attemptCount: null, nativeReference: null, entityType: null },
  ...{ entityId: null, transactionType: null, isWhole: true, ...more },
})
const page = (records: CommunicationRecord[], nextCursor: string | null = null, leftOut = 0): CommunicationPage => ({
  records,
  leftOut,
  nextCursor,
})

const history = vi.fn<(query: CommunicationHistoryQuery) => Promise<CommunicationPage>>()
const downloadAttachment = vi.fn<(input: object) => Promise<boolean>>()
beforeEach(() => {
  const accounts = async () => [{ key: 'own', address: 'own@north.test' }]
  // `accounts` is a plain function, so the reset of the mocks doesn't touch it. `history` answers
  // undefined after a reset until the test gives it something to return.
  Object.assign(window, { orvanta: { communications: { history, accounts, downloadAttachment } } })
})
afterEach(() => {
  cleanup()
  vi.resetAllMocks()
})

/**
 * React Query would otherwise try a failed read again after a delay, and the error would reach the
 * page too late for the tests that wait for it.
 */
const newClient = () => new QueryClient({ defaultOptions: { queries: { retry: false } } })
const open = (props: CommunicationHistoryProps, client = newClient()) =>
  render(
    <QueryClientProvider client={client}>
      <CommunicationHistory {...props} />
    </QueryClientProvider>,
  )
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }))
/**
 * Sees only the messages that are closed: an open one has `aria-expanded` true and drops out.
 * Buttons without that attribute, such as "Refresh history", don't match either.
 */
const subjects = () =>
  screen.queryAllByRole('button', { expanded: false }).flatMap(one => one.querySelector('strong')?.textContent ?? [])

it('of a record reads nothing until it is asked to', async () => {
  history.mockResolvedValue(page([]))
  const target = { domain: 'sales' as const, name: 'A-1' }
  open({ target })
  expect(screen.queryByRole('button', { name: 'Refresh history' })).toBeNull()
  expect(history).not.toHaveBeenCalled()
  press('Load communication history')
  await screen.findByText('No communications have been recorded for this record.')
  expect(history).toHaveBeenCalledExactlyOnceWith({ kind: 'communications', target })
})

it('goes on page by page, with each message once, and starts anew for another kind or assistant', async () => {
  const [first, second, third] = [record(1), record(2), record(3)]
  // The second message comes again on the second page under another subject. It has to keep its
  // place in the list but show the version that was read last.
  history
    .mockResolvedValueOnce(page([first, second], 'next'))
    .mockResolvedValueOnce(page([{ ...second, subject: 'Latest' }, third]))
    .mockResolvedValue(page([]))
  open({})
  await waitFor(() => expect(subjects()).toEqual(['Subject 1', 'Subject 2']))
  press('Load more history')
  await waitFor(() => expect(subjects()).toEqual(['Subject 1', 'Latest', 'Subject 3']))
  expect(history).toHaveBeenLastCalledWith({ kind: 'communications', cursor: 'next' })
  expect(screen.queryByRole('button', { name: 'Load more history' })).toBeNull()

  // Leaves a message open before switching. Three closed rows after the way back prove that the
  // switch closed it, since `subjects` would miss an open one.
  press(/^Subject 1/)
  press('Outbox')
  await screen.findByText('No Outbox messages have been recorded.')
  press('Communications')
  // Doesn't wait, on purpose: the cached pages show at once, while the read behind them answers
  // with an empty page and would clear the list.
  expect(subjects()).toHaveLength(3)
})

it('reads only its first page anew for somebody who comes back, and all of them when asked to', async () => {
  let mail = Array.from({ length: 8 }, (_, at) => record(at))
  // The cursor is an offset into `mail`, two messages to a page. Eight messages make four pages,
  // with the cursors none, 2, 4 and 6; the last page has no next one.
  history.mockImplementation(async ({ cursor = '0' }) => {
    const end = Number(cursor) + 2
    return page(mail.slice(Number(cursor), end), end < mail.length ? `${end}` : null)
  })
  const client = newClient()
  // Mounts on the shared client, so what earlier visits read is still known. It waits until the
  // number of requests and the subjects both fit, and returns the function that unmounts the page.
  const visit = async (requests: number, shown: string[]) => {
    history.mockClear()
    const { unmount } = open({}, client)
    await waitFor(() => expect([history.mock.calls.length, subjects()]).toEqual([requests, shown]))
    return unmount
  }
  const all = () => mail.map(({ subject }) => subject)
  let leave = await visit(1, all().slice(0, 2))
  for (const count of [4, 6, 8]) {
    press('Load more history')
    await waitFor(() => expect(subjects()).toHaveLength(count))
  }
  leave()

  // The first page is now 10 and 0. Message 0 was already on the known first page, so 1 is carried
  // over behind it and the three later pages stay valid: one request shows nine messages.
  mail = [record(10), record(0, { subject: 'Changed' }), ...mail.slice(1)]
  leave = await visit(1, all())
  await waitFor(() => expect(client.isFetching()).toBe(0))
  // Second from the end is message 6, the eighth of nine. It sits on the fourth page, so its new
  // subject appears only if the refresh goes beyond the first page. Message 7 then falls outside
  // the four pages.
  mail = mail.with(-2, record(6, { subject: 'Changed too' }))
  press('Refresh history')
  await waitFor(() => expect(subjects()).toEqual(all().slice(0, 8)))
  leave()

  // The mail of a mailbox that was connected meanwhile stands between what is known.
  mail = mail.toSpliced(1, 0, record(20))
  // The first page now ends with 20, which the known one doesn't hold. Nothing can be joined to
  // it, so the four pages are read again.
  leave = await visit(4, all().slice(0, 8))
  leave()

  // What is gone leaves the list, though another message has moved up for it.
  mail = mail.toSpliced(1, 1)
  leave = await visit(4, all().slice(0, 8))
  leave()

  // So much that nothing of the first page is left there: the pages after it are others.
  mail = [record(11), record(12), record(13), ...mail]
  leave = await visit(4, all().slice(0, 8))
  leave()

  // One message is left and the first page has no next cursor, so the reading ends after one
  // request and the known later pages are dropped.
  mail = mail.slice(0, 1)
  leave = await visit(1, all())
  leave()
})

it('keeps what is listed when a later page can’t be read', async () => {
  // The failure has to reach the component as a problem of the next page. As `error` it would hide
  // the list.
  history.mockResolvedValueOnce(page([record(1)], 'next')).mockRejectedValue(new Error('Not now'))
  open({})
  await screen.findByText('Subject 1')
  press('Load more history')
  expect((await screen.findByRole('alert')).textContent).toContain('Not now')
  expect(subjects()).toEqual(['Subject 1'])
})

it('says what it can’t show', async () => {
  // The first page holds no message but leaves one out, which must not pass for an empty history.
  // The second leaves out two more, and the notice gives the sum, 1 + 2 = 3.
  history.mockResolvedValueOnce(page([], 'next', 1)).mockResolvedValue(page([record(1, { isWhole: false })], null, 2))
  open({})
  await screen.findByText('1 message can’t be read and isn’t listed here.')
  expect(screen.queryByText(/have been recorded/)).toBeNull()
  press('Load more history')
  await screen.findByText('3 messages can’t be read and aren’t listed here.')
  press(/^Subject 1/)
  expect(screen.getByText('This message is too long or unusual to be shown in full.')).toBeTruthy()
})

it('shows all that is known of a message, and nothing else', async () => {
  // No account has the key `gone`, so the address falls back to a text that says so.
  const sent = record(2, { direction: 'outgoing', accountKey: 'gone', sentCopyStatus: 'saved_to_sent' })
  history.mockResolvedValue(page([record(1), sent]))
  open({})
  const [incoming, outgoing] = await screen.findAllByRole('button', { name: /^Subject/ })
  expect(incoming?.textContent).toContain('Ada <ada@north.test>')
  expect(outgoing?.textContent).toContain('Ben <ben@north.test>')
  press(/^Subject 1/)
  // A function, because it is read again after the second message is opened. Only one set of terms
  // is found then, which shows that the first message closed.
  const labels = () => screen.getAllByRole('term').map(term => term.textContent)
  expect(labels()).toEqual(['From', 'To', 'Account', 'Assistant'])
  await screen.findByText('own@north.test')
  press(/^Subject 2/)
  expect(labels()).toEqual(['From', 'To', 'Account', 'Assistant', 'Sent copy'])
  for (const text of ['saved to sent', 'Account details unavailable', 'No plain text body was stored.'])
    expect(screen.getByText(text)).toBeTruthy()
})

it('saves the attachments of the Outbox alone, one at a time', async () => {
  const attachments = ['a', 'b'].map(id => ({
    id,
    name: `${id}.pdf`,
    mimeType: 'application/pdf',
    size: 1234,
    sha256: '',
  }))
  history.mockResolvedValue(page([record(1, { status: 'draft', subject: '', to: [], attachments })]))
  open({ initialKind: 'outbox' })
  const summary = await screen.findByRole('button', { name: /^\(No subject\)/ })
  expect(within(summary).getByText('No recipient')).toBeTruthy()
  fireEvent.click(summary)
  expect(screen.getByText('This draft has not been sent.')).toBeTruthy()
  expect(screen.getByText('No recipient recorded')).toBeTruthy()
  // Keeps the save pending until the test lets it fail, so the buttons can be looked at meanwhile.
  // The promise sets it as soon as it is made, before any click.
  let refuse: (why: Error) => void = () => undefined
  downloadAttachment.mockReturnValue(new Promise((_, reject) => (refuse = reject)))
  const buttons = screen.getAllByRole<HTMLButtonElement>('button', { name: 'Save attachment' })
  fireEvent.click(buttons[1] as HTMLButtonElement)
  expect(downloadAttachment).toHaveBeenCalledWith({ messageId: '1', attachmentId: 'b' })
  // Only the second button was pressed, but both are disabled, since one run is shared by the
  // whole list.
  expect(buttons.map(({ disabled }) => disabled)).toEqual([true, true])
  refuse(new Error('The attachment did not match the retained message.'))
  await screen.findByText('The attachment did not match the retained message.')

  press('Communications')
  fireEvent.click(await screen.findByRole('button', { name: /^\(No subject\)/ }))
  expect(screen.getByText('a.pdf')).toBeTruthy()
  expect(screen.queryByRole('button', { name: 'Save attachment' })).toBeNull()
})

it('draws a word without end in a look that doesn’t hold up the window', async () => {
  history.mockResolvedValue(page([record(1, { bodyText: 'A'.repeat(100_000) })]))
  open({})
  fireEvent.click(await screen.findByRole('button', { name: /Subject 1/ }))
  // The time that drawing takes isn't measured here. The test checks only that the style without
  // kerning is set on the body.
  expect(screen.getByText(/^A+$/).style.fontKerning).toBe('none')
})
