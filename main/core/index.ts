// What every feature of the main process may use of the core. The rest is for starting up.
export { errorText } from '../../shared/failures.ts'
export { isAttended, ScreenWatch } from './attendance.ts'
export type {
  DeviceMethod,
  PdfMethod,
  VynAccountRoute,
  VynBusinessRoute,
  VynList,
  VynRecords,
} from './back-end-calls.ts'
export { type Clock, systemClock } from './clock.ts'
export {
  assertAuthProviderEnabled,
  type ConfigReader,
  OAUTH_AUTH_PROVIDERS,
  PASSWORD_AUTH_PROVIDERS,
  QR_AUTH_PROVIDERS,
} from './config.ts'
export { isSha256, sha256 } from './digest.ts'
export { StateFile, writeChosenFile } from './files.ts'
export { createHttp, type Http, type HttpRequest, type HttpResponse, NoAnswerError } from './http.ts'
export { backgroundLaunch } from './launch.ts'
export { errorName, type Log } from './log.ts'
export { escapeXml } from './markup.ts'
export { Presses } from './presses.ts'
export { isSiteFailure, isVynFailure, refusesCredential } from './refusals.ts'
export {
  fromMainWindow,
  type HandlerOptions,
  type LiveWindow,
  noInput,
  type Requests,
  sendEvent,
  unread,
} from './requests.ts'
export { safeFileName } from './safe-file-name.ts'
export { vynHeaders } from './vyn-headers.ts'
export { registerWindowControls } from './window-controls.ts'
export { WindowWatch } from './window-watch.ts'
