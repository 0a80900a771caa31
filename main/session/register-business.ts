/*
 * Answers the screens' API requests, their reads and writes of cached dashboards, and their
 * request for shifts, each on behalf of the active session. An API request is checked for its
 * form, then for what the session may access, and is sent after that. GET requests go through the
 * broker's renewing and may be repeated, while other methods go through once. The cache handlers
 * hold on to the session they started with, and check its workspace and filters before they touch
 * the cache.
 */
import type { RendererApiRequest } from '../../shared/api-request.ts'
import { isDashboardSnapshot } from '../../shared/dashboard.ts'
import { type Log, noInput, type Requests, unread } from '../core/index.ts'
import {
  type ApiClient,
  assertDashboardFiltersAccess,
  assertDashboardWorkspace,
  assertRendererApiAccess,
  assertRendererApiRequest,
  assertRendererWorkspace,
  type DashboardCache,
} from '../gateway/index.ts'
import { type DesktopSession, PermissionDeniedError } from '../identity/index.ts'
import type { SessionBroker } from './broker.ts'

interface BusinessServices {
  api: Pick<ApiClient, 'request' | 'vynShifts'>
  dashboardCache: Pick<DashboardCache, 'read' | 'write'>
}

/**
 * A denied request to one of these also clears the dashboards kept for the session.
 */
const dashboardEndpoints = ['dashboard', 'dashboard_activity']

/** Answers a request of the screens, or one that is made for them, once it is checked. Nothing is ever written twice. */
export class BusinessApi {
  constructor(
    private readonly broker: SessionBroker,
    private readonly api: BusinessServices['api'],
    private readonly log: Log,
  ) {}

  async request(given: unknown): Promise<unknown> {
    this.logged(() => assertRendererApiRequest(given))
    const request = given as RendererApiRequest
    const { broker } = this
    const reads = request.method === 'GET'
    // A Vyn read starts at once, because it can be repeated after a renewal. Everything else first
    // waits for an up-to-date session, and that wait may itself fail before anything is sent.
    const session = reads && broker.active?.backend === 'vyn' ? broker.active : await broker.upToDateSession()
    assertRendererWorkspace(session)
    // Takes the session as an argument, so a repeated read has its access checked again for the
    // renewed record.
    const send = (current: DesktopSession) => this.send(request, current)
    return reads ? broker.renewing(session, send) : broker.once(session, send)
  }

  private async send(request: RendererApiRequest, session: DesktopSession): Promise<unknown> {
    // Stands outside the try, so a refusal by this local check does not clear any dashboards.
    const endpoint = this.logged(() => assertRendererApiAccess(session, request), request.path)
    try {
      return await this.api.request(request)
    } catch (failure) {
      if (failure instanceof PermissionDeniedError && dashboardEndpoints.includes(endpoint))
        await this.broker.clearDashboards(session)
      throw failure
    }
  }

  /** A refusal leaves the broken rule in the log, never what was asked. `path` is one that has been checked. */
  private logged<T>(check: () => T, path?: string): T {
    try {
      return check()
    } catch (failure) {
      // When the error has another Error as its cause, the log gets the cause's message. The
      // caller still receives the original failure.
      const { message, cause } = failure as Error
      this.log('warn', 'A business request was refused', {
        path,
        rule: cause instanceof Error ? cause.message : message,
      })
      throw failure
    }
  }
}

export const registerBusinessRequests = (
  requests: Requests,
  broker: SessionBroker,
  business: BusinessApi,
  { api, dashboardCache }: BusinessServices,
): void => {
  requests.handle('apiRequest', unread, request => business.request(request))

  requests.handle('dashboardCacheRead', unread, async filters => {
    const session = broker.active
    assertDashboardWorkspace(session)
    assertDashboardFiltersAccess(session, filters)
    const found = await dashboardCache.read(session, filters)
    // Somebody else may have signed in meanwhile.
    return broker.continuation(session) && found
  })
  requests.handle('dashboardCacheWrite', unread, async snapshot => {
    const session = broker.active
    assertDashboardWorkspace(session)
    // Must come before the access check, which reads the filters out of the snapshot.
    if (!isDashboardSnapshot(snapshot)) throw new Error('The dashboard snapshot is invalid')
    assertDashboardFiltersAccess(session, snapshot.filters)
    await dashboardCache.write(session, snapshot)
  })

  requests.handle('vynShifts', noInput, async () => {
    const session = broker.active
    assertRendererWorkspace(session)
    // Other backends get an empty list without a call to the API.
    return session.backend === 'vyn' ? api.vynShifts() : []
  })
}
