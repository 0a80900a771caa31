// The live connection, by which the business and the assistant tell of what happens.
export { REFUSED_UNSAID } from './failures.ts'
export { RealtimeService } from './realtime-service.ts'
