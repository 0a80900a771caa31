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
import { type DesktopSession, PermissionDeniedError, SessionExpiredError } from '../identity/index.ts'
import type { SessionBroker } from './broker.ts'

interface BusinessServices {
  api: Pick<ApiClient, 'request' | 'vynShifts'>
  dashboardCache: Pick<DashboardCache, 'read' | 'write'>
}

const dashboardEndpoints = ['dashboard', 'dashboard_activity']

/** Answers a request of the screens, or one that is made for them, once it is checked. An expired Vyn POS session is renewed for a read; nothing is ever written twice. */
export class BusinessApi {
  constructor(
    private readonly broker: SessionBroker,
    private readonly api: BusinessServices['api'],
    private readonly log: Log,
  ) {}

  async request(request: unknown): Promise<unknown> {
    this.logged(() => assertRendererApiRequest(request))
    return this.send(request as RendererApiRequest)
  }

  private async send(request: RendererApiRequest): Promise<unknown> {
    const { active } = this.broker
    const repeats = request.method === 'GET' && active?.backend === 'vyn'
    const expected = repeats ? active : await this.broker.upToDateSession()
    const endpoint = this.logged(() => assertRendererApiAccess(expected, request), request.path)
    try {
      return await this.api.request(request)
    } catch (failure) {
      if (failure instanceof SessionExpiredError && request.method === 'GET' && expected?.backend === 'vyn') {
        const isGood = failure.otherwise && this.broker.isJustGiven(expected)
        if (!isGood) return this.onceMore(request, await this.broker.renewRefused(expected))
      }
      throw await this.noted(failure, expected, endpoint)
    }
  }

  /** A refusal leaves the broken rule in the log, never what was asked. `path` is one that has been checked. */
  private logged<T>(check: () => T, path?: string): T {
    try {
      return check()
    } catch (failure) {
      const { message, cause } = failure as Error
      this.log('warn', 'A business request was refused', {
        path,
        rule: cause instanceof Error ? cause.message : message,
      })
      throw failure
    }
  }

  private async onceMore(request: RendererApiRequest, session: DesktopSession): Promise<unknown> {
    const endpoint = this.logged(() => assertRendererApiAccess(session, request), request.path)
    try {
      return await this.api.request(request)
    } catch (failure) {
      throw await this.noted(failure, session, endpoint)
    }
  }

  /** What a refusal means for the session and for what was kept of it; the failure itself goes on to the screens. */
  private async noted(failure: unknown, session: DesktopSession | null, endpoint: string): Promise<unknown> {
    if (failure instanceof SessionExpiredError) return this.broker.afterRefusal(failure, session)
    if (failure instanceof PermissionDeniedError && session && dashboardEndpoints.includes(endpoint))
      await this.broker.clearDashboards(session)
    return failure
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
    if (!isDashboardSnapshot(snapshot)) throw new Error('The dashboard snapshot is invalid')
    assertDashboardFiltersAccess(session, snapshot.filters)
    await dashboardCache.write(session, snapshot)
  })

  requests.handle('vynShifts', noInput, async () => {
    const session = broker.active
    assertRendererWorkspace(session)
    return session.backend === 'vyn' ? api.vynShifts() : []
  })
}
