// Which records an account may see, and what lists and details tell of them alike.

import { seesCompany, seesPlace } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { stockState } from '../../business/figures.ts'
import type { Contact, Expense, Payment, Product, Project, Purchase, Sale } from '../../business/records.ts'
import { type Account, may, siteNotFound } from '../../contract.ts'
import type { Call, Item } from './common.ts'

/** Each form of a product is an item of its own, listed after it. */
const itemsOf = ({ book, account }: Call): Item[] =>
  book.products
    .filter(one => seesCompany(account, one))
    .flatMap(product => [
      { product, variant: null },
      ...(product.type === 'variable' ? product.variants.map(variant => ({ product, variant })) : []),
    ])

export const visible = {
  sales: ({ book, account }: Call): Sale[] => book.sales.filter(one => seesPlace(account, one)),
  purchases: ({ book, account }: Call): Purchase[] => book.purchases.filter(one => seesPlace(account, one)),
  expenses: ({ book, account }: Call): Expense[] => book.expenses.filter(one => seesPlace(account, one)),
  wallet: ({ book, account }: Call): Payment[] => book.payments.filter(one => seesPlace(account, one)),
  projects: ({ book, account }: Call): Project[] => book.projects.filter(one => seesCompany(account, one)),
  inventory: itemsOf,
}

export const DOMAIN_PERMISSIONS = {
  sales: ['dashboard', 'sales'],
  purchases: ['dashboard', 'purchases'],
  expenses: ['dashboard', 'expenses'],
  inventory: ['inventory'],
  projects: ['projects'],
  wallet: ['wallet'],
  settings: ['companies'],
} as const

type Domain = keyof typeof DOMAIN_PERMISSIONS

export const isDomain = (name: string): name is Domain => Object.hasOwn(DOMAIN_PERMISSIONS, name)

export const byKey = <T extends { key: string }>(list: readonly T[], name: string, what: string): T => {
  const record = list.find(one => one.key === name)
  if (!record) throw siteNotFound(`${what} ${name} not found`)
  return record
}

export const saleNamed = (call: Call, name: string): Sale => byKey(visible.sales(call), name, 'Sales Invoice')
export const purchaseNamed = (call: Call, name: string): Purchase =>
  byKey(visible.purchases(call), name, 'Purchase Invoice')
export const expenseNamed = (call: Call, name: string): Expense => byKey(visible.expenses(call), name, 'Expense Claim')
export const projectNamed = (call: Call, name: string): Project => byKey(visible.projects(call), name, 'Project')

export const titled = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1)

export const imageOf = (product: Product): string | undefined =>
  product.image ? `data:${product.image.type};base64,${product.image.base64}` : undefined

export const itemKey = ({ product, variant }: Item): string => variant?.key ?? product.key

export const itemTitle = (book: Book, { product, variant }: Item): string =>
  variant ? book.itemName(variant.id) : product.name

export const isArchivedItem = ({ product, variant }: Item): boolean => product.archived || variant?.disabled === true

export const itemStatus = (book: Book, item: Item, locationIds: readonly number[]): string => {
  if (isArchivedItem(item)) return 'Inactive'
  const { product } = item
  const state = stockState(book, product.id, locationIds)
  return state === 'low' || state === 'out' ? 'Low stock' : 'Active'
}

export const archiveActions = (account: Account, archived: boolean) => ({
  canArchive: may(account, 'inventory') && !archived,
  canRestore: may(account, 'inventory') && archived,
})

export const progressOf = (book: Book, project: Project) => {
  const tasks = book.tasks.filter(task => task.projectId === project.id)
  const completed = tasks.filter(task => task.status === 'Completed').length
  const open = tasks.filter(task => task.status !== 'Completed')
  return {
    percentComplete: tasks.length === 0 ? 0 : Math.round((completed / tasks.length) * 100),
    taskCount: tasks.length,
    completedCount: completed,
    overdueCount: open.filter(task => task.end < book.today).length,
  }
}

export const balanceOf = (book: Book, contact: Contact): number => {
  const documents =
    contact.kind === 'customer'
      ? book.sales.filter(one => one.customerId === contact.id)
      : book.purchases.filter(one => one.supplierId === contact.id)
  return documents.reduce((sum, one) => (one.draft ? sum : sum + one.total - one.paid), contact.openingBalance)
}
