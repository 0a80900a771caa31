// Who is signed in, as every feature may know it.
export { PermissionDeniedError, SessionExpiredError } from './failures.ts'
export {
  documentOutputScope,
  hasSameOutputIdentity,
  sameEnterpriseIdentity,
  sameEnterprisePrimary,
} from './fingerprints.ts'
export type { DesktopSession, VynLocation, VynProof } from './session-record.ts'
