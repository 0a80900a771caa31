// Which features this build has. A feature exists when every server method it needs is among those listed here.

import type { Backend } from '../../shared/session.ts'

/**
 * `as const` keeps each name as a literal type, from which `DesktopApiEndpoint` is made. A name
 * taken out here is therefore a type error in `needs` as long as an entry there still lists it.
 * The order has no effect, as names are only compared for equality.
 */
export const desktopApiEndpoints = [
  'bootstrap',
  'register_device',
  'exchange_vyn_session',
  'refresh_device_session',
  'revoke_device',
  'dashboard',
  'dashboard_activity',
  'purchase_invoice_summary',
  'contact_list',
  'global_search',
  'list_records',
  'record_detail',
  'record_performance',
  'document_print_content',
  'sales_invoice_draft',
  'sales_invoice_options',
  'business_contact_form',
  'business_contact_options',
  'delete_business_contact',
  'save_business_contact',
  'create_expense_claim',
  'delete_expense_claim',
  'expense_claim_form',
  'expense_claim_options',
  'update_expense_claim',
  'create_product_brand',
  'create_product_category',
  'delete_product',
  'product_form',
  'product_options',
  'product_stock_history',
  'save_product',
  'set_contact_archived',
  'set_product_archived',
  'delete_project',
  'delete_project_task',
  'project_workspace',
  'save_project',
  'save_project_task',
  'set_project_task_status',
  'create_sales_invoice',
  'delete_sales_invoice',
  'update_sales_invoice',
  'products_sold',
  'sales_person_performance',
  'shift_options',
  'files_list',
  'files_search',
  'files_upload',
  'files_unzip',
  'files_move',
  'files_rename',
  'files_delete',
  'files_create_folder',
] as const

type DesktopApiEndpoint = (typeof desktopApiEndpoints)[number]

/**
 * Takes any text, not just a `DesktopApiEndpoint`, and answers false for a name that isn't listed.
 * Upper and lower case count as different.
 */
export const hasDesktopApiEndpoint = (name: string): boolean => desktopApiEndpoints.some(known => known === name)
/**
 * True when called without names, as `every` is for an empty list.
 */
export const hasEveryEndpoint = (...names: string[]): boolean => names.every(hasDesktopApiEndpoint)

/**
 * A feature needs all the methods of its entry, and many entries share some. Without
 * 'business_contact_form', for example, `contactsEdit` is off while `contactsCreate` stays on;
 * without 'record_detail' most of the lists go too. An entry with an empty list would be on in
 * every build. `satisfies` checks the method names but keeps the keys as literals, which
 * `BuildCapability` relies on.
 */
const needs = {
  dashboard: ['dashboard'],
  activity: ['dashboard_activity', 'record_detail'],
  globalSearch: ['global_search', 'record_detail'],
  salesInvoiceList: ['dashboard', 'list_records', 'record_detail'],
  purchasesReadOnly: ['purchase_invoice_summary', 'list_records', 'record_detail'],
  contactsReadOnly: ['contact_list', 'record_detail'],
  contactsCreate: ['contact_list', 'record_detail', 'business_contact_options', 'save_business_contact'],
  contactsEdit: [
    'contact_list',
    'record_detail',
    'business_contact_options',
    'business_contact_form',
    'save_business_contact',
  ],
  contactsDelete: ['contact_list', 'record_detail', 'delete_business_contact'],
  suppliersArchive: ['contact_list', 'record_detail', 'set_contact_archived'],
  inventoryReadOnly: ['list_records', 'record_detail'],
  inventoryProductsCreate: ['list_records', 'record_detail', 'product_options', 'save_product'],
  inventoryProductsEdit: ['list_records', 'record_detail', 'product_options', 'product_form', 'save_product'],
  inventoryProductsDelete: ['list_records', 'record_detail', 'product_form', 'delete_product'],
  inventoryProductsArchive: ['list_records', 'record_detail', 'set_product_archived'],
  inventoryProductBrandCreate: ['product_options', 'create_product_brand'],
  inventoryProductCategoryCreate: ['product_options', 'create_product_category'],
  expensesReadOnly: ['list_records', 'record_detail'],
  expensesDrafts: [
    'list_records',
    'record_detail',
    'record_performance',
    'expense_claim_options',
    'expense_claim_form',
    'create_expense_claim',
    'update_expense_claim',
    'delete_expense_claim',
  ],
  projectsReadOnly: ['list_records', 'record_detail'],
  projectsTaskBoard: ['list_records', 'record_detail', 'project_workspace'],
  walletReadOnly: ['list_records', 'record_detail'],
  settingsReadOnly: ['list_records', 'record_detail'],
  recordDetail: ['record_detail'],
  recordPerformance: ['record_detail', 'record_performance'],
  inventoryHistory: ['record_detail', 'product_stock_history'],
  salesInvoiceCreate: ['sales_invoice_options', 'create_sales_invoice'],
  salesInvoiceEdit: ['sales_invoice_options', 'sales_invoice_draft', 'update_sales_invoice'],
  salesInvoiceDelete: ['sales_invoice_draft', 'delete_sales_invoice'],
  salesInvoiceOutput: ['record_detail', 'document_print_content'],
  purchaseInvoiceOutput: ['record_detail', 'document_print_content'],
  salesReports: ['products_sold', 'sales_person_performance'],
  shiftFilter: ['products_sold', 'sales_person_performance', 'shift_options'],
  files: [
    'files_list',
    'files_search',
    'files_upload',
    'files_unzip',
    'files_move',
    'files_rename',
    'files_delete',
    'files_create_folder',
  ],
} as const satisfies Record<string, readonly DesktopApiEndpoint[]>

/**
 * Follows the keys of `needs`: a new entry there becomes a capability everywhere, with nothing to
 * add here.
 */
export type BuildCapability = keyof typeof needs

/**
 * Adds to what the build decides the one answer that depends on the back end alone. It has no
 * entry in `needs`, because no server method stands for it.
 */
export interface ReleaseCapabilities extends Record<BuildCapability, boolean> {
  /** Views by due date, which Vyn POS has no dates for. */
  invoiceDueDateViews: boolean
}

/**
 * These are off for this back end even when the build has all their methods. What isn't named
 * stays as the build has it: products can still be created and edited there, but not deleted. A
 * new entry in `needs` is thus on for both back ends until it is named here.
 */
const offForVyn: readonly BuildCapability[] = [
  'activity',
  'contactsCreate',
  'contactsEdit',
  'contactsDelete',
  'inventoryProductsDelete',
  'inventoryProductBrandCreate',
  'inventoryProductCategoryCreate',
  'expensesDrafts',
  'projectsTaskBoard',
  'purchaseInvoiceOutput',
  'salesReports',
  'shiftFilter',
]

/** What a build with these server methods can do. */
export const capabilitiesOf = (has: (endpoint: DesktopApiEndpoint) => boolean): Record<BuildCapability, boolean> =>
  Object.fromEntries(Object.entries(needs).map(([name, endpoints]) => [name, endpoints.every(has)])) as Record<
    BuildCapability,
    boolean
  >

/**
 * Worked out once, when the module loads, and without regard to a back end. The route patterns in
 * release-routes.ts ask this object, not the one made for a session.
 */
export const releaseCapabilities = capabilitiesOf(hasDesktopApiEndpoint)

/** The same for the back end of a session; none counts as ERPNext. */
export const releaseCapabilitiesForBackend = (backend?: Backend): ReleaseCapabilities => {
  // A copy, because the next line writes to it: writing to the shared object would switch the
  // features off for later sessions of the other back end too. An undefined back end is not 'vyn',
  // so it keeps the views by due date.
  const capabilities = { ...releaseCapabilities, invoiceDueDateViews: backend !== 'vyn' }
  // Only ever switches off, so a feature that the build lacks can't come back here.
  if (backend === 'vyn') for (const name of offForVyn) capabilities[name] = false
  return capabilities
}
