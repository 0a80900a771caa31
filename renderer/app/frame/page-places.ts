// What the frame does differently from path to path.

import {
  isSalesReportRoute,
  isWithin,
  matchReleaseContactDetailRoute,
  matchReleaseDetailRoute,
  recordLists,
} from '../../shell/index.ts'

/** The path's first segment, or "/" for the dashboard. */
export const sectionOf = (path: string): string => `/${path.split('/')[1] ?? ''}`

export const isAssistantPath = (path: string): boolean => isWithin(path, '/vyn-ai')

/** Pages that no business, location or period narrows down. */
export const isScopeless = (path: string): boolean =>
  isAssistantPath(path) || ['/files', '/outbox', '/native-approvals'].includes(path)

const isEditor = (path: string, section: string, presetContact: string) =>
  path.endsWith('/edit') || path === `${section}/new` || path.startsWith(`${section}/new/${presetContact}/`)

const ownHeadings = [
  '/contacts/customers',
  '/contacts/suppliers',
  '/contacts/suppliers/archive',
  '/inventory/products',
  '/inventory/products/archive',
  '/native-approvals',
]

const hasOwnHeading = (path: string): boolean =>
  path === '/' ||
  ownHeadings.includes(path) ||
  isAssistantPath(path) ||
  isSalesReportRoute(path) ||
  (path.startsWith('/sales/') && !isEditor(path, '/sales', 'customer')) ||
  (path.startsWith('/purchases/') && !isEditor(path, '/purchases', 'supplier'))

const titles: Record<string, readonly [title: string, subtitle: string]> = {
  '/activity': ['Business Activity', 'Sales, purchases, payments and expenses in one live timeline.'],
  '/sales': ['Sales', 'Invoices, payments and customer revenue.'],
  '/purchases': ['Purchases', 'Supplier invoices, orders and payments.'],
  '/contacts': ['Contacts', 'Customers and suppliers in one place.'],
  '/inventory': ['Inventory', 'Products, stock levels and movement.'],
  '/expenses': ['Expenses', 'Track and understand every business expense.'],
  '/projects': ['Projects', 'Plan work and keep your team moving.'],
  '/wallet': ['Payment Entries', 'Review the payments your account can read.'],
  '/settings': ['Companies', 'Review the companies your account can read.'],
  '/files': ['Files', 'Documents and folders your workspace keeps for you and Vyn AI.'],
  '/outbox': ['Outbox', 'Review recorded messages, saved drafts and their attachments.'],
  '/settings/connections': ['Connections', 'Email accounts and other tools your Vyn AI can use on your behalf.'],
}
const titleOf = (path: string) => (Object.hasOwn(titles, path) ? titles[path] : undefined)

/** The frame's heading; null where the page brings its own. */
export const pageHeading = (path: string): readonly [title: string, subtitle: string] | null =>
  hasOwnHeading(path) ? null : (titleOf(path) ?? titleOf(sectionOf(path)) ?? ['Orvanta', 'Your business, live.'])

/** Their paths look like those of companies. */
const settingsPages = ['/settings/connections', '/settings/background-ai']

/** The list that a record's path belongs to. A full page takes its place; otherwise the record stands over it. */
export const listOfRecord = (path: string): { list: string; fullPage: boolean } | null => {
  if (settingsPages.includes(path)) return null
  const contact = matchReleaseContactDetailRoute(path)
  if (contact) return { list: `/contacts/${contact.kind}s`, fullPage: contact.fullPage === true }
  const record = matchReleaseDetailRoute(path)
  return record && { list: recordLists[record.domain], fullPage: record.fullPage }
}

/** What fills the page area: a record opens over its list, which stays as far scrolled as it was. */
export const pageBehind = (path: string): string => {
  const record = listOfRecord(path)
  return record && !record.fullPage ? record.list : path
}
