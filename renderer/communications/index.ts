// The mail that the assistant has read and written, and the Outbox.
export { CommunicationHistory, type CommunicationHistoryProps } from './communication-history.tsx'
