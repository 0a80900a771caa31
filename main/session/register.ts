/*
 * Wires up the signed-in session for the main process. One `SessionBroker` is built first; the
 * assistant's proof upkeep, the realtime binding and the business requests all receive that same
 * broker, and only then are the request handlers installed. A sign-in that arrives through a
 * handler is therefore the one that other features see through the returned parts. Nothing is kept
 * here after the call except in those objects and in the closures around them.
 */
import type { VynAiService } from '../assistant/index.ts'
import {
  type Clock,
  type ConfigReader,
  type LiveWindow,
  type Log,
  noInput,
  type Requests,
  registerWindowControls,
} from '../core/index.ts'
import type { ApiClient, DashboardCache } from '../gateway/index.ts'
import type { RealtimeService } from '../realtime/index.ts'
import type { AuthService } from '../sign-in/index.ts'
import { AssistantProofUpkeep, type VynAiAccess } from './ai-access.ts'
import { SessionBroker } from './broker.ts'
import { RealtimeBinding } from './broker-realtime.ts'
import { BusinessApi, registerBusinessRequests } from './register-business.ts'
import { registerSignIn } from './register-sign-in.ts'

/** What the other features may use of the signed-in session. */
export interface SessionParts {
  broker: SessionBroker
  proofs: AssistantProofUpkeep
  access: VynAiAccess
  business: Pick<BusinessApi, 'request'>
}

interface IpcServices {
  auth: AuthService
  api: ApiClient
  realtime: RealtimeService
  vynAi: VynAiService
  dashboardCache: DashboardCache
  liveWindow: LiveWindow
  config: ConfigReader
  clock: Clock
  log: Log
}

/** Builds the owner of the signed-in session and installs the requests that stand on it. */
export const registerIpc = (requests: Requests, services: IpcServices): SessionParts => {
  const { auth, config, liveWindow, vynAi } = services
  const broker = new SessionBroker(services)
  const proofs = new AssistantProofUpkeep(broker, services)
  const realtime = new RealtimeBinding(broker, services)
  const business = new BusinessApi(broker, services.api, services.log)
  // Each member asks the broker, the proofs or the realtime binding when it is called, so a
  // feature that keeps `access` for long still reads the session of that moment, not the one at
  // startup.
  const access: VynAiAccess = {
    vynAi,
    withVynAiSession: operation => proofs.withVynAiSession(operation),
    currentSession: () => broker.active,
    restoreSession: () => broker.restoreInBackground(),
    onSessionChanged: listener => broker.observe(listener),
    keepRealtimeInBackground: (enabled, owner) => realtime.keepInBackground(enabled, owner),
  }

  requests.handle('config', noInput, config)
  registerSignIn(requests, broker, services)
  registerBusinessRequests(requests, broker, business, services)
  requests.handle('realtimeConnect', noInput, () => realtime.connect())
  requests.handle('realtimeDisconnect', noInput, () => realtime.disconnect())
  // The window controls get only the means to withdraw open QR sign-ins, not the sign-in service.
  registerWindowControls(requests, liveWindow, () => auth.cancelAllQr())
  return { broker, proofs, access, business }
}
