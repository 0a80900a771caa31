// What the command palette can create for an account.

import { Boxes, Contact, type LucideIcon, Receipt, ShoppingBag, Sparkles } from 'lucide-react'
import { navigate } from '../../shell/index.ts'
import type { PaletteAction } from '../command-palette.tsx'
import type { Rights } from '../rights.ts'

/**
 * Takes rights that the caller has already worked out and turns them into the palette's list. Its
 * order is the order written below.
 */
export const paletteActions = (rights: Rights, startChat: () => void): PaletteAction[] => {
  const { can, contacts, contactsCreate, expenses, hinted, inventory, sales } = rights
  // The id gives the label: "sales-invoice" becomes "New sales invoice", with its first hyphen
  // replaced.
  const create = (id: string, detail: string, icon: LucideIcon, path: string): PaletteAction => ({
    id,
    label: `New ${id.replace('-', ' ')}`,
    detail,
    icon,
    // Runs when the action is chosen, not while the list is built.
    run: () => navigate(path),
  })
  // All actions are built first, offered or not, and building them changes nothing.
  const actions: [offered: boolean, action: PaletteAction][] = [
    [sales, create('sales-invoice', 'Sales', ShoppingBag, '/sales/new')],
    [inventory.directory, create('product', 'Inventory', Boxes, '/inventory/new')],
    [contacts.customers && contactsCreate, create('customer', 'Contacts', Contact, '/contacts/customer/new')],
    [contacts.suppliers && contactsCreate, create('supplier', 'Contacts', Contact, '/contacts/supplier/new')],
    [expenses && can.expensesDrafts, create('expense', 'Expenses', Receipt, '/expenses/new')],
    [hinted, { id: 'vyn-ai-chat', label: 'New Vyn AI chat', detail: 'Vyn AI', icon: Sparkles, run: startChat }],
  ]
  // A refused action becomes an empty list, which flatMap leaves out.
  return actions.flatMap(([offered, action]) => (offered ? [action] : []))
}
