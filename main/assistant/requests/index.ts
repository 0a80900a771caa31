/*
 * Puts the assistant's requests in place by handing one services object to each area's register
 * function in turn. An area joins by an import and a call here; without that call its requests are
 * never registered, even though its readers and handlers exist.
 */
import { registerAttachments } from './attachments.ts'
import { registerChats } from './chats.ts'
import { registerConnections } from './connections.ts'
import { registerCustomizations } from './customizations.ts'
import { registerDocumentWork } from './document-work.ts'
import { registerProductDescriptions } from './product-descriptions.ts'
import { registerProjects } from './projects.ts'
import { registerSend } from './send.ts'
import type { AssistantRequestServices } from './session.ts'
import { registerSettings } from './settings.ts'
import { registerTurns } from './turns.ts'

/** What the chat page asks: each request is checked, runs one method of the service's client, and keeps nothing. */
export const registerAssistant = (services: AssistantRequestServices): void => {
  registerChats(services)
  registerSend(services)
  registerTurns(services)
  registerDocumentWork(services)
  registerAttachments(services)
  registerSettings(services)
  registerProjects(services)
  registerProductDescriptions(services)
  registerCustomizations(services)
  registerConnections(services)
}
