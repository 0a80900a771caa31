// The sales reports against the books of the workspace.

import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, go } from './page-steps.ts'

const today = new Date().toLocaleDateString('sv')
const money = (minor: number) => `AED ${Math.round(minor / 100).toLocaleString('en-US')}`
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

it('shows the sums of the books, and exports all of them', async () => {
  const services = await serve({ today })
  const application = await launchSignedIn(services, { fullName: 'Ines Okafor', workspace: 'acme' })
  const { page } = application
  await button(page, 'Filters').click()
  await button(page, 'This Year').click()
  await page.keyboard.press('Escape')

  const book = services.book
  const sales = book.sales.filter(
    one => one.companyId === book.companies[0]?.id && !one.draft && one.date >= `${today.slice(0, 4)}-01-01`,
  )
  if (!sales?.length) throw new Error('Nothing was sold')
  const lines = sales.flatMap(sale => sale.lines)
  const revenue = sum(lines.map(line => line.total))
  // Adding fractions leaves a residue, as 0.1 + 0.2 gives 0.30000000000000004; rounding to three
  // decimals removes it.
  const quantity = Math.round(sum(lines.map(line => line.quantity)) * 1e3) / 1e3
  const products = new Set(lines.map(line => line.variantId)).size
  // A variant sold in two units is one product but two rows, so this can exceed `products`.
  const rows = new Set(lines.map(line => `${line.variantId} ${line.uom}`)).size
  const totals = () => page.$$eval('[role=row]:last-child [role=cell]', all => all.map(cell => cell.textContent))

  await go(page, '/sales/reports/products')
  const wanted = ['Total', `${products} products`, '', quantity.toLocaleString('en-US'), money(revenue)]
  await expect.poll(totals, { timeout: 15_000 }).toEqual(wanted)

  const folder = await mkdtemp(join(tmpdir(), 'orvanta-report-'))
  // Removes the folder even when an expectation below fails.
  onTestFinished(() => rm(folder, { recursive: true }))
  const path = join(folder, 'report.csv')
  // The answer to the save dialog has to be in place before the click that opens it.
  application.system.script.saveFile = path
  await button(page, 'Export').click()
  await until('the export', () => page.$(`::-p-text(${rows} rows exported)`))
  // Drops the header and the empty piece after the final line break: a header and two records
  // split into four pieces, of which two stay.
  const records = (await readFile(path, 'utf8')).split('\r\n').slice(1, -1)
  expect(records).toHaveLength(rows)
  // Only the last column is read, so commas in earlier ones do no harm. Rounding is needed because
  // 19.99 * 100 gives 1998.9999999999998.
  expect(sum(records.map(record => Math.round(Number(record.split(',').at(-1)) * 100)))).toBe(revenue)

  await page.locator('::-p-aria([name="Salesperson performance"][role="link"])').click()
  // Sales without a salesperson are grouped by who created them. The prefix keeps such a group
  // apart from a salesperson whose id reads the same.
  const people = new Set(sales.map(one => `${one.salesPersonId ?? `by ${one.createdBy}`}`)).size
  const all = ['Total', `${people} salespeople`, sales.length.toLocaleString('en-US'), money(revenue), '', '']
  await expect.poll(totals, { timeout: 15_000 }).toEqual(all)
})
