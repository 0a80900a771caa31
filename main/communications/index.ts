// Mail that the assistant keeps for the business: what was received and sent, and the Outbox.
export { registerCommunications } from './register.ts'
