/*
 * Puts the sales invoices on one page: the totals, taken from the dashboard reading, and the list
 * with its button for a new invoice. Two tables map each label to a function that picks its
 * amount, and the back end of the session decides which table is used. The list takes the filters
 * as they stand in the store, while the totals are shown with the filters that their query really
 * uses.
 */
import { Plus } from 'lucide-react'
import type { DashboardSnapshot } from '../../shared/dashboard.ts'
import { Button, formatMoney, resolveCurrency, useReading } from '../kit/index.ts'
import {
  dashboardFiltersForBackend,
  dashboardNeedsCompany,
  navigate,
  releaseCapabilitiesForBackend,
  useAppStore,
} from '../shell/index.ts'
import styles from './invoice-list.module.css'
import { CHOOSE_A_BUSINESS, InvoiceList, InvoiceTotals } from './invoice-list.tsx'
import { useSalesSummary } from './sales-queries.ts'

type Invoices = DashboardSnapshot['invoices']

/**
 * Labels are the keys, and their order here is the order on the page, since Object.entries keeps
 * the order of insertion for such keys. With overdue 1 and dueToday 4, Due comes to 5; without
 * dueToday it is 1.
 */
const byDueDate = {
  'Payment received': (invoices: Invoices) => invoices.paid,
  'Not yet due': (invoices: Invoices) => invoices.notYetDue,
  // As the tab of that name. A server that tells apart what is due today leaves it out of what is overdue.
  Due: (invoices: Invoices) => invoices.overdue + (invoices.dueToday ?? 0),
  Total: (invoices: Invoices) => invoices.total.value,
}
/**
 * Takes two of its functions from the table above, so that a figure with the same label is
 * measured the same way for both kinds of back end.
 */
const byPayment = {
  'Payment received': byDueDate['Payment received'],
  Outstanding: (invoices: Invoices) => invoices.outstanding,
  Total: byDueDate.Total,
}

export const SalesInvoicesPage = () => {
  const filters = useAppStore(state => state.filters)
  const session = useAppStore(state => state.session)
  // Gets the filters of the store unchanged, because the query narrows them for the back end
  // itself. InvoiceTotals below needs them narrowed by hand, or it would name filters that the
  // figures ignore.
  const summary = useSalesSummary(filters)
  const { data } = summary
  const { error, problem } = useReading(summary)
  const { invoiceDueDateViews } = releaseCapabilitiesForBackend(session?.backend)
  const currency = resolveCurrency(data?.currency, session?.currency)
  // Before the answer comes, a figure has no value at all; the dash is kept for an answer that
  // says its invoices weren't measured. An answer without `availability` counts as measured.
  const figures = Object.entries(invoiceDueDateViews ? byDueDate : byPayment)
  // What could not be measured comes as 0.
  const isMeasured = (data?.availability?.invoices ?? 'measured') === 'measured'

  return (
    <section aria-label="Sales invoices" className={styles.page}>
      <InvoiceTotals
        filters={dashboardFiltersForBackend(filters, session?.backend)}
        ofSales
        problem={problem}
        failure={dashboardNeedsCompany(filters, session) ? CHOOSE_A_BUSINESS : error?.message}
        figures={figures.map(([label, of]) => ({
          label,
          value: data && (isMeasured ? formatMoney(of(data.invoices), currency) : '—'),
        }))}
      />
      <InvoiceList
        filters={filters}
        domain="sales"
        doctype="Sales Invoice"
        title="Sales invoices"
        partyTitle="Customer Information"
        viewsLabel="Invoice payment status"
        allowOutput
        currency={currency}
        action={
          <Button variant="primary" icon={Plus} onClick={() => navigate('/sales/new')}>
            Create Invoice
          </Button>
        }
        texts={{
          loading: 'Loading invoices from Orvanta…',
          loadingMore: 'Loading more sales invoices…',
          emptyText:
            'But excitement begins with your very first transaction. Visit our help center to learn more about creating transactions.',
        }}
      />
    </section>
  )
}
