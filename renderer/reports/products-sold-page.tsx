/*
 * Shows which products were sold in the chosen scope, one page at a time with totals, and exports
 * the whole report as CSV. useReportScope supplies the params that the table and the export share;
 * without them no export starts. The table reads only the current page through useProductsSold,
 * whereas the export reads all pages itself through readAllPages. Rows are told apart by code,
 * name and unit in both.
 */
import { PackageSearch } from 'lucide-react'
import { createCsv, usePageNumber, useReading } from '../kit/index.ts'
import {
  type CsvFile,
  EXPORT_LIMIT,
  ExportButton,
  pageCount,
  readAllPages,
  useCsvExport,
} from '../record-frame/index.ts'
import { type ReportColumn, ReportFrame, reportMoney, reportQuantity } from './report-frame.tsx'
import { PAGE_SIZE, type ReportParams, readProductsSold, type SoldProduct, useProductsSold } from './report-queries.ts'
import { useReportScope } from './shift-window.tsx'

const INCOMPLETE =
  'The report export was incomplete because its pages did not match the reported total. Refresh the report and try again.'
/**
 * The number is only written out here; what is checked is EXPORT_LIMIT, so the two have to be
 * changed together.
 */
const TOO_MANY = 'Report export is limited to 5,000 rows. Narrow the window or business location and try again.'

/** One product may be sold by several units. No part of the key can pass for another. */
const keyOf = ({ itemCode, itemName, uom }: SoldProduct): string => JSON.stringify([itemCode, itemName, uom])

/** The whole report, whatever page is on screen. */
const wholeReport = async (params: ReportParams, slug: string): Promise<CsvFile> => {
  // Reads page after page and doesn't rely on what the table has loaded. The two messages are
  // passed in for the cases where the pages don't add up or are too many.
  const { first, rows } = await readAllPages({
    read: (page, size) => readProductsSold(params, page, size),
    rowsOf: answer => answer.rows,
    // A row without an item code gets an empty key, not one made up of its name and unit.
    keyOf: row => (row.itemCode === '' ? '' : keyOf(row)),
    incomplete: INCOMPLETE,
    tooMany: TOO_MANY,
  })
  // The TOTAL line takes the totals that came with the first page and doesn't add up the rows;
  // without totals it shows 0.
  const { totals, currency } = first
  return {
    filename: `orvanta-products-sold-${slug}.csv`,
    content: createCsv(
      ['Item code', 'Item', 'UOM', 'Qty sold', `Revenue (${currency})`],
      [
        ...rows.map(row => [row.itemCode, row.itemName, row.uom, row.qtySold, row.revenue]),
        ['TOTAL', '', '', totals?.qtySold ?? 0, totals?.revenue ?? 0],
      ],
    ),
    holds: `${rows.length} rows`,
  }
}

/** What was sold of each product, by quantity and revenue. */
export const ProductsSoldReportPage = () => {
  const { params, slug, controls } = useReportScope()
  // The params are turned into text, so equal values give an equal key even if the object is a new
  // one.
  const [current, turnTo] = usePageNumber(JSON.stringify(params))
  const query = useProductsSold(params, current)
  const reading = useReading(query)
  // A placeholder isn't the answer to the present question. It is left out here, so the rows and
  // totals of another page or scope never stand under the new one.
  const answer = query.isPlaceholderData ? undefined : query.data
  // Counts from the placeholder too, so the pager doesn't shrink while a page is loading. Turning
  // back waits for the real answer: on page 4 of a report that now has 3 pages it goes to page 3,
  // after which the condition no longer holds.
  const count = pageCount(query.data ?? { total: 0 }, { current, rows: query.data?.rows.length ?? 0, size: PAGE_SIZE })
  // The report has become shorter than the page that is shown.
  if (answer && current > count) turnTo(count)
  const exporting = useCsvExport(params)

  const currency = answer?.currency ?? ''
  // Taken from the totals, as the rows at hand are only one page of the report.
  const products = `${answer?.totals.distinctItems ?? 0} products`
  const columns: ReportColumn<SoldProduct>[] = [
    { title: 'Item code', width: 'minmax(140px, 1fr)', cell: row => row.itemCode, total: 'Total' },
    { title: 'Item', width: 'minmax(200px, 2fr)', cell: row => row.itemName, total: products },
    { title: 'UOM', width: 'minmax(80px, 0.6fr)', cell: row => row.uom },
    {
      title: 'Qty sold',
      width: 'minmax(100px, 0.8fr)',
      numeric: true,
      cell: row => reportQuantity(row.qtySold),
      total: reportQuantity(answer?.totals.qtySold),
    },
    {
      title: 'Revenue',
      width: 'minmax(130px, 1fr)',
      numeric: true,
      cell: row => reportMoney(row.revenue, currency),
      total: reportMoney(answer?.totals.revenue, currency),
    },
  ]
  // Does nothing without params. The known total is checked first, so a report over the limit is
  // refused before a single page is read for it; a total equal to the limit still passes.
  const start = () =>
    params &&
    exporting.start(() => {
      if ((answer?.total ?? 0) > EXPORT_LIMIT) throw new Error(TOO_MANY)
      return wholeReport(params, slug)
    })

  // Rows are empty and the export is disabled until a real answer is there. The reading is handed
  // on only when there are params to read by.
  return (
    <ReportFrame
      title="Products sold"
      description="Quantities and revenue for the selected window."
      covers={products}
      icon={PackageSearch}
      tools={
        <>
          {controls}
          <ExportButton state={exporting} disabled={!answer || answer.total === 0} onClick={start} />
        </>
      }
      columns={columns}
      rows={answer?.rows ?? []}
      keyOf={keyOf}
      answer={answer}
      reading={params && reading}
      pages={{ current, count, turnTo }}
    />
  )
}
