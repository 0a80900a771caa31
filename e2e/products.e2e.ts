// Products from first entry to archive, against the books of the services.

import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeEach, expect, it } from 'vitest'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, field, go, isAt, press, shows } from './page-steps.ts'

/**
 * Makes, changes, exports and archives products through the page, and compares the outcome with
 * the books of the services, in a workspace and at the POS. The services and the folder are shared
 * by the tests, while the switches are reset before each test and each launches an application of
 * its own. Products made by one test aren't removed, so names and SKUs differ from test to test.
 * The books change some time after a click, which is why a test waits for them before it goes on.
 */
const services = await serve()
const folder = await mkdtemp(join(tmpdir(), 'orvanta-products-'))
afterAll(() => rm(folder, { recursive: true }))
beforeEach(() => services.switches.reset())

/**
 * Signs in to the given workspace, or at the POS when there is none, and goes to the product list.
 */
const start = async (workspace?: string): Promise<Application> => {
  const application = await launchSignedIn(services, { workspace })
  await go(application.page, '/inventory/products')
  return application
}
/**
 * Gives undefined while the books hold no such product, so it can be waited on with until.
 */
const named = (name: string) => services.book.products.find(one => one.name === name)
const click = (page: Page, role: string, name: string) =>
  page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click()
/**
 * Number fields have the role spinbutton, so the textbox lookup of `field` doesn't find them.
 */
const figure = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"][role="spinbutton"])`)
/** How many the list counts; 0 until it has been read. */
const countProducts = (page: Page) =>
  page
    .locator('::-p-text(products in Orvanta)')
    .map(one => Number.parseInt(one.textContent ?? '', 10))
    .wait()
/** Finds a product by its name and opens what can be done with it. */
const openOptions = async (page: Page, name: string) => {
  await field(page, 'Search products').fill(name)
  await button(page, `Options for ${name}`).click()
}

it('makes a product with a picture and variants, and changes it', async () => {
  const { page, system } = await start('acme')
  await button(page, 'New product').click()
  await field(page, 'SKU *').fill('LAMP-7')
  await field(page, 'Product name *').fill('Harbour lamp')
  await button(page, 'Create brand').click()
  await field(page, 'New brand name').fill('Quiet Harbour')
  await page.keyboard.press('Enter')
  // The brand has to be in the books before the test goes on, as the product is to carry it.
  await until('the brand in the books', () => services.book.brands.includes('Quiet Harbour'))
  // With the answer its field goes, and what stands below moves up.
  await page.waitForSelector('[placeholder="Brand name"]', { hidden: true })
  await click(page, 'combobox', 'Product Type *')
  await click(page, 'option', 'Variable')

  await click(page, 'tab', 'Images')
  const picture = join(folder, 'lamp.png')
  // The size of 9 by 9 is the mark by which the picture is known again: naturalWidth stays 0 until
  // an image has loaded, and 9 tells that it is this one.
  await writeFile(picture, PNG.sync.write(new PNG({ width: 9, height: 9 })))
  system.script.openFiles = [picture]
  await button(page, 'Select Product Image').click()
  const width = () => page.$eval('img[alt="Product preview"]', one => (one as HTMLImageElement).naturalWidth)
  await page.locator('img[alt="Product preview"]').wait()
  await until('the picture', async () => (await width()) === 9)

  await click(page, 'tab', 'Variations')
  // Two colours in one size make 2 × 1 = 2 variants, Black / M and Red / M.
  for (const name of ['Use Colour variations', 'Colour Black', 'Colour Red', 'Use Size variations', 'Size M']) {
    await click(page, 'checkbox', name)
  }
  await shows(page, '2 variants')
  await button(page, 'Create product').click()
  // This is the object in the books themselves, not a copy, so later changes can be awaited on it
  // without looking it up again.
  const product = await until('the product in the books', () => named('Harbour lamp'))
  expect([product.brand, product.image?.name, product.variants.map(one => one.name)]).toEqual([
    'Quiet Harbour',
    'lamp.png',
    ['Black / M', 'Red / M'],
  ])
  await isAt(page, '/inventory/LAMP-7')
  await button(page, 'Edit product').click()
  await click(page, 'tab', 'Images')
  await button(page, 'Remove').click()
  await press(page, 'Control+s')
  await until('the product without its picture', () => product.image === null)
  // Saving without the picture must leave the variants as they were.
  expect(product.variants).toHaveLength(2)

  // Each variant is a product of its own, with its own price.
  await go(page, '/inventory/products')
  // In the list a variant goes by the product's name and its own, joined by a dot.
  await openOptions(page, 'Harbour lamp · Red / M')
  await button(page, 'Edit product').click()
  await click(page, 'tab', 'Product Prices')
  await figure(page, 'Selling price').fill('1,250')
  await button(page, 'Update product').click()
  // The books keep prices as whole ten-thousandths: 1,250 × 10,000 = 12,500,000. The comma typed
  // above only groups the digits.
  await until('the price of one variant', () => product.variants[1]?.price === 12_500_000)
  // The other variant still has no price of its own, so the change reached one of them only.
  expect(product.variants[0]?.price).toBeNull()
})

it('makes a product with opening stock, archives and restores it', async () => {
  const { page } = await start('acme')
  await go(page, '/inventory/new')
  // The slash is there on purpose: the address must carry it as %2F, or it would divide the path
  // into one more part.
  await field(page, 'SKU *').fill('JAR/9')
  await field(page, 'Product name *').fill('Harbour jar')
  await click(page, 'tab', 'Opening Stock')
  await figure(page, 'Deira Showroom opening quantity').fill('40')
  await figure(page, 'Deira Showroom unit cost').fill('7.25')
  await shows(page, 'Total opening value')
  await button(page, 'Create product').click()
  await shows(page, 'Create this product and submit opening stock for 1 business location?')
  // The button that confirms is found by its place, as the last one in the dialog.
  await page.locator('[role=alertdialog] button:last-child').click()
  const product = await until('the product in the books', () => named('Harbour jar'))
  expect(services.book.stockOf(product, [11])).toBe(40)
  await isAt(page, '/inventory/JAR%2F9')
  await button(page, 'Close details').click()

  await openOptions(page, 'Harbour jar')
  // The answer says that the product is not archived although archiving was asked for, so the page
  // must not report success. The fault serves one request; the second click gets the real answer.
  services.switches.fault({
    path: 'orvanta.desktop_api.set_product_archived',
    body: { message: { id: product.key, archived: false } },
  })
  await button(page, 'Archive product').click()
  await shows(page, 'The archive change could not be confirmed')
  await button(page, 'Archive product').click()
  // The search still holds the product's name, so an empty list means that the product has left
  // it.
  await shows(page, 'No products found')
  expect(product.archived).toBe(true)
  // Turns to the archived products, where the same search finds the jar again and its options
  // offer to restore it.
  await button(page, 'Archive').click()
  await openOptions(page, 'Harbour jar')
  await button(page, 'Restore product').click()
  await until('the restored product', () => !product.archived)
})

it('makes, exports and archives a product of the POS', async () => {
  const { page, system } = await start()
  // A count of 0 means that the list hasn't been read, and until goes on waiting at 0, so `before`
  // is a real count.
  const before = await until('the products', () => countProducts(page))
  await button(page, 'New product').click()
  await field(page, 'SKU *').fill('CUP-3')
  await field(page, 'Product name *').fill('=Harbour cup')
  await click(page, 'tab', 'Product Prices')
  await figure(page, 'Selling price').fill('12.5')
  await figure(page, 'Buying price').fill('8')
  await button(page, 'Create product').click()
  const product = await until('the product in the books', () => named('=Harbour cup'))
  // A product without variations still has one variant, which holds its price: 12.5 × 10,000 =
  // 125,000.
  expect([product.key, product.variants[0]?.price]).toEqual(['CUP-3', 125_000])
  // At the POS the address carries the product's id, where in a workspace it carries the SKU.
  await isAt(page, `/inventory/${product.id}`)
  await button(page, 'Close details').click()

  const counted = before + 1
  await until('the list with the new product', async () => (await countProducts(page)) === counted)
  const path = join(folder, 'products.csv')
  system.script.saveFile = path
  await button(page, 'Export').click()
  await shows(page, `${counted} products exported`)
  const lines = (await readFile(path, 'utf8')).split('\r\n')
  // One line more than there are products, for the head of the table: with 20 products, 21 lines.
  // A line break at the end of the file would add an empty one and fail here.
  expect(lines).toHaveLength(counted + 1)
  // A cell that begins with = would be taken for a formula by a spreadsheet; the apostrophe in
  // front keeps the name as text.
  expect(lines.find(line => line.startsWith(`"${product.key}"`))).toContain(`"'=Harbour cup"`)

  await openOptions(page, '=Harbour cup')
  // What may be done becomes known bit by bit.
  await expect
    .poll(() => page.$$eval('[role=dialog] button', all => all.map(one => one.textContent)))
    .toEqual(['', 'View product', 'Edit product', 'Archive product'])
  await button(page, 'Archive product').click()
  await until('the archived product', () => product.archived)
})
