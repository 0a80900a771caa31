// An invoice's e-mail on its way into the Outbox.

import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { invoicePdf } from '../local-services/business/invoice-pdf.ts'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, field, go } from './page-steps.ts'

// Follows an invoice from its preview into a draft in the Outbox, and from there to a file on
// disk. The page is used until the draft is saved; then the draft is read through the
// application's own interface, and its ids lead to the attachment. At the end the file is compared
// with a PDF rendered directly from the same sale, so draft and download must both have kept the
// bytes as they were.
it('puts an e-mail with the previewed PDF into the Outbox, from where the PDF can be saved', async () => {
  const services = await serve()
  const application = await launchSignedIn(services, { workspace: 'acme' })
  const { page, system } = application
  const { book } = services
  const sale = book.sales.find(one => one.companyId === book.companies[0]?.id && !one.draft)
  if (!sale) throw new Error('Nothing was sold')

  await go(page, `/sales/${sale.key}`)
  await button(page, 'Preview PDF').click()
  await button(page, 'Draft email').click()
  await page.locator('::-p-aria([name="Email account"][role="combobox"])').click()
  await page.locator('::-p-aria([name="Sales · sales@acme.test"][role="option"])').click()
  // Typed with capitals but expected in small letters below, so the address is changed to lower
  // case on its way into the draft.
  await field(page, 'Recipient').fill('Ada@Example.test')
  await button(page, 'Save email draft').click()
  await page.locator('::-p-text(Draft saved in Outbox. It has not been sent.)').wait()

  const { records } = await application.onScreen(
    (orvanta, name) => orvanta.communications.history({ kind: 'outbox', target: { domain: 'sales', name } }),
    sale.key,
  )
  const [draft] = records
  expect(draft).toMatchObject({
    ...{ status: 'draft', to: [{ email: 'ada@example.test' }], subject: `Sales Invoice ${sale.key}` },
    attachments: [{ name: `${sale.key}.pdf` }],
  })

  const folder = await mkdtemp(join(tmpdir(), 'orvanta-outbox-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  // Has to be set before the download, which takes this path as the place to save to.
  system.script.saveFile = join(folder, 'invoice.pdf')
  const target = { messageId: draft?.id ?? '', attachmentId: draft?.attachments[0]?.id ?? '' }
  expect(await application.onScreen((orvanta, one) => orvanta.communications.downloadAttachment(one), target)).toBe(
    true,
  )
  // Until the file exists the read fails and counts as null, which makes until try again.
  const saved = await until('the file', () => readFile(join(folder, 'invoice.pdf')).catch(() => null))
  expect(saved.equals(Buffer.from(invoicePdf(book, sale, { statementAsOf: book.today })))).toBe(true)
})
