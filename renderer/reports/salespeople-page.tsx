/*
 * Shows the ranking of salespeople for the chosen scope and exports it as a CSV file. The scope
 * gives the parameters of the query, the words for the file name and the controls. The one answer
 * then feeds the columns, the totals and the export, so the file holds the rows on screen without
 * another read. While the scope has no parameters, nothing is read and the frame asks for a
 * business.
 */
import { Users } from 'lucide-react'
import { Badge, createCsv, useReading } from '../kit/index.ts'
import { type CsvFile, ExportButton, useCsvExport } from '../record-frame/index.ts'
import { type ReportColumn, ReportFrame, reportMoney, reportQuantity } from './report-frame.tsx'
import { type SalesPerson, type SalesPersonReport, useSalesPeople } from './report-queries.ts'
import styles from './reports.module.css'
import { useReportScope } from './shift-window.tsx'

/**
 * Decides the badge on screen and the Source column of the file alike. Any source but "owner" is
 * exported as "sales team".
 */
const isRecordedBy = ({ source }: SalesPerson) => source === 'owner'

/**
 * Figures go in as plain numbers, and the currency stands in the headings instead. The total row
 * needs all seven cells to stay aligned; its average and share are empty. Two people give four
 * lines.
 */
const fileOf = ({ rows, totals, currency }: SalesPersonReport, slug: string): CsvFile => ({
  filename: `orvanta-salesperson-performance-${slug}.csv`,
  content: createCsv(
    ['Rank', 'Salesperson', 'Source', 'Sales', `Total sold (${currency})`, `Avg sale (${currency})`, 'Share %'],
    [
      ...rows.map(row => [
        row.rank,
        row.personName,
        isRecordedBy(row) ? 'recorded by' : 'sales team',
        row.totalSales,
        row.totalAmount,
        row.avgSale,
        row.sharePercent,
      ]),
      ['TOTAL', `${totals.people} salespeople`, '', totals.totalSales, totals.totalAmount, '', ''],
    ],
  ),
  holds: `${rows.length} rows`,
})

/** Who sold how much. */
export const SalesPersonPerformancePage = () => {
  // `params` is undefined while a business has to be chosen. That skips the query, and below it
  // also withholds the reading, which is how the frame knows what to say.
  const { params, slug, controls } = useReportScope()
  const query = useSalesPeople(params)
  const { data: answer } = query
  const reading = useReading(query)
  const exporting = useCsvExport(params)

  // Stands in until the first answer, when the cells for the totals are already being built.
  const currency = answer?.currency ?? ''
  const people = `${answer?.totals.people ?? 0} salespeople`
  const columns: ReportColumn<SalesPerson>[] = [
    { title: 'Rank', width: '64px', cell: row => row.rank, total: 'Total' },
    {
      title: 'Salesperson',
      width: 'minmax(220px, 2fr)',
      cell: row => (
        <span className={styles.person}>
          {row.personName}
          {isRecordedBy(row) && (
            <span title="No Sales Team rows on these invoices; attributed to the recording account.">
              <Badge tone="neutral">recorded by</Badge>
            </span>
          )}
        </span>
      ),
      total: people,
    },
    {
      title: 'Sales',
      width: 'minmax(80px, 0.7fr)',
      numeric: true,
      cell: row => reportQuantity(row.totalSales),
      total: reportQuantity(answer?.totals.totalSales),
    },
    {
      title: 'Total sold',
      width: 'minmax(130px, 1fr)',
      numeric: true,
      cell: row => reportMoney(row.totalAmount, currency),
      total: reportMoney(answer?.totals.totalAmount, currency),
    },
    {
      title: 'Avg sale',
      width: 'minmax(110px, 1fr)',
      numeric: true,
      // Has no total, as averages of different people don't add up; the cell in the totals row
      // stays empty.
      cell: row => reportMoney(row.avgSale, currency),
    },
    {
      title: 'Share %',
      width: 'minmax(80px, 0.6fr)',
      numeric: true,
      // The share arrives as a percentage, not as a fraction: 66.66 becomes "66.7%". A missing one
      // shows as "0.0%".
      cell: row => `${(row.sharePercent ?? 0).toFixed(1)}%`,
    },
  ]

  return (
    <ReportFrame
      title="Salesperson performance"
      description="Ranked sales attribution for the selected window."
      covers={people}
      icon={Users}
      tools={
        <>
          {controls}
          <ExportButton
            // The rows are at hand: there is nothing to wait for but the user.
            state={{ ...exporting, running: false }}
            disabled={!answer?.rows.length}
            onClick={() => answer && exporting.start(() => fileOf(answer, slug))}
          />
        </>
      }
      columns={columns}
      rows={answer?.rows ?? []}
      keyOf={row => JSON.stringify([row.source, row.personId, row.rank])}
      answer={answer}
      reading={params && reading}
    />
  )
}
