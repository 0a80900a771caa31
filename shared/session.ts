// The signed-in session as the screens know it, and what they exchange with the main process to get one.

export type SessionProvider = 'vyn' | 'qr' | 'google' | 'apple' | 'erpnext'
export type Backend = 'vyn' | 'erpnext'
export type AuthMethod = 'password' | 'qr' | 'google' | 'apple'

/** The permission names that every part of Orvanta checks. */
export type ProjectedPermission =
  | 'dashboard'
  | 'sales'
  | 'purchases'
  | 'customers'
  | 'suppliers'
  | 'contacts'
  | 'inventory'
  | 'inventory_history'
  | 'expenses'
  | 'projects'
  | 'wallet'
  | 'companies'

export interface SessionUser {
  id: string
  email: string
  fullName: string
  avatar?: string
}

export interface SessionCompany {
  name: string
  currency: string
  abbr?: string
}

export interface SessionWarehouse {
  name: string
  company: string
  locationId?: number
}

export interface VynCapabilities {
  documents: string
}

export interface RendererSession {
  provider: SessionProvider
  backend: Backend
  authMethod: AuthMethod
  user: SessionUser
  siteUrl: string
  companies: SessionCompany[]
  warehouses: SessionWarehouse[]
  roles: string[]
  permissions: string[]
  permissionProjectionVersion: number
  currency: string
  appLogo?: string
  vynAiAvailable?: true
  vynAiScope?: { source: 'native' | 'enterprise'; businessId: number }
  vynCapabilities?: VynCapabilities
}

// --- Signing in ---

export type TwoFactorMethod = 'authenticator' | 'email' | 'sms' | 'whatsapp'
type PasswordProvider = 'vyn' | 'erpnext'
export type BrowserProvider = 'google' | 'apple'

export interface LoginRequest {
  provider: PasswordProvider
  username: string
  password: string
  /** The workspace's address, for "erpnext" only. */
  siteUrl?: string
}

export interface TwoFactorChallenge {
  handle: string
  /** How the current code was sent. */
  method: TwoFactorMethod
  methods: { id: TwoFactorMethod; target: string }[]
  expiresAt: string
}

export type LoginResult =
  { kind: 'authenticated'; session: RendererSession } | { kind: 'two_factor'; challenge: TwoFactorChallenge }

export interface TwoFactorCode {
  handle: string
  code: string
}

export interface TwoFactorResend {
  handle: string
  /** The current method when absent. */
  method?: TwoFactorMethod
}

export interface BrowserSignIn {
  provider: BrowserProvider
}

/** What the server may say of a QR sign-in. */
export type QrServerStatus = 'pending' | 'approved' | 'denied' | 'expired' | 'cancelled' | 'consumed'

export interface QrSignInChallenge {
  handle: string
  /** The code to scan, as a PNG data address. */
  qrImage: string
  expiresAt: string
  /** "failed" and "reconnecting" tell of one poll only. */
  status: QrServerStatus | 'failed' | 'reconnecting'
  error?: string
  /** How long to wait before the next poll. */
  retryAfterMs?: number
}

export interface QrRequest {
  provider: 'vyn'
}

export interface QrHandleRequest extends QrRequest {
  handle: string
}
