// What the back ends tell of an account becomes the account fields of a session, and a session becomes what the
// screens may know of it.

import { allDifferent, exactLine, type Fields, fields, positiveId, read, z } from '../../shared/checks.ts'
import type { ProjectedPermission, RendererSession, VynCapabilities } from '../../shared/session.ts'
import type { DesktopSession, VynLocation } from '../identity/index.ts'
import { VynApiError } from './auth-failures.ts'
import { CURRENT_PERMISSION_PROJECTION_VERSION } from './session-rules.ts'

/**
 * The part of a session that an account answer decides. Both projections below return it, so a
 * workspace and a POS account reach the rest of the app in one shape; tokens, the site's address
 * and the provider have to come from the caller.
 */
type AccountFields = Pick<
  DesktopSession,
  'user' | 'companies' | 'warehouses' | 'roles' | 'permissions' | 'permissionProjectionVersion' | 'currency' | 'appLogo'
>

// --- Vyn Enterprise workspaces ---

const filled = (maximum: number) => z.string().min(1).max(maximum)

/**
 * The limits refuse an oversized answer whole instead of cutting it. The three nullish fields may
 * be null or left out, but not empty, since filled() asks for at least one character; a currency
 * may be empty. Another permission projection version fails the whole answer, because its
 * permission names could not be read by the rules of this one.
 */
const enterpriseBootstrap = z.object({
  user: z.object({
    id: filled(240),
    email: filled(320),
    fullName: filled(500),
    avatar: filled(4_096).nullish(),
  }),
  companies: z
    .array(z.object({ name: filled(240), currency: z.string().max(20), abbr: filled(40).nullish() }))
    .max(500),
  warehouses: z.array(z.object({ name: filled(240), company: filled(240) })).max(5_000),
  roles: z.array(filled(240)).max(500),
  permissions: z.array(filled(120)).max(500),
  permission_projection_version: z.literal(CURRENT_PERMISSION_PROJECTION_VERSION),
  currency: z.string().max(20),
  app_logo: filled(4_096).nullish(),
})

/** What a workspace's method answers: under "message", or bare. */
export const methodAnswer = (answer: unknown): Fields => {
  // The key alone decides: an answer with a "message" is unwrapped whatever stands beside it, and
  // only one without it is taken as bare.
  const whole = fields(answer)
  return 'message' in whole ? fields(whole.message) : whole
}

/**
 * Checks the shape first and then whose account it is, and fails with the same sentence for
 * either. The caller must know the user's id beforehand.
 */
export const bootstrapProjection = (answer: unknown, expectedUserId: string): AccountFields => {
  const sentence = 'The workspace did not return a valid Orvanta bootstrap'
  const { user, companies, warehouses, roles, permissions, currency, app_logo } = read(
    enterpriseBootstrap,
    methodAnswer(answer),
    sentence,
  )
  // A well-formed answer about somebody else must not lend that person's roles and permissions to
  // this sign-in.
  if (user.id !== expectedUserId) throw new Error(sentence)
  const { avatar, ...person } = user
  // An avatar, abbreviation or logo that came as null is left out, so later code meets either a
  // filled text or no field at all.
  return {
    user: avatar ? { ...person, avatar } : person,
    companies: companies.map(({ abbr, ...company }) => (abbr ? { ...company, abbr } : company)),
    warehouses,
    roles,
    permissions,
    permissionProjectionVersion: CURRENT_PERMISSION_PROJECTION_VERSION,
    currency,
    ...(app_logo ? { appLogo: app_logo } : {}),
  }
}

// --- Vyn POS ---

const grantedBy: Record<Exclude<ProjectedPermission, 'contacts'>, readonly string[]> = {
  dashboard: ['analytics.view', 'dashboard.data'],
  sales: ['invoice.view', 'sell.view', 'direct_sell.view', 'view_own_sell_only', 'view_commission_agent_sell'],
  purchases: ['purchase.view', 'view_own_purchase'],
  customers: ['customer.view', 'customer.view_own'],
  suppliers: ['supplier.view', 'supplier.view_own'],
  inventory: ['product.view', 'product.create', 'product.update', 'stock_report.view', 'stock_reconciliation.create'],
  inventory_history: ['stock_report.view'],
  expenses: ['expense.view', 'all_expense.access', 'view_own_expense'],
  projects: ['project.view', 'project.create_project', 'project.edit_project', 'project.delete_project'],
  wallet: ['wallet.view'],
  companies: ['business_settings.access'],
}

/**
 * Decides both the order and the extent of the result: a permission missing from this list would
 * not be projected, even with an entry in grantedBy.
 */
const projectedOrder: readonly ProjectedPermission[] = [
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
]

/**
 * Filters the fixed list instead of mapping the names, so the order and repeats of the input don't
 * matter and unknown names have no effect. "stock_report.view", for example, gives inventory and
 * inventory_history.
 */
export const projectVynPermissions = (names: readonly string[]): ProjectedPermission[] => {
  const held = new Set(names)
  // "contacts" has no POS names of its own and follows from customers or suppliers. The recursion
  // ends after one step, since neither of those refers to another. With "*" it is granted through
  // customers.
  const granted = (name: ProjectedPermission): boolean =>
    name === 'contacts'
      ? granted('customers') || granted('suppliers')
      : held.has('*') || grantedBy[name].some(permission => held.has(permission))
  return projectedOrder.filter(granted)
}

/**
 * Capabilities that can't be used give undefined and don't cost the user the sign-in. "Read-Only"
 * fails on its capitals and its hyphen.
 */
const vynCapabilitiesProjection = (value: unknown): VynCapabilities | undefined => {
  const { documents } = fields(value)
  return typeof documents === 'string' && /^[a-z0-9_]{1,60}$/.test(documents) ? { documents } : undefined
}

/**
 * The e-mail address, username and capabilities are left unknown here because a bad one need not
 * spoil the answer; they are judged one by one afterwards. The other fields must fit, and an id
 * sent as text is refused.
 */
const vynBootstrap = z.object({
  user: z.object({
    id: positiveId,
    business_id: positiveId,
    email: z.unknown().optional(),
    username: z.unknown().optional(),
    display_name: exactLine(500),
    roles: z.array(exactLine(240)).max(500),
    permissions: z.array(exactLine(191)).max(2_000),
    permitted_location_ids: z.array(positiveId).max(5_000),
  }),
  business: z.object({
    id: positiveId,
    name: exactLine(240),
    currency: z.object({ code: exactLine(20) }),
    logo_url: exactLine(4_096).nullish(),
  }),
  locations: z.array(z.object({ id: positiveId, name: exactLine(240), code: exactLine(80).nullish() })).max(5_000),
  capabilities: z.unknown().optional(),
})

export interface VynBootstrap {
  account: AccountFields
  businessId: number
  locations: VynLocation[]
  /**
   * Undefined both when the server sent none and when it sent some that can't be used.
   */
  capabilities: VynCapabilities | undefined
}

/**
 * Checks the shape, then what a schema of single fields can't see: how user, business and
 * locations agree. A failure at either stage gives the same error.
 */
export const vynBootstrapProjection = (data: unknown): VynBootstrap => {
  const result = vynBootstrap.safeParse(data)
  const invalid = () => new VynApiError('Vyn returned an invalid bootstrap response.')
  if (!result.success) throw invalid()
  const { user, business, locations, capabilities } = result.data
  // Falls back to the username when the address is missing, null or malformed, so the account's
  // email field can hold a plain name such as "mara". If neither passes, the account is refused
  // below.
  const email = exactLine(320).safeParse(user.email).data ?? exactLine(191).safeParse(user.username).data
  // The permitted ids may include more than the listed locations, but not fewer. An empty list of
  // locations passes.
  const permitted = new Set(user.permitted_location_ids)
  if (
    email === undefined ||
    user.business_id !== business.id ||
    !locations.every(location => permitted.has(location.id)) ||
    !allDifferent(locations.map(({ id }) => id))
  )
    throw invalid()
  const currency = business.currency.code
  return {
    businessId: business.id,
    locations: locations.map(({ code, ...location }) => (code ? { ...location, code } : location)),
    capabilities: vynCapabilitiesProjection(capabilities),
    account: {
      user: { id: `${user.id}`, email, fullName: user.display_name },
      companies: [{ name: business.name, currency }],
      warehouses: locations.map(({ id, name }) => ({ name, company: business.name, locationId: id })),
      roles: user.roles,
      permissions: projectVynPermissions(user.permissions),
      permissionProjectionVersion: CURRENT_PERMISSION_PROJECTION_VERSION,
      currency,
      ...(business.logo_url ? { appLogo: business.logo_url } : {}),
    },
  }
}

// --- The screens ---

export const toRendererSession = (session: DesktopSession): RendererSession => {
  // Fields are named one by one, so one that is added to DesktopSession stays out of the screens
  // until it is added here. Of the assistant's proof only its source, business id and capabilities
  // go on; spreading it would carry its access token along. The proof's presence is what counts,
  // so a business id of 0 still shows the assistant as available.
  const { provider, backend, authMethod, user, siteUrl, companies, warehouses, roles, permissions, vyn } = session
  return {
    provider,
    backend,
    authMethod,
    user,
    siteUrl,
    companies,
    warehouses,
    roles,
    permissions,
    permissionProjectionVersion: session.permissionProjectionVersion,
    currency: session.currency,
    ...(session.appLogo === undefined ? {} : { appLogo: session.appLogo }),
    ...(vyn && {
      vynAiAvailable: true,
      vynAiScope: { source: vyn.source === 'enterprise' ? 'enterprise' : 'native', businessId: vyn.business_id },
    }),
    ...(backend === 'vyn' && vyn?.capabilities && { vynCapabilities: { ...vyn.capabilities } }),
  }
}
