import type {
  AuthMethod,
  Backend,
  SessionCompany,
  SessionProvider,
  SessionUser,
  SessionWarehouse,
  VynCapabilities,
} from '../../shared/session.ts'

export interface VynLocation {
  id: number
  name: string
  code?: string
}

/** The Vyn credential inside a session. It never leaves the main process. */
export interface VynProof {
  access_token: string
  refresh_token: string
  session_id: string
  device_id: string
  expires_at: string
  refresh_expires_at: string
  business_id: number
  locations: VynLocation[]
  capabilities?: VynCapabilities
  /** Absent for a Vyn POS session's own credential; "enterprise" for one that serves only the assistant. */
  source?: string
  exchanged_at?: string
}

/** The one signed-in session. A record is never changed in place: whoever holds it can tell a change by identity. */
export interface DesktopSession {
  readonly provider: SessionProvider
  readonly backend: Backend
  readonly authMethod: AuthMethod
  readonly user: SessionUser
  readonly companies: SessionCompany[]
  readonly warehouses: SessionWarehouse[]
  readonly roles: string[]
  readonly permissions: string[]
  readonly permissionProjectionVersion: number
  readonly currency: string
  readonly appLogo?: string
  readonly siteUrl: string
  readonly token: string
  readonly tokenType: string
  readonly deviceId: string
  readonly deviceRecord?: string
  readonly expiresAt?: string
  readonly vyn?: VynProof
}

export const isSessionExpired = ({ expiresAt }: Pick<DesktopSession, 'expiresAt'>, now: number): boolean =>
  // An unreadable time compares as false, and then the session counts as expired.
  expiresAt !== undefined && !(Date.parse(expiresAt) > now)
