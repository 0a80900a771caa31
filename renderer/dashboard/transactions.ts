/*
 * Turns a transaction's type and id into the route of its page, and its type into a readable name.
 */
import type { DashboardTransaction } from '../../shared/dashboard.ts'
import { pathSegment } from '../shell/index.ts'

const sections = { sale: 'sales', purchase: 'purchases', payment: 'wallet', expense: 'expenses' }

export const transactionRoute = ({ type, id }: Pick<DashboardTransaction, 'type' | 'id'>): string =>
  `/${sections[type]}/${pathSegment(id)}`

/**
 * Payments are left to the fallback below, as is an unknown type.
 */
const labels: Record<string, string> = { sale: 'Sales invoice', purchase: 'Purchase invoice', expense: 'Expense claim' }

export const transactionLabel = (type: string): string => labels[type] ?? 'Payment entry'
