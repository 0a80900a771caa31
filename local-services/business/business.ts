// What the services need of the business, and what the business is made from.

import type { Hono } from 'hono'
import type { Account, Change, Company, ErpnextMethod, PosEnv } from '../contract.ts'
import type { Book } from './book.ts'

export interface BusinessOptions {
  /** The same seed gives the same records. */
  seed: number
  /** The last day of the two years of records, yyyy-MM-dd. */
  today: string
}

export interface Business {
  /** All records, as either service shows them. */
  book: Book
  companies: readonly Company[]
  /**
   * Routes below the POS API's base (`app.get('/invoices', …)`). Who calls is known and signed in, and a write's
   * Idempotency-Key has been handled before a route runs.
   */
  posRoutes(app: Hono<PosEnv>): void
  /** Routes at the POS site's root that need no sign-in: signed addresses such as the final invoice's PDF. */
  posOpenRoutes(app: Hono): void
  /** By full name, such as "orvanta.desktop_api.dashboard"; served under /api/method/ and /api/v2/method/. */
  erpnextMethods: Record<string, ErpnextMethod>
  /** The bytes of a workspace file by its path ("/files/a.png", "/private/files/b.pdf"); null when there is none. */
  erpnextFile(path: string, account: Account): { content: Uint8Array<ArrayBuffer>; type: string } | null
  /**
   * Changes a record as if another person had done it: its revision and `modified` move on. `kind` as in the POS
   * routes ("invoices", "customers", …), `id` as either service names it.
   */
  change(kind: string, id: string, patch: Record<string, unknown>): void
  /** Tells of every change from now on, whichever service it came through. */
  onChange(listener: (change: Change) => void): void
  /** Tells of the company in which other requests wait for a decision from now on. */
  onApprovals(listener: (companyId: number) => void): void
}

export type CreateBusiness = (options: BusinessOptions) => Business
