/*
 * Assembles the assistant client as one flat object from groups of methods that are written apart
 * by subject. The groups work over a single transport, built here from the given services, so a
 * call from one group goes out the same way as a call from another. Two groups also share the
 * record of uploads. Nothing is requested while the client is being built.
 */
import { approvalVoiceMethods } from './client/approval-voice.ts'
import { attachmentMethods, Uploads } from './client/attachments.ts'
import { backgroundMethods } from './client/background.ts'
import { chatMethods } from './client/chats.ts'
import { connectionMethods } from './client/connections.ts'
import { customizationMethods } from './client/customizations.ts'
import { desktopActionMethods } from './client/desktop-actions.ts'
import { documentWorkMethods } from './client/document-work.ts'
import { eventMethods } from './client/events.ts'
import { jobMethods } from './client/jobs.ts'
import { liveVoiceMethods } from './client/live-voice.ts'
import { mailMethods } from './client/mail.ts'
import { memoryMethods } from './client/memories.ts'
import { productDescriptionMethods } from './client/product-descriptions.ts'
import { projectMethods } from './client/projects.ts'
import { settingsMethods } from './client/settings.ts'
import { speechMethods } from './client/speech.ts'
import { type AssistantServices, AssistantTransport } from './client/transport.ts'
import { turnMethods } from './client/turns.ts'

/**
 * The one client of the assistant service. Each method takes the session that it acts for, checks its arguments, makes
 * one request and answers a checked record; between calls it keeps only what was left unanswered. Its failures are `VynAiUnavailableError`s.
 */
export const createVynAiService = (services: AssistantServices) => {
  const transport = new AssistantTransport(services)
  // Projects and attachments get the same instance, so that what one group notes about an upload
  // is there for the other. Two instances would split that record.
  const uploads = new Uploads()
  // Later spreads win: a method name used in two groups would silently come from the lower one, so
  // names must differ across groups.
  return {
    ...chatMethods(transport),
    ...eventMethods(transport),
    ...turnMethods(transport),
    ...jobMethods(transport),
    ...speechMethods(transport),
    ...settingsMethods(transport),
    ...projectMethods(transport, uploads),
    ...attachmentMethods(transport, uploads),
    ...documentWorkMethods(transport),
    ...mailMethods(transport),
    ...memoryMethods(transport),
    ...productDescriptionMethods(transport),
    ...customizationMethods(transport),
    ...connectionMethods(transport),
    ...approvalVoiceMethods(transport),
    ...liveVoiceMethods(transport),
    ...desktopActionMethods(transport),
    ...backgroundMethods(transport),
  }
}

/**
 * Derived from the factory, so a method added to a group appears here by itself.
 */
export type VynAiService = ReturnType<typeof createVynAiService>
