// The business endpoints that the screens may ask for. What each of them takes is checked in the main process.

export const DESKTOP_API_PREFIX = '/api/method/orvanta.desktop_api.'
/**
 * Methods below this prefix come from a list of their own, so one name could stand under both
 * prefixes without a clash of paths.
 */
export const DESKTOP_MOBILE_PREFIX = '/api/method/orvanta.desktop_mobile.'

/**
 * Adding a name here is enough to widen both GetEndpoint and the request policy, since "as const"
 * keeps the literal names for the types.
 */
export const rendererGetApiEndpoints = [
  'business_contact_form',
  'business_contact_options',
  'contact_list',
  'dashboard',
  'dashboard_activity',
  'expense_claim_form',
  'expense_claim_options',
  'global_search',
  'list_records',
  'product_form',
  'product_options',
  'product_stock_history',
  'products_sold',
  'project_workspace',
  'purchase_invoice_summary',
  'record_detail',
  'record_performance',
  'sales_invoice_draft',
  'sales_invoice_options',
  'sales_person_performance',
  'shift_options',
] as const

/**
 * Which list a name stands in decides its method; a name in both lists would give the same path
 * twice and stop the module from loading.
 */
export const rendererPostApiEndpoints = [
  'create_expense_claim',
  'create_product_brand',
  'create_product_category',
  'create_sales_invoice',
  'delete_business_contact',
  'delete_expense_claim',
  'delete_product',
  'delete_sales_invoice',
  'save_business_contact',
  'save_product',
  'set_contact_archived',
  'set_product_archived',
  'update_sales_invoice',
  'update_expense_claim',
  'set_project_task_status',
] as const

export const rendererMobileGetApiEndpoints = ['capabilities'] as const

export type GetEndpoint = (typeof rendererGetApiEndpoints)[number] | (typeof rendererMobileGetApiEndpoints)[number]
export type PostEndpoint = (typeof rendererPostApiEndpoints)[number]

/**
 * The defaults describe an entry of any endpoint and method; narrower arguments tie an endpoint to
 * the method it is called with.
 */
export interface ApiPolicyEntry<Endpoint extends string = string, Method extends string = 'GET' | 'POST'> {
  readonly endpoint: Endpoint
  readonly method: Method
  readonly path: string
}

/**
 * A union of two pairs, so that checking the method also narrows the endpoint.
 */
export type RendererApiEntry = ApiPolicyEntry<GetEndpoint, 'GET'> | ApiPolicyEntry<PostEndpoint, 'POST'>

export const desktopApiPath = (endpoint: string): string => DESKTOP_API_PREFIX + endpoint
export const desktopMobilePath = (method: string): string => DESKTOP_MOBILE_PREFIX + method

export const rendererApiRequestPolicy: readonly RendererApiEntry[] = [
  ...rendererGetApiEndpoints.map(endpoint => ({ endpoint, method: 'GET', path: desktopApiPath(endpoint) }) as const),
  ...rendererPostApiEndpoints.map(endpoint => ({ endpoint, method: 'POST', path: desktopApiPath(endpoint) }) as const),
  ...rendererMobileGetApiEndpoints.map(
    endpoint => ({ endpoint, method: 'GET', path: desktopMobilePath(endpoint) }) as const,
  ),
]

/** A path that stands twice would leave open which rule holds for it. */
export const entriesByPath = <Entry extends ApiPolicyEntry>(entries: readonly Entry[]): ReadonlyMap<string, Entry> => {
  // A map keeps one entry for each path, so repeated paths make it smaller than the list. Two
  // entries with one path give size 1 against length 2, and the error follows.
  const byPath = new Map(entries.map(entry => [entry.path, entry]))
  if (byPath.size < entries.length) throw new Error('Duplicate renderer API policy path')
  return byPath
}

/**
 * Runs on import: a duplicate keeps every module that imports this one from starting.
 */
export const policyByPath = entriesByPath(rendererApiRequestPolicy)
