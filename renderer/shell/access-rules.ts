// Which business areas an account may open: the build must have them and the permissions allow them.

import { type AccountRights, type BusinessArea, mayOpenArea, type RecordDomain } from '../../shared/area-access.ts'
import { type ContactAccess, contactAccess } from '../../shared/contact-access.ts'
import { type BuildCapability, releaseCapabilities } from './release-capabilities.ts'

/**
 * Takes the area and the build's feature first and returns the check for an account. The feature
 * is looked at first: when it is off, the area stays closed whatever the account may do.
 */
const opens =
  (area: BusinessArea, feature: BuildCapability) =>
  (account: AccountRights): boolean =>
    releaseCapabilities[feature] && mayOpenArea(account, area)

export const releaseDashboardAccess = opens('dashboard', 'dashboard')
export const releaseSalesAccess = opens('sales', 'salesInvoiceList')
export const releasePurchaseAccess = opens('purchases', 'purchasesReadOnly')
export const releaseExpenseAccess = opens('expenses', 'expensesReadOnly')
export const releaseProjectAccess = opens('projects', 'projectsReadOnly')
export const releaseWalletAccess = opens('wallet', 'walletReadOnly')
export const releaseSettingsAccess = opens('settings', 'settingsReadOnly')

/**
 * Answers with three flags instead of one, so it does not use opens. A build without contacts
 * closes all three.
 */
export const releaseContactAccess = ({ permissions }: AccountRights): ContactAccess =>
  releaseCapabilities.contactsReadOnly
    ? contactAccess(permissions)
    : { directory: false, customers: false, suppliers: false }

export interface InventoryAccess {
  directory: boolean
  /** The stock history of a product. */
  history: boolean
}

/**
 * Shared by the inventory rule and the table below, so both give the same answer for the
 * directory.
 */
const opensInventory = opens('inventory', 'inventoryReadOnly')

export const releaseInventoryAccess = (account: AccountRights): InventoryAccess => {
  // History depends on this: an account with the inventory_history permission but no access to the
  // directory gets neither.
  const directory = opensInventory(account)
  return {
    directory,
    history: directory && releaseCapabilities.inventoryHistory && account.permissions.includes('inventory_history'),
  }
}

/**
 * Typed by RecordDomain, so a new domain without a rule here does not compile.
 */
const detailAccess: Record<RecordDomain, (account: AccountRights) => boolean> = {
  sales: releaseSalesAccess,
  purchases: releasePurchaseAccess,
  // The directory flag alone decides; customers and suppliers are not consulted.
  contacts: account => releaseContactAccess(account).directory,
  inventory: opensInventory,
  expenses: releaseExpenseAccess,
  projects: releaseProjectAccess,
  wallet: releaseWalletAccess,
  settings: releaseSettingsAccess,
}

export const releaseDetailAccess = (domain: RecordDomain, account: AccountRights): boolean =>
  detailAccess[domain](account)
