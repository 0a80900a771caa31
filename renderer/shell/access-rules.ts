// Which business areas an account may open: the build must have them and the permissions allow them.

import { type ContactAccess, contactAccess } from '../../shared/contact-access.ts'
import { releaseCapabilities } from './release-capabilities.ts'

type Permissions = readonly string[]

export const releaseDashboardAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.dashboard && permissions.includes('dashboard')

export const releaseSalesAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.salesInvoiceList && releaseDashboardAccess(permissions) && permissions.includes('sales')

export const releasePurchaseAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.purchasesReadOnly && releaseDashboardAccess(permissions) && permissions.includes('purchases')

export const releaseExpenseAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.expensesReadOnly && releaseDashboardAccess(permissions) && permissions.includes('expenses')

export const releaseProjectAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.projectsReadOnly && permissions.includes('projects')

export const releaseWalletAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.walletReadOnly && permissions.includes('wallet')

export const releaseSettingsAccess = (permissions: Permissions): boolean =>
  releaseCapabilities.settingsReadOnly && permissions.includes('companies')

export const releaseContactAccess = (permissions: Permissions): ContactAccess =>
  releaseCapabilities.contactsReadOnly
    ? contactAccess(permissions)
    : { directory: false, customers: false, suppliers: false }

interface InventoryAccess {
  directory: boolean
  /** The stock history of a product. */
  history: boolean
}

export const releaseInventoryAccess = (permissions: Permissions): InventoryAccess => {
  const directory = releaseCapabilities.inventoryReadOnly && permissions.includes('inventory')
  return {
    directory,
    history: directory && releaseCapabilities.inventoryHistory && permissions.includes('inventory_history'),
  }
}

/** The areas whose records have a detail. */
export const detailDomains = [
  'sales',
  'purchases',
  'contacts',
  'inventory',
  'expenses',
  'projects',
  'wallet',
  'settings',
] as const
export type DetailDomain = (typeof detailDomains)[number]

const detailAccess: Record<DetailDomain, (permissions: Permissions) => boolean> = {
  sales: releaseSalesAccess,
  purchases: releasePurchaseAccess,
  contacts: permissions => releaseContactAccess(permissions).directory,
  inventory: permissions => releaseInventoryAccess(permissions).directory,
  expenses: releaseExpenseAccess,
  projects: releaseProjectAccess,
  wallet: releaseWalletAccess,
  settings: releaseSettingsAccess,
}

export const releaseDetailAccess = (domain: DetailDomain, permissions: Permissions): boolean =>
  detailAccess[domain](permissions)
