import type { DashboardTransaction } from '../../shared/dashboard.ts'

/** One segment of a path. An id that breaks off within a character has none, and its row no page. */
export const segment = (id: string): string => {
  try {
    return encodeURIComponent(id)
  } catch {
    return ''
  }
}

const sections = { sale: 'sales', purchase: 'purchases', payment: 'wallet', expense: 'expenses' }

export const transactionRoute = ({ type, id }: Pick<DashboardTransaction, 'type' | 'id'>): string =>
  `/${sections[type]}/${segment(id)}`

export const transactionLabel = (type: string): string =>
  type === 'sale'
    ? 'Sales invoice'
    : type === 'purchase'
      ? 'Purchase invoice'
      : type === 'expense'
        ? 'Expense claim'
        : 'Payment entry'
