import type { Book } from '../business/book.ts'
import type { Scope } from '../business/figures.ts'
import type { Sale } from '../business/records.ts'

interface Debtor {
  id: number
  name: string
  amount: number
  invoices: number
  /** The earliest day on which something should have been paid. */
  since: string
}

/** Final invoices that are not fully paid, whatever their date. */
export const openSales = (book: Book, scope: Pick<Scope, 'companyIds' | 'locationIds'>): Sale[] =>
  book.sales.filter(
    one =>
      !one.draft &&
      one.paid < one.total &&
      scope.companyIds.includes(one.companyId) &&
      scope.locationIds.includes(one.locationId),
  )

/** Who is late, the largest amount first, and all that is open. */
export const overdueOf = (book: Book, scope: Pick<Scope, 'companyIds' | 'locationIds'>) => {
  const open = openSales(book, scope)
  const debtors = new Map<number, Debtor>()
  for (const sale of open) {
    if (sale.dueDate >= book.today) continue
    const name = book.contactName(sale.customerId)
    const debtor = debtors.get(sale.customerId) ?? {
      id: sale.customerId,
      name,
      amount: 0,
      invoices: 0,
      since: sale.dueDate,
    }
    debtor.amount += sale.total - sale.paid
    debtor.invoices++
    if (sale.dueDate < debtor.since) debtor.since = sale.dueDate
    debtors.set(debtor.id, debtor)
  }
  return {
    invoices: open.length,
    total: open.reduce((sum, one) => sum + one.total - one.paid, 0),
    late: [...debtors.values()].sort((left, right) => right.amount - left.amount),
  }
}
