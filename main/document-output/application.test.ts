// The whole way: a page of the running application, signed in to the services of this machine.

import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { AppWindow } from '../../platform/index.ts'
import { createMemoryPlatform, type MemoryPlatform } from '../../platform/memory/index.ts'
import { type RequestKey, requestChannels } from '../../shared/channels.ts'
import type { DocumentPdfOptions, DocumentPdfSnapshot } from '../../shared/document-pdf.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import type { Asks, Gets } from '../../shared/messages.ts'
import { numberOf, type RecordPage, type RecordSummary } from '../../shared/records.ts'
import { runApplication } from '../start.ts'

/**
 * One set of services serves all tests of this file. Its day is fixed to the last day of the
 * period that `signIn` lists, so the result doesn't depend on when the tests run.
 */
const services = await startRoutedServices({ today: '2026-03-31' })
let folder: string
let platform: MemoryPlatform
let window: AppWindow

// Each test gets its own folder and platform, so no saved file or session carries over. The page
// opens some time after the start, and `waitFor` calls its function again for as long as it
// throws.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-output-test-'))
  platform = createMemoryPlatform({ facts: { userData: folder, temporary: folder } })
  await runApplication(platform, { log: () => {} })
  window = await vi.waitFor(() => {
    const [first] = platform.browser.opened
    if (!first?.url) throw new Error('There is no page yet')
    return first
  })
})
// The application must have ended before its folder goes, because its user data lies in there.
afterEach(async () => {
  platform.life.quit()
  await platform.ended
  await rm(folder, { recursive: true })
})

/**
 * Requests go through the page's shell and the real channel names, so the sender checks and the
 * wording of failures are part of what is tested.
 */
const ask = <K extends RequestKey>(key: K, ...input: Asks<K> extends void ? [] : [Asks<K>]) =>
  platform.browser.page(window).shell.request(requestChannels[key], ...(input as [unknown])) as Promise<Gets<K>>

/**
 * Signs in and picks an invoice from the sales list. The requests need its id, while the file name
 * is made from its number, so both are returned.
 */
const signIn = async (backend: 'vyn' | 'erpnext') => {
  const [siteUrl = ''] = services.workspaces
  const { password } = services
  const username = 'mara@acme.test'
  // Only the ERPNext sign-in names a site.
  const place = backend === 'vyn' ? {} : { siteUrl }
  expect(await ask('sessionLogin', { provider: backend, username, password, ...place })).toMatchObject({
    kind: 'authenticated',
  })
  const period = { from: '2026-01-01', to: '2026-03-31' }
  const page = (await ask('apiRequest', {
    method: 'GET',
    path: desktopApiPath('list_records'),
    params: { domain: 'sales', preset: 'custom', ...period, page: 1, page_size: 100 },
  })) as RecordPage<RecordSummary>
  // The search is the same for both backends, so a draft is passed over in either spelling.
  const invoice = page.records.find(one => one.status !== 'draft' && one.status !== 'Draft')
  if (!invoice) throw new Error('There is no invoice')
  return { invoice: { doctype: 'Sales Invoice', name: invoice.id } as const, number: numberOf(invoice) }
}

describe.each(['erpnext', 'vyn'] as const)('an invoice of %s', backend => {
  it('is previewed, saved and printed as the same PDF', async () => {
    const { invoice, number } = await signIn(backend)
    expect(number).toMatch(/^SINV-/)
    const options: DocumentPdfOptions = await ask('pdfOptions', invoice)
    expect(options).toMatchObject({ available: true, receiptsAvailable: backend === 'erpnext' })

    const shown: DocumentPdfSnapshot = await ask('previewPdf', invoice)
    expect(shown).toMatchObject({ filename: `${number}.pdf`, formatKey: options.defaultFormat })
    const [preview] = platform.browser.pdfs
    expect(preview?.title).toBe(shown.filename)
    // Latin-1 gives one character for each byte, so the first five bytes can be compared as text.
    const bytes = Buffer.from(preview?.bytes ?? [])
    expect(bytes.toString('latin1', 0, 5)).toBe('%PDF-')

    // Saving and printing name the preview they belong to, and both must yield the very bytes that
    // were shown.
    const { previewId } = shown
    // This path is what the save dialog answers, as if the user had chosen it.
    platform.script.saveFile = join(folder, 'saved.pdf')
    expect(await ask('savePdf', { ...invoice, previewId })).toBe(true)
    expect(bytes.equals(await readFile(join(folder, 'saved.pdf')))).toBe(true)
    // The mask drops the bits for the kind of file. What remains lets the owner read and write,
    // and nobody else do anything.
    expect((await stat(join(folder, 'saved.pdf'))).mode & 0o777).toBe(0o600)
    expect(await ask('printDocument', { ...invoice, previewId })).toBe(true)
    expect(bytes.equals(platform.calls.print[0]?.pdf ?? Buffer.of())).toBe(true)
    // The folder also serves as the temporary one, so a leftover working file with such a name
    // would show up beside the saved PDF.
    expect((await readdir(folder)).filter(name => /pdf|tmp/.test(name))).toEqual(['saved.pdf'])

    await ask('sessionLogout')
    // The preview may close a little after the sign-out has been answered, hence the wait.
    await vi.waitFor(() => expect(platform.browser.pdfs).toEqual([]))
    await expect(ask('pdfOptions', invoice)).rejects.toThrow('No authorized Orvanta workspace is available')
  })
})

it.each(['pdfOptions', 'previewPdf'] as const)('%s survives that the POS has just ended the token', async key => {
  const { invoice } = await signIn('vyn')
  // The application still holds the token that the service has just ended, so its next request has
  // to get past a refusal.
  services.switches.endTokens('mara', 'access')
  expect(await ask(key, invoice)).toBeTruthy()
})

it('saves exports for the signed-in user', async () => {
  await signIn('vyn')
  platform.script.saveFile = join(folder, 'products.csv')
  expect(await ask('saveFile', { filename: 'a b.csv', content: '\ufeffName\r\n' })).toBe(true)
  // Read as hex, the three bytes of the byte order mark stay visible: efbbbf comes first, then the
  // four letters and the line end 0d0a.
  expect(await readFile(join(folder, 'products.csv'), 'hex')).toBe('efbbbf4e616d650d0a')
  expect(await ask('selectProductMedia')).toBeNull()
})
