// An invoice's PDF as people choose, look at, save and print it.

import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { invoicePdf } from '../local-services/business/invoice-pdf.ts'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, go } from './page-steps.ts'

/**
 * Checks that the PDF a person previews is, byte for byte, the one that is then saved and printed,
 * and that a failed download is told of where it can be seen. Both tests sign in against the one
 * set of services started here, so what a test changes in the book has to be put back. The first
 * test renders the expected bytes from the book itself and only then alters the sale, so that a
 * later rendering would no longer match them.
 */
const services = await serve()

/** Where the bytes come from, in a workspace and at the POS. */
const renders = /\.render_document_pdf$|^\/mobile\/invoices\/\d+\/pdf$/

it.each([
  { name: 'a workspace', fullName: 'Ines Okafor', workspace: 'acme' },
  { name: 'the POS', fullName: 'Mara Lindqvist', workspace: undefined },
])('saves and prints the very PDF that was looked at, at $name', async ({ fullName, workspace }) => {
  const { book } = services
  const application = await launchSignedIn(services, { fullName, workspace })
  const { page, system } = application
  const sale = book.sales.find(one => one.companyId === book.companies[0]?.id && !one.draft)
  if (!sale) throw new Error('Nothing was sold')

  const folder = await mkdtemp(join(tmpdir(), 'orvanta-pdf-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const path = join(folder, 'invoice.pdf')
  system.script.saveFile = path
  // Counts the PDF requests in the services' log. The log is shared, so the count before the
  // preview is kept and taken off at the end.
  const rendered = () => services.switches.requests().filter(request => renders.test(request.path)).length
  const before = rendered()

  await go(page, `/sales/${workspace ? sale.key : sale.id}`)
  await button(page, 'Preview PDF').click()
  await page.locator('::-p-text(Preview, save, print and email drafts use this PDF snapshot.)').wait()
  // It has changed since: what was looked at has not.
  const seen = Buffer.from(invoicePdf(book, sale, workspace ? { statementAsOf: book.today } : {}))
  const { remarks } = sale
  sale.remarks = 'Changed'
  // Registered with the test, so that the shared sale gets its remarks back even when an
  // expectation below fails.
  onTestFinished(() => {
    sale.remarks = remarks
  })
  await button(page, 'Save PDF').click()
  const saved = await until('the file', () => readFile(path).catch(() => null))
  expect(saved.equals(seen)).toBe(true)
  await button(page, 'Print invoice').click()
  const printed = await until('the print', () => system.calls.print.at(-1))
  // Preview, save and print may cost one rendering together; a difference of 2 would mean that one
  // of them fetched the PDF anew.
  expect([Buffer.from(printed.pdf).equals(seen), rendered() - before]).toEqual([true, 1])
  // Only a workspace keeps what it rendered, so that an e-mail can take it along.
  expect((await page.$$('::-p-aria([name="Draft email"][role="button"])')).length).toBe(workspace ? 1 : 0)
})

it('tells of a failed download where its row is seen, far down a long list', async () => {
  const application = await launchSignedIn(services, { fullName: 'Mara Lindqvist' })
  const { page } = application
  await go(page, '/sales/invoices')
  const rows = () => page.$$('::-p-aria([role="button"]):is([aria-label^="Download "])')
  await until('a long list', async () => (await rows()).length > 15)
  services.switches.fault({ path: '/invoices/*/pdf', status: 503 })
  const last = (await rows()).at(-1)
  await last?.scrollIntoView()
  await last?.click()
  await page.locator('[role="alert"]').wait()
  const isSeen = () =>
    page.$eval('[role="alert"]', notice => {
      const { left, right, top, bottom } = notice.getBoundingClientRect()
      // Two points at half the width, 2 pixels inside the upper and the lower edge, must hit the
      // notice or something within it. Outside the viewport elementFromPoint gives null, and
      // contains(null) is false.
      return [top + 2, bottom - 2].every(y => notice.contains(document.elementFromPoint((left + right) / 2, y)))
    })
  await until('the notice in view', isSeen)
})
