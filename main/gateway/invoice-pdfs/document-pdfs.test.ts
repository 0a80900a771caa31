/*
 * Tests document PDFs in three steps: the receipt that comes with a PDF, the request from the
 * screens, and the client that prepares and remembers previews. The receipt cases spread one
 * change over a valid answer, so each shows a single rule. The client cases run against a scripted
 * workspace from setUp, whose answers a test may swap and whose requests it can read back.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { type HttpRequest, systemClock } from '../../core/index.ts'
import { answerWith } from '../../core/scripted-http.ts'
import { siteSession } from '../../identity/scripted-sessions.ts'
import { ApiClient } from '../api-client.ts'
import { documentPdfInput } from './input.ts'
import { type ExpectedPdf, verifyDocumentPdf } from './receipt.ts'

/**
 * The same sentence also covers an empty format key, contradictory print options and a preview
 * used for another document.
 */
const INVALID = 'The server returned an invalid PDF receipt. Generate the PDF again.'

/**
 * The port lets the receipts name the site both with and without it.
 */
const session = { ...siteSession, siteUrl: 'https://acme.test:8443' }
const doctype = 'Sales Invoice'
const name = 'SI-1'

/**
 * Length, digest and Base64 come from the same bytes, so changed text still makes a consistent
 * file, and only the rule under test can refuse it.
 */
const file = (text: string) => {
  const content = Buffer.from(text)
  return {
    byte_length: content.length,
    sha256: createHash('sha256').update(content).digest('hex'),
    content_base64: content.toString('base64'),
  }
}
/**
 * Ten bytes long, hence the refusals below of a limit of 9 and a stated length of 11.
 */
const pdf = file('%PDF-1.7 x')
/**
 * Well formed as a digest, but not that of the PDF, so it also serves as the wrong one.
 */
const digest = 'a'.repeat(64)
const shared = { format_key: 'vyn_pdf', mime_type: 'application/pdf', filename: 'SI-1.PDF', ...pdf }
/**
 * A receipt kept by the server names its document, site and user, and nests the statement choices
 * in render_options.
 */
const retained = {
  ...shared,
  receipt_id: 'R1',
  document_type: doctype,
  document_name: name,
  document_version: '2026-03-01 10:00',
  render_options: { statement: false, as_of: null as string | null },
  site: 'acme.test:8443',
  actor: 'ada@acme.test',
  template_version: '1',
  template_digest: digest,
  document_digest: digest,
}
/**
 * Without a kept receipt the id is null, the choices lie flat and neither site nor user is named.
 */
const unretained = {
  ...shared,
  receipt_id: null,
  receipts_available: false,
  doctype,
  name,
  source_modified: 'v1',
  statement: false,
  as_of: null,
}
const { render_options: _, ...withoutChoices } = retained
/**
 * This format may leave out render_options; the same omission with 'vyn_pdf' is refused below.
 */
const texFormat = { ...withoutChoices, format_key: 'tex_formats:a' }
const withStatement = { render_options: { statement: true, as_of: '2026-02-28' } }

/**
 * Expects the format that the answer itself names, so the format agrees unless a case sets
 * another.
 */
const verify = (answer: object, expected: Partial<ExpectedPdf> = {}) =>
  verifyDocumentPdf(answer, {
    session,
    doctype,
    name,
    formatKey: (answer as typeof shared).format_key,
    maximumBytes: 100,
    ...expected,
  })

describe('a receipt', () => {
  it.each<[string, object, Partial<ExpectedPdf>?]>([
    ['kept by the server', retained],
    ['not kept', unretained],
    ['of a site in capitals, without its port', { ...retained, site: 'ACME.TEST' }],
    ['of a format without choices', texFormat],
    [
      'with the statement that was asked for',
      { ...retained, ...withStatement },
      { statement: true, asOf: '2026-02-28' },
    ],
    ['with a statement that the server added', { ...retained, ...withStatement }],
  ])('counts: %s', (_name, answer, expected) => {
    expect(Buffer.from(verify(answer, expected).content).toString()).toBe('%PDF-1.7 x')
  })

  // Node's Base64 decoder tolerates an extra '=', spare bits and the alphabet of addresses. Those
  // three cases therefore decode to the right bytes, with matching length and digest, and must be
  // refused for how they are written. 'A==' and 'B==', for example, end in the same byte.
  it.each<[string, object, Partial<ExpectedPdf>?]>([
    ['four bytes', { ...retained, ...file('%PDF') }],
    ['no PDF', { ...retained, ...file('%PDF 1.7 x') }],
    ['more than the limit', retained, { maximumBytes: 9 }],
    ['another length', { ...retained, byte_length: 11 }],
    ['one character too many', { ...retained, content_base64: `${pdf.content_base64}=` }],
    ['spare bits in the last character', { ...retained, content_base64: pdf.content_base64.replace('A==', 'B==') }],
    ['the alphabet of addresses', { ...retained, ...file('%PDF-\xff\xfe?>'), content_base64: 'JVBERi3Dv8O-Pz4=' }],
    ['another digest', { ...retained, sha256: digest }],
    ['a digest in capitals', { ...retained, sha256: pdf.sha256.toUpperCase() }],
    ['a name with a folder', { ...retained, filename: '../SI-1.pdf' }],
    ['a name of another type', { ...retained, filename: 'SI-1.exe' }],
    ['another document', { ...retained, document_name: 'SI-2' }],
    ['another format', retained, { formatKey: 'Compact' }],
    ['another site', { ...retained, site: 'other.test' }],
    ['another user', { ...retained, actor: 'bea@acme.test' }],
    ['no options', withoutChoices],
    ['a statement in a format that has none', { ...retained, format_key: 'Compact', ...withStatement }],
    ['no statement where one was asked for', retained, { statement: true }],
    ['another day', { ...retained, ...withStatement }, { asOf: '2026-02-27' }],
    ['a missing id', { ...unretained, receipt_id: undefined }],
    ['an unkept PDF of a server that keeps them', { ...unretained, receipts_available: true }],
  ])('is refused: %s', (_name, answer, expected) => {
    expect(() => verify(answer, expected)).toThrow(INVALID)
  })
})

// Each case is laid over a valid document. '2026-02-30' has the shape of a date but names no real
// day, and the space before 'SI-1' is not trimmed away.
it.each<[object, string]>([
  [{ extra: 1 }, 'This PDF request is not supported.'],
  [{ refresh: 'yes' }, 'This PDF request is not supported.'],
  [{ doctype: 'Quotation' }, 'This document cannot be printed or exported.'],
  [{ name: ' SI-1' }, 'This document cannot be printed or exported.'],
  [{ formatKey: '' }, INVALID],
  [{ statement: 1 }, 'Choose whether to include a statement.'],
  [{ asOf: '2026-02-30' }, 'Choose a valid statement date.'],
  [{ previewId: 'x' }, 'Use the selected preview or generate a new PDF.'],
  [{ previewId: 'a'.repeat(36), refresh: false }, 'Use the selected preview or generate a new PDF.'],
])('a request with %j is refused', (more, sentence) => {
  expect(() => documentPdfInput({ doctype, name, ...more })).toThrow(sentence)
})

/**
 * Only 'vyn_pdf' offers a statement, so 'Compact' serves for the refusal of statement options.
 */
const options = {
  doctype,
  name,
  available: true,
  default_format: 'vyn_pdf',
  receipts_available: true,
  max_pdf_bytes: 1000,
  formats: [
    { key: 'vyn_pdf', label: 'Invoice', renderer: 'vyn_tex', statement_available: true },
    { key: 'Compact', label: 'Compact', renderer: 'native', statement_available: false },
  ],
}

/** A client of a workspace that answers by the method's name. */
const setUp = () => {
  const sent: HttpRequest[] = []
  let receipts = 0
  // Looked up at each request, so a test can replace an answer after the client is made.
  const answers: Record<string, (request: HttpRequest) => unknown> = {
    document_pdf_options: () => options,
    // Each rendering gets the next number, so 'R2' proves that a second PDF was made, while the
    // resolve method below echoes the id it was asked for.
    render_document_pdf: () => ({ ...retained, receipt_id: `R${++receipts}` }),
    resolve_document_pdf: ({ url }) => ({ ...retained, receipt_id: new URL(url).searchParams.get('receipt_id') }),
  }
  const api = new ApiClient({
    http: async request => {
      sent.push(request)
      // The last part of the path after a dot is the method's name. A number as the answer becomes
      // a failure with that status; anything else is wrapped as a message.
      const message = answers[new URL(request.url).pathname.split('.').at(-1) ?? '']?.(request)
      return answerWith(
        typeof message === 'number' ? { status: message, body: { exc_type: 'Refused' } } : { body: { message } },
      )
    },
    clock: systemClock,
    log: () => {},
    vynApiUrl: () => 'https://pos.test',
  })
  api.configure(session)
  // Empties the list as it reads it, so each call reports only the requests since the one before.
  const asked = () => sent.splice(0).map(({ url }) => new URL(url).pathname.split('.').at(-1))
  return { api, answers, asked, sent }
}
const expired = 'This PDF preview expired. Generate a new preview before continuing.'

describe('preparing a PDF', () => {
  it('gives the previewed one again until a new one is asked for', async () => {
    const { api, asked, sent } = setUp()
    const first = await api.downloadPdf(doctype, name, { statement: false })
    // Must come before asked(), which clears the list. Entry 0 is the request for the options,
    // entry 1 the rendering.
    expect(sent[1]).toMatchObject({
      method: 'POST',
      body: { doctype, name, format_key: 'vyn_pdf', statement: false },
      timeout: 180_000,
    })
    expect(asked()).toEqual(['document_pdf_options', 'render_document_pdf'])
    const { previewId } = first.pdf
    // Repeating the selection and naming the preview lead to the same PDF: the server is asked to
    // resolve the receipt, not to render again.
    for (const selection of [{ statement: false }, { previewId }]) {
      expect(await api.downloadPdf(doctype, name, selection)).toEqual(first)
      expect(asked()).toEqual(['document_pdf_options', 'resolve_document_pdf'])
    }
    const fresh = await api.downloadPdf(doctype, name, { statement: false, refresh: true })
    expect(fresh.pdf).toMatchObject({ receiptId: 'R2' })
    // A refresh replaces what the selection gives but leaves the older preview reachable by its
    // id. The id holds for its own document only.
    expect((await api.downloadPdf(doctype, name, { previewId })).pdf.receiptId).toBe('R1')
    await expect(api.downloadPdf(doctype, 'SI-2', { previewId })).rejects.toThrow(INVALID)
  })

  it('makes a new one once the document was opened anew, and still knows the previewed one', async () => {
    const { api } = setUp()
    const first = await api.downloadPdf(doctype, name)
    // Asking for another document does not disturb the preview of SI-1, whether or not that
    // request succeeds.
    await api.documentPdfOptions(doctype, 'SI-2').catch(() => undefined)
    expect((await api.downloadPdf(doctype, name)).pdf.receiptId).toBe('R1')
    // Opening the same document again ends the reuse by selection, so the next PDF is 'R2', while
    // the id still leads to 'R1'.
    await api.documentPdfOptions(doctype, name)
    expect((await api.downloadPdf(doctype, name)).pdf.receiptId).toBe('R2')
    const { previewId } = first.pdf
    expect((await api.downloadPdf(doctype, name, { previewId })).pdf.receiptId).toBe('R1')
  })

  it('refuses a kept PDF that has changed', async () => {
    const { api, answers } = setUp()
    const { pdf } = await api.downloadPdf(doctype, name)
    // The changed PDF carries the same receipt id and its own correct digest, so it is valid by
    // itself. Only comparison with the previewed one reveals the change.
    answers.resolve_document_pdf = () => ({ ...retained, ...file('%PDF-1.7 y') })
    await expect(api.downloadPdf(doctype, name, { previewId: pdf.previewId })).rejects.toThrow('retained PDF changed')
  })

  it('forgets the oldest of many, and all when the user changes, but not on a renewal', async () => {
    const { api } = setUp()
    const ids: string[] = []
    // The 33rd preview pushes out the first while the second stays, so there is room for 32.
    for (let count = 0; count < 33; count++)
      ids.push((await api.downloadPdf(doctype, name, { refresh: true })).pdf.previewId)
    const again = (previewId?: string) => api.downloadPdf(doctype, name, { previewId })
    await expect(again(ids[0])).rejects.toThrow(expired)
    // A new token for the same user keeps the previews. Signing out clears them, even if the same
    // session follows.
    api.configure({ ...session, token: 'second' })
    expect((await again(ids[1])).pdf.previewId).toBe(ids[1])
    api.configure(null)
    api.configure(session)
    await expect(again(ids[1])).rejects.toThrow(expired)
  })

  it('keeps the bytes that the server does not keep, up to a limit', async () => {
    const { api, answers, asked } = setUp()
    // Just over 25 MiB each, so that a few of them reach the limit on kept bytes long before the
    // limit on their number.
    const large = { ...unretained, ...file(`%PDF-${'x'.repeat(25 * 1024 * 1024)}`) }
    answers.document_pdf_options = () => ({ ...options, receipts_available: false, max_pdf_bytes: 50 * 1024 * 1024 })
    answers.render_document_pdf = () => large
    const first = await api.downloadPdf(doctype, name)
    asked()
    // toBe asks for the very same object: the bytes come from memory, and only the options are
    // requested again.
    expect((await api.downloadPdf(doctype, name)).content).toBe(first.content)
    expect(asked()).toEqual(['document_pdf_options'])
    // Two more make about 75 MiB in all, which pushes out the first.
    for (const _ of [2, 3]) await api.downloadPdf(doctype, name, { refresh: true })
    await expect(api.downloadPdf(doctype, name, { previewId: first.pdf.previewId })).rejects.toThrow(expired)
  }, 120_000)

  // The unkept PDF fails because the options promise receipts and the rendering then brings none.
  // A default that is not in the list and a key used twice make the options themselves invalid.
  it.each<[string, object, string, unknown, string]>([
    ['an unknown format', { formatKey: 'X' }, '', 0, 'The configured print format is unavailable.'],
    ['a document that has none', {}, 'document_pdf_options', { ...options, available: false }, 'is unavailable.'],
    [
      'a statement without one',
      { formatKey: 'Compact', asOf: '2026-01-01' },
      '',
      0,
      'Statement options are unavailable',
    ],
    ['an unkept PDF', {}, 'render_document_pdf', unretained, 'The server did not retain the PDF receipt.'],
    ['a refusal', {}, 'render_document_pdf', 403, 'You do not have permission to print this document'],
    ['an ended session', {}, 'document_pdf_options', 401, 'Your Orvanta session has expired.'],
    ['a default of no format', {}, 'document_pdf_options', { ...options, default_format: 'X' }, INVALID],
    [
      'two formats of one key',
      {},
      'document_pdf_options',
      { ...options, formats: [...options.formats, ...options.formats] },
      INVALID,
    ],
  ])('fails for %s', async (_name, selection, method, answer, sentence) => {
    const { api, answers } = setUp()
    if (method) answers[method] = () => answer
    await expect(api.downloadPdf(doctype, name, selection)).rejects.toThrow(sentence)
  })

  // The scripted failures carry an exc_type and so count as the site's own, which is why 404 gives
  // 'gone' and 417 'declined'. The last case is a successful answer with malformed formats.
  it.each([
    [404, 'gone'],
    [417, 'declined'],
    [503, 'unavailable'],
    [{ ...options, formats: 7 }, 'declined'],
  ])('gives the screens the kind of a failure: %j', async (answer, kind) => {
    const { api, answers } = setUp()
    answers.document_pdf_options = () => answer
    await expect(api.documentPdfOptions(doctype, name)).rejects.toMatchObject({ kind })
  })

  it('ends when the user signs out and in again meanwhile', async () => {
    const { api, answers } = setUp()
    // Signs out and in while the rendering is under way. The session that follows is the same
    // object, so the client must notice the change itself and not merely compare sessions.
    answers.render_document_pdf = () => {
      api.configure(null)
      api.configure(session)
      return retained
    }
    await expect(api.downloadPdf(doctype, name)).rejects.toThrow('Your session changed while preparing this PDF.')
  })
})
