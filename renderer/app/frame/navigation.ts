// What the frame offers an account: the entries of the sidebar and what can be created from the palette.

import {
  Boxes,
  ChartColumn,
  Contact,
  Folder,
  FolderKanban,
  LayoutGrid,
  type LucideIcon,
  Mail,
  Receipt,
  ReceiptText,
  ShoppingBag,
  ShoppingCart,
  SlidersHorizontal,
  Sparkles,
  Wallet,
  Zap,
} from 'lucide-react'
import { mayWriteContacts } from '../../../shared/contact-access.ts'
import type { RendererSession } from '../../../shared/session.ts'
import {
  navigate,
  releaseCapabilitiesForBackend,
  releaseContactAccess,
  releaseDashboardAccess,
  releaseExpenseAccess,
  releaseInventoryAccess,
  releaseProjectAccess,
  releasePurchaseAccess,
  releaseSalesAccess,
  releaseSettingsAccess,
  releaseWalletAccess,
  sessionHintsVynAi,
} from '../../shell/index.ts'
import type { PaletteAction } from '../command-palette.tsx'
import type { PathScope } from './nav-link.tsx'

/**
 * The path fields (to, and where needed end, match and exclude) come from PathScope. This adds
 * what the sidebar draws beside them.
 */
export interface NavigationEntry extends PathScope {
  label: string
  icon: LucideIcon
}

/**
 * Keeps the entries whose flag is true, in the order they were written. The entries themselves are
 * built before the filter looks at them, so building one must have no effect of its own.
 */
const shown = <T>(entries: readonly [offered: boolean, entry: T][]): T[] =>
  entries.filter(([offered]) => offered).map(([, entry]) => entry)

/**
 * Pairs an entry with the right it needs and lets shown drop the refused ones, so the order
 * written here is the sidebar's order. Whether there are files is decided by the caller, since the
 * session alone doesn't answer it here.
 */
export const navigationEntries = (session: RendererSession, files: boolean): NavigationEntry[] => {
  const { backend } = session
  const can = releaseCapabilitiesForBackend(backend)
  const dashboard = releaseDashboardAccess(session)
  const sales = releaseSalesAccess(session)
  const contacts = releaseContactAccess(session)
  // One Contacts entry serves both directories. An account without customers is led to the
  // suppliers, as the customers' list isn't open to it.
  const contactList = contacts.customers ? '/contacts/customers' : '/contacts/suppliers'

  // Reports lies under the path that Sales matches, so Sales excludes "/sales/reports". At
  // "/sales/reports/products" the two would otherwise both claim the page.
  return shown<NavigationEntry>([
    [dashboard, { label: 'Dashboard', to: '/', end: true, icon: LayoutGrid }],
    [dashboard && can.activity, { label: 'Activity', to: '/activity', icon: Zap }],
    [sales, { label: 'Sales', to: '/sales/invoices', match: '/sales', exclude: '/sales/reports', icon: ShoppingBag }],
    [
      sales && can.salesReports,
      { label: 'Reports', to: '/sales/reports/products', match: '/sales/reports', icon: ChartColumn },
    ],
    [
      releasePurchaseAccess(session),
      { label: 'Purchases', to: '/purchases/invoices', match: '/purchases', icon: ShoppingCart },
    ],
    [releaseExpenseAccess(session), { label: 'Expenses', to: '/expenses', icon: Receipt }],
    [releaseProjectAccess(session), { label: 'Projects', to: '/projects', icon: FolderKanban }],
    [releaseWalletAccess(session), { label: 'Wallet', to: '/wallet', icon: Wallet }],
    [
      releaseInventoryAccess(session).directory,
      { label: 'Inventory', to: '/inventory/products', match: '/inventory', icon: Boxes },
    ],
    [contacts.directory, { label: 'Contacts', to: contactList, match: '/contacts', icon: Contact }],
    [files, { label: 'Files', to: '/files', icon: Folder }],
    [backend === 'erpnext', { label: 'Approvals', to: '/native-approvals', icon: ReceiptText }],
    [releaseSettingsAccess(session), { label: 'Settings', to: '/settings', icon: SlidersHorizontal }],
    [sessionHintsVynAi(session), { label: 'Outbox', to: '/outbox', icon: Mail }],
  ])
}

/**
 * Offers an action where the account has the area and, for records, the backend can create them
 * there. A chat is started through the callback instead of a path.
 */
export const paletteActions = (session: RendererSession, startChat: () => void): PaletteAction[] => {
  const { permissions, backend } = session
  const can = releaseCapabilitiesForBackend(backend)
  const contacts = releaseContactAccess(session)
  // The backend must support new contacts and the account must be allowed to write them. Customers
  // and suppliers share this answer and add their own right to it.
  const createsContacts = can.contactsCreate && mayWriteContacts(permissions)
  // The label is made from the id: "sales-invoice" becomes "New sales invoice". A string pattern
  // replaces the first hyphen alone, so an id with two would keep the second.
  const create = (id: string, detail: string, icon: LucideIcon, path: string): PaletteAction => ({
    id,
    label: `New ${id.replace('-', ' ')}`,
    detail,
    icon,
    // Wrapped in a function, so that building the list goes nowhere.
    run: () => navigate(path),
  })

  return shown<PaletteAction>([
    [
      releaseSalesAccess(session) && can.salesInvoiceCreate,
      create('sales-invoice', 'Sales', ShoppingBag, '/sales/new'),
    ],
    [
      releaseInventoryAccess(session).directory && can.inventoryProductsCreate,
      create('product', 'Inventory', Boxes, '/inventory/new'),
    ],
    [contacts.customers && createsContacts, create('customer', 'Contacts', Contact, '/contacts/customer/new')],
    [contacts.suppliers && createsContacts, create('supplier', 'Contacts', Contact, '/contacts/supplier/new')],
    [releaseExpenseAccess(session) && can.expensesDrafts, create('expense', 'Expenses', Receipt, '/expenses/new')],
    [
      sessionHintsVynAi(session),
      { id: 'vyn-ai-chat', label: 'New Vyn AI chat', detail: 'Vyn AI', icon: Sparkles, run: startChat },
    ],
  ])
}
