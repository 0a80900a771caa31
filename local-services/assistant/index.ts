// The assistant's service, below the POS API at /vyn-ai. Its answers are real: skills compute them from the business.
//
// Tests sign in as usual and write to POST /vyn-ai/chats/messages, or let `switches.say('mara', 'Who owes us money?')`
// do it as from another device. Answers come as frames on the person's live channel and stand in the transcript.
//
//   switches.setAssistant({ pace: 0 })                            // answers at once
//   switches.setAssistant({ working: false })                     // requests stay in the queue until it is true
//   switches.setAssistant({ loseEvents: 2 })                      // a gap that only a replay closes; also repeatEvents
//   switches.setAssistant({ replayReset: 'history_unavailable' }) // the next replay gives the chat's state instead
//   switches.setAssistant({ transcriptLag: 500 })                 // the transcript is behind the events
//   switches.setAssistant({ nextTurn: { failure: 'tool_timeout' } })
//   switches.setAssistant({ hears: ['approve', 'confirm approval'] })          // what the person says aloud, also in
//                                                                              // live conversations (live-voice.ts)
//   switches.fault({ path: '/vyn-ai/chats/messages', drop: 'after' })          // accepted, but nobody hears of it
//   switches.fault({ path: '/vyn-ai/automation-settings', delay: 60_000 })     // a pause that nobody confirms
//   switches.fault({ path: '/vyn-ai/chats', status: 403, code: 'DEVICE_MISMATCH' })
//   switches.pushToAssistant('mara', 'vyn-ai.event', frame)       // any frame, sound or not
//   switches.decideDocuments('mara', true)                        // approves what “Submit it” waits for
//   switches.breakLiveConnections()
//   switches.requests()                                           // with idempotency keys and times
//
// A new skill is a file in skills/ and a line in skills/index.ts; further routes are a file in routes/ and a line below.

import { Hono, type MiddlewareHandler } from 'hono'
import { PosError } from '../contract.ts'
import { idempotent } from '../pos/idempotency.ts'
import type { SignedInEnv } from '../pos/sessions.ts'
import type { Assistant } from './assistant.ts'
import { backgroundRoutes } from './routes/background.ts'
import { chatRoutes } from './routes/chats.ts'
import { connectionRoutes } from './routes/connections.ts'
import { customizationRoutes } from './routes/customizations.ts'
import { desktopActionRoutes, desktopDeviceRoutes } from './routes/desktop-actions.ts'
import { documentWorkRoutes } from './routes/document-work.ts'
import { fileRoutes, projectRoutes } from './routes/files.ts'
import { jobRoutes } from './routes/jobs.ts'
import { mailRoutes } from './routes/mail.ts'
import { memoryRoutes } from './routes/memories.ts'
import { preferenceRoutes } from './routes/preferences.ts'
import { productDescriptionRoutes } from './routes/product-descriptions.ts'
import { turnRoutes } from './routes/turns.ts'
import { voiceRoutes } from './routes/voice.ts'

export { Assistant } from './assistant.ts'
export { mailFaults } from './connections.ts'
export { spokenQuestions } from './live-voice.ts'
export { ownerIn, ownersOf } from './owners.ts'
export type { Owner } from './records.ts'
export { channelOf } from './records.ts'
export { connectionPages } from './routes/connections.ts'
export type { Voices } from './voice-line.ts'

const asksForJson: MiddlewareHandler = async (context, next) => {
  if (!context.req.header('accept')?.includes('application/json'))
    throw new PosError(406, 'NOT_ACCEPTABLE', 'The assistant answers in JSON.')
  await next()
}

export const assistantRoutes = (assistant: Assistant): Hono<SignedInEnv> => {
  const app = new Hono<SignedInEnv>()
  const { posApiPath } = assistant.world.options
  app.use(asksForJson)
  app.use(async (context, next) => {
    await assistant.prepare(context.get('owner'))
    await next()
  })
  memoryRoutes(app, assistant)
  desktopDeviceRoutes(app, assistant)
  app.use(idempotent())
  chatRoutes(app, assistant, posApiPath)
  turnRoutes(app, assistant)
  jobRoutes(app, assistant)
  fileRoutes(app, assistant, posApiPath)
  projectRoutes(app, assistant)
  preferenceRoutes(app, assistant)
  documentWorkRoutes(app, assistant)
  desktopActionRoutes(app, assistant)
  customizationRoutes(app, assistant)
  connectionRoutes(app, assistant)
  mailRoutes(app, assistant)
  productDescriptionRoutes(app, assistant)
  voiceRoutes(app, assistant)
  backgroundRoutes(app, assistant)
  return app
}
