/*
 * Checks the two steps of an invoice PDF download against a scripted service: asking for the
 * signed address, then fetching the file from it. The cases cover the request that goes out, the
 * addresses that are turned down and the answers that don't count as a PDF. The recorded requests
 * in `sent` show how far a download got.
 */
import { expect, it } from 'vitest'
import { NoAnswerError } from '../../core/index.ts'
import { type PosAnswer, scriptedPos } from './scripted-pos.ts'

const pdf = new TextEncoder().encode('%PDF-1.7')
const address = '/mobile/invoices/7/pdf?signature=a%2Bb&expires=1'
/**
 * The script answers the question for the address with `download_url` and any other request with
 * `file`, which is a good PDF unless a test gives another.
 */
const signed = (download_url: unknown, file: PosAnswer | Error = { body: pdf }) =>
  scriptedPos(({ path }) => (path === '/invoices/7/pdf' ? { data: { download_url } } : file))

it('an invoice’s PDF comes from its signed address without the credential', async () => {
  const { adapter, sent } = signed(address)
  expect(await adapter.downloadPdf('Sales Invoice', '7')).toEqual({ content: pdf })
  // The second request is the download. Its headers are compared as a whole, so an added
  // credential would fail the test; '%2B' in the address arrives as '+'.
  expect(sent[1]).toEqual({
    method: 'GET',
    path: '/mobile/invoices/7/pdf',
    query: { signature: 'a+b', expires: '1' },
    headers: { Accept: 'application/pdf' },
    body: undefined,
  })
})

// The path with '..' resolves to that of invoice 8, which shows that the address is compared after
// parsing and not as it was written.
it.each([
  ['https://evil.test/mobile/invoices/7/pdf', 'untrusted'],
  ['http://pos.test/mobile/invoices/7/pdf', 'untrusted'],
  ['/mobile/invoices/8/pdf', 'untrusted'],
  ['/mobile/invoices/7/pdf/../../8/pdf', 'untrusted'],
  ['', 'untrusted'],
  ['https://', 'invalid invoice download address'],
])('an invoice’s PDF isn’t fetched from %j', async (download_url, reason) => {
  const { adapter, sent } = signed(download_url)
  await expect(adapter.downloadPdf('Sales Invoice', '7')).rejects.toThrow(reason)
  // The one request is the question for the address, so nothing was fetched from it.
  expect(sent).toHaveLength(1)
})

// An answer that is too large reads as an invalid PDF, whereas a timeout reads as a failed
// download.
it.each<[PosAnswer | Error, string]>([
  [{ body: new TextEncoder().encode('<html') }, 'Vyn did not return a valid PDF.'],
  [{ body: new Uint8Array() }, 'Vyn did not return a valid PDF.'],
  [new NoAnswerError('too-large'), 'Vyn did not return a valid PDF.'],
  [new NoAnswerError('timeout'), 'Vyn could not download this PDF.'],
  [{ status: 410 }, 'Vyn could not download this PDF (returned 410).'],
  [{ status: 403 }, 'You do not have permission to print this document'],
])('an invoice’s PDF is refused when the answer is %j', async (file, message) => {
  await expect(signed(address, file).adapter.downloadPdf('Sales Invoice', '7')).rejects.toThrow(message)
})

it('an invoice’s PDF exists only for sales', async () => {
  const { adapter, sent } = signed(address)
  await expect(adapter.downloadPdf('Purchase Invoice', '7')).rejects.toThrow('Purchase Invoice PDF export')
  // The kind of document is checked before the service is asked at all.
  expect(sent).toEqual([])
})
