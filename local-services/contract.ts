// What the protocol side (sign-in, tokens, keys, switches) and the routes of the business data agree on.

export interface Location {
  /** The POS service's id; the workspace knows the same place as the warehouse of this name. */
  id: number
  name: string
  code: string
}

/** One company: a company of the workspace, and a business of its own at the POS service. */
export interface Company {
  /** The POS service's business id. */
  id: number
  name: string
  abbr: string
  currency: string
  locations: readonly Location[]
}

/** Who is asking. What an account may see is read anew for each request, since a switch can withdraw it. */
export interface Account {
  service: 'pos' | 'erpnext'
  /** The POS service's user id; the workspace's people have one too. */
  id: number
  /** The user id in the workspace. */
  email: string
  username: string
  fullName: string
  roles: readonly string[]
  /** Names of `posPermissions` at the POS service, of `workspacePermissions` in the workspace. Ask with `may`. */
  permissions: readonly Permission[]
  /** The companies the account belongs to; exactly one at the POS service. */
  companies: readonly Company[]
  /** The permitted locations. */
  locationIds: readonly number[]
}

/** The POS service's own permission names; add here what a route asks for. The owners hold all of them. */
export const posPermissions = [
  'analytics.view',
  'dashboard.data',
  'invoice.view',
  'sell.view',
  'sell.create',
  'sell.update',
  'sell.delete',
  'direct_sell.view',
  'direct_sell.access',
  'view_own_sell_only',
  'view_commission_agent_sell',
  'purchase.view',
  'view_own_purchase',
  'customer.view',
  'customer.view_own',
  'customer.create',
  'customer.update',
  'customer.delete',
  'supplier.view',
  'supplier.view_own',
  'supplier.create',
  'supplier.update',
  'supplier.delete',
  'product.view',
  'product.create',
  'product.update',
  'product.delete',
  'stock_report.view',
  'stock_reconciliation.create',
  'expense.view',
  'all_expense.access',
  'view_own_expense',
  'project.view',
  'project.create_project',
  'project.edit_project',
  'project.delete_project',
  'wallet.view',
  'business_settings.access',
  'documents.view',
  'documents.manage',
] as const

/** The names that a workspace grants. */
export const workspacePermissions = [
  'dashboard',
  'sales',
  'purchases',
  'customers',
  'suppliers',
  'contacts',
  'inventory',
  'inventory_history',
  'expenses',
  'projects',
  'wallet',
  'companies',
] as const

export type Permission = (typeof posPermissions)[number] | (typeof workspacePermissions)[number]

/** Whether the account holds one of these permissions. */
export const may = (account: Account, ...names: Permission[]): boolean =>
  names.some(name => account.permissions.includes(name))

// ---- Vyn POS -------------------------------------------------------------------------------------------------------

/** The signed-in caller of a POS route: `context.get('account')`, `context.get('business')` (its one company). */
export interface PosEnv {
  Variables: { account: Account; business: Company }
}

/** Thrown by a POS route: becomes the error envelope {ok: false, error: {code, message, details}}. */
export class PosError extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly details?: unknown,
    readonly headers: Record<string, string> = {},
  ) {
    super(message)
  }
}

export const posNotFound = (what = 'record'): PosError => new PosError(404, 'NOT_FOUND', `This ${what} was not found.`)
export const posForbidden = (message = 'You do not have permission to do this.'): PosError =>
  new PosError(403, 'FORBIDDEN', message)
/** 422 with the faults by field, as `{ price: ['must be positive'] }`. */
export const posInvalid = (details: Record<string, string[]>, message = 'The given data was invalid.'): PosError =>
  new PosError(422, 'VALIDATION_FAILED', message, details)
/** 409: the record was changed since the caller read it. */
export const posConflict = (message = 'This record was changed by someone else. Reload it and try again.'): PosError =>
  new PosError(409, 'REVISION_CONFLICT', message)

/** The body of a successful POS answer: `return context.json(posData(value))`. */
export const posData = (data: unknown): { ok: true; data: unknown } => ({ ok: true, data })

/** One page of a list, by the query's `cursor` (0 first) and `limit` (at most 100). Cursors are decimal texts. */
export const posPage = <T>(
  all: readonly T[],
  query: Record<string, string | undefined>,
  currency?: string,
): { items: T[]; currency?: string; page: { next_cursor: string; has_more: boolean } } => {
  const cursor = query.cursor ?? '0'
  const limit = query.limit ?? '25'
  if (!/^\d{1,9}$/.test(cursor)) throw posInvalid({ cursor: ['The cursor is invalid.'] })
  if (!/^\d{1,3}$/.test(limit) || Number(limit) < 1 || Number(limit) > 100)
    throw posInvalid({ limit: ['The limit must be between 1 and 100.'] })
  const next = Number(cursor) + Number(limit)
  return {
    items: all.slice(Number(cursor), next),
    ...(currency === undefined ? {} : { currency }),
    page: { next_cursor: String(Math.min(next, all.length)), has_more: next < all.length },
  }
}

// ---- Vyn Enterprise (ERPNext) --------------------------------------------------------------------------------------

export interface ErpnextCall {
  method: 'GET' | 'POST'
  /** The query's texts and the body's members together, the body winning, as the site hands them to a method. */
  args: Record<string, unknown>
  /** The parts of a multipart upload, in order. */
  files: { field: string; name: string; type: string; content: Uint8Array<ArrayBuffer> }[]
  account: Account
  /** The workspace's address, for instance https://acme.enterprise.vyn.test */
  siteUrl: string
  /** The device that is signed in: its own id and the site's name of its record. */
  device: { id: string; record: string }
}

export interface ErpnextMethod {
  /** Any other method of HTTP is refused. */
  http: 'GET' | 'POST'
  run(call: ErpnextCall): unknown
}

/** Thrown by a workspace method: becomes the site's own error body. `type` is the exception's name. */
export class SiteError extends Error {
  constructor(
    readonly status: number,
    readonly type: string,
    message: string,
  ) {
    super(message)
  }
}

export const siteInvalid = (message: string): SiteError => new SiteError(417, 'ValidationError', message)
export const siteNotFound = (message: string): SiteError => new SiteError(404, 'DoesNotExistError', message)
export const siteForbidden = (message = 'You do not have permission to access this resource'): SiteError =>
  new SiteError(403, 'PermissionError', message)
/** A record was saved by someone else after the caller read it (its `modified` differs). */
export const siteStale = (): SiteError =>
  new SiteError(
    417,
    'TimestampMismatchError',
    'Document has been modified after you have opened it. Please refresh to get the latest document.',
  )

/** What the live connections are told of a change. */
export interface Change {
  /** The workspace's name of the record's type. */
  doctype: string
  domain: 'sales' | 'purchases' | 'inventory' | 'customers' | 'expenses' | 'projects' | 'wallet'
  action: 'created' | 'updated' | 'deleted'
  /** null: of interest to every company. */
  companyId: number | null
  /** As the POS service names the record. */
  id: number
  /** As the workspace names it. */
  key: string
}
