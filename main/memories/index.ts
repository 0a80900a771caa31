// What the assistant remembers of the signed-in user and their business.
export { registerVynAiMemoryIpc } from './register.ts'
