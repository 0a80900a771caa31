/*
 * Puts the purchase invoices on one page: a workspace switch, the totals and the list below them.
 * The filters from the app store are narrowed once, and that one result goes to the summary query,
 * the totals and the list, so that they speak of the same invoices. The back end of the session
 * decides which set of figures is shown. While a business must still be chosen the summary isn't
 * asked for, and the totals get that request as their failure text.
 */
import { Info } from 'lucide-react'
import type { PurchaseInvoiceSummary } from '../../shared/records.ts'
import { formatMoney, resolveCurrency, Tabs, useReading } from '../kit/index.ts'
import { dashboardNeedsCompany, releaseCapabilitiesForBackend, useAppStore } from '../shell/index.ts'
import styles from './invoice-list.module.css'
import { CHOOSE_A_BUSINESS, InvoiceList, InvoiceTotals } from './invoice-list.tsx'
import { purchaseFilters, usePurchaseSummary } from './sales-queries.ts'

/**
 * The middle entry is a key into the summary. Leaving out 'currency' makes sure that
 * `data[amount]` is something to format as money, and a mistyped key doesn't compile.
 */
type Metric = readonly [label: string, amount: Exclude<keyof PurchaseInvoiceSummary, 'currency'>, note: string]

const paid: Metric = ['Payment made', 'paid', 'Paid purchase invoice value']
const total: Metric = ['Total', 'total', 'Total purchase invoice value']
const byDueDate: readonly Metric[] = [
  paid,
  ['Not yet due', 'due', 'Outstanding before due date'],
  ['Overdue', 'overdue', 'Outstanding past due date'],
  total,
]
/**
 * For back ends without due-date views. It reads the field `due` as well, but under the label
 * Outstanding, and shows no `overdue`: a summary with paid 5, due 3.5 and total 9.5 gives AED 5,
 * AED 4 and AED 10.
 */
const byPayment: readonly Metric[] = [paid, ['Outstanding', 'due', 'Unpaid purchase invoice value'], total]

export const PurchaseInvoicesPage = ({ allowOutput }: { allowOutput: boolean }) => {
  const filters = purchaseFilters(useAppStore(state => state.filters))
  const session = useAppStore(state => state.session)
  const summary = usePurchaseSummary(filters)
  const { data } = summary
  // `error` supplies the message of a failed reading; the request to choose a business goes before
  // it.
  const { error, problem } = useReading(summary)
  const { invoiceDueDateViews } = releaseCapabilitiesForBackend(session?.backend)
  // Worked out once for both the totals and the list, with the currency of the summary offered
  // before that of the session.
  const currency = resolveCurrency(data?.currency, session?.currency)

  return (
    <section aria-label="Purchase invoices" className={styles.page}>
      <Tabs
        look="segments"
        label="Purchase invoice workspace"
        value="invoices"
        tabs={[
          { value: 'invoices', label: 'Purchase invoices' },
          {
            value: 'analytics',
            label: 'Analytics',
            disabled: true,
            title: 'Purchase analytics will be available in a future update',
          },
        ]}
        onChange={() => {}}
      />
      <InvoiceTotals
        filters={filters}
        problem={problem}
        failure={dashboardNeedsCompany(filters, session) ? CHOOSE_A_BUSINESS : error?.message}
        figures={(invoiceDueDateViews ? byDueDate : byPayment).map(([label, amount, note]) => ({
          label,
          value: data && formatMoney(data[amount], currency),
          note: (
            <>
              {note} <Info />
            </>
          ),
        }))}
      />
      <InvoiceList
        filters={filters}
        domain="purchases"
        doctype="Purchase Invoice"
        title="Purchase invoices"
        partyTitle="Supplier Information"
        viewsLabel="Purchase invoice payment status"
        allowOutput={allowOutput}
        currency={currency}
        texts={{
          loading: 'Loading purchase invoices…',
          loadingMore: 'Loading more purchase invoices…',
          emptyText: 'Your first supplier invoice will appear here when it is recorded in Orvanta.',
        }}
      />
    </section>
  )
}
