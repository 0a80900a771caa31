// The live connection, by which the business and the assistant tell of what happens.
export { RealtimeService } from './realtime-service.ts'
