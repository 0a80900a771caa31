/*
 * Turns the inventory list's current request into one CSV file, or throws with a message for the
 * user. The reported total is checked first, then the pages are read through the same endpoint as
 * the list, then the archive state of the rows is compared, and only then is the file built. A
 * failure on the way therefore yields no partial file.
 */
import type { Asks } from '../../../shared/requests/index.ts'
import { createCsv } from '../../kit/index.ts'
import { type CsvFile, EXPORT_LIMIT, readAllPages } from '../../record-frame/index.ts'
import { readBusiness } from '../../shell/index.ts'
import { isArchived, skuOf } from './product-record.ts'

/**
 * Names the limit in words, so it has to change together with `EXPORT_LIMIT`.
 */
const INVENTORY_EXPORT_LIMIT_ERROR =
  'Inventory export is limited to 5,000 products. Narrow the company, warehouse, or search filters and try again.'
const INVENTORY_EXPORT_ERROR =
  'The inventory export was incomplete because its pages did not match the reported total. Refresh the list and try again.'

type ProductListParams = Extract<Asks<'list_records'>, { domain: 'inventory' }>

/** All products that the list's request selects, whatever page is on screen. `total` is what the list last counted. */
export const exportProducts = async (
  params: Omit<ProductListParams, 'page' | 'page_size'>,
  { archived, total }: { archived: boolean; total: number },
): Promise<CsvFile> => {
  // Stands before the first read, so a list that is too long costs no request.
  if (total > EXPORT_LIMIT) throw new Error(INVENTORY_EXPORT_LIMIT_ERROR)
  const { rows } = await readAllPages({
    read: (page, size) => readBusiness('list_records', { ...params, page, page_size: size }),
    rowsOf: ({ records }) => records,
    keyOf: ({ id }) => (typeof id === 'string' ? id : ''),
    incomplete: INVENTORY_EXPORT_ERROR,
    tooMany: INVENTORY_EXPORT_LIMIT_ERROR,
  })
  // A single product in the other archive state stops the whole export, since the filename
  // promises one view only.
  if (rows.some(product => isArchived(product) !== archived)) {
    throw new Error('The server returned products from a different archive view. Refresh before exporting.')
  }
  return {
    filename: archived ? 'orvanta-inventory-archive.csv' : 'orvanta-inventory.csv',
    content: createCsv(
      ['SKU', 'Product', 'Details', 'Status', 'Quantity'],
      rows.map(product => [
        skuOf(product) || product.id,
        product.title,
        product.subtitle,
        product.status,
        product.quantity,
      ]),
    ),
    holds: `${rows.length} products`,
  }
}
