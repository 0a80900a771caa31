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

import { type Context, Hono, type MiddlewareHandler } from 'hono'
import { PosError, posNotFound } from '../contract.ts'
import { idempotent } from '../pos/idempotency.ts'
import type { SignedInEnv } from '../pos/sessions.ts'
import type { World } from '../world.ts'
import { Automations } from './automations/automations.ts'
import { prepareAutomations } from './automations/beginning.ts'
import type { Rule } from './automations/rule.ts'
import { prepareChats } from './beginning.ts'
import { Chats, now, type Publish, sameOwner } from './chats.ts'
import { Clarifications } from './clarifications.ts'
import { Connections } from './connections.ts'
import { DesktopActions } from './desktop-actions.ts'
import { DocumentWorks } from './document-works.ts'
import { Jobs } from './jobs.ts'
import type { Voices } from './live-voice.ts'
import { MailStore } from './mail.ts'
import { Memories } from './memories.ts'
import {
  type Attachment,
  type Chat,
  channelOf,
  type Message,
  type Owner,
  type PermissionMode,
  type Preferences,
  type Project,
  type ProjectFile,
  permissionModes,
} from './records.ts'
import { backgroundRoutes } from './routes/background.ts'
import { chatRoutes } from './routes/chats.ts'
import { invalid } from './routes/common.ts'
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
import { Turns } from './turns.ts'
import { executionView } from './views.ts'
import { VoiceLine } from './voice-line.ts'

export { mailFaults } from './connections.ts'
export { spokenQuestions, type Voices } from './live-voice.ts'
export { ownerIn, ownersOf } from './owners.ts'
export type { Owner } from './records.ts'
export { channelOf } from './records.ts'
export { connectionPages } from './routes/connections.ts'

export class Assistant {
  readonly attachments = new Map<string, Attachment>()
  readonly projects = new Map<number, Project>()
  readonly chats: Chats
  readonly jobs: Jobs
  readonly turns: Turns
  readonly works: DocumentWorks
  readonly desktop: DesktopActions
  readonly mail: MailStore
  readonly automations: Automations
  readonly connections: Connections
  readonly clarifications: Clarifications
  readonly memories = new Memories()
  readonly voice: VoiceLine
  private readonly wishes = new Map<string, Preferences>()
  private readonly ready = new Map<string, Promise<void>>()
  private last = 20

  constructor(
    readonly world: World,
    publish: Publish,
    readonly voices: Voices,
  ) {
    this.chats = new Chats(publish, this.conditions)
    this.clarifications = new Clarifications(this.chats)
    this.jobs = new Jobs(this.chats, this.conditions)
    this.works = new DocumentWorks(this.chats)
    this.desktop = new DesktopActions(this.chats)
    this.turns = new Turns(world, this, publish)
    this.mail = new MailStore(world)
    this.automations = new Automations(world, publish)
    this.connections = new Connections(world, publish)
    this.voice = new VoiceLine(world.options.posSite)
  }

  get conditions() {
    return this.world.assistant
  }

  /** Everybody finds a few chats at first. */
  prepare(owner: Owner): Promise<void> {
    const key = channelOf(owner)
    const known = this.ready.get(key)
    if (known) return known
    const prepared = prepareChats(this, owner)
    this.ready.set(key, prepared)
    const account = this.world.account(owner.person, owner.service)
    prepareAutomations(this.automations, account, owner)
    this.connections.prepare(owner, account)
    return prepared
  }

  /** What a reply may do with the owner's automations. */
  automationsFor(owner: Owner) {
    const latest = () => this.automations.of(owner).find(({ state }) => state !== 'drafting')
    return {
      proposed: () => latest()?.rule ?? null,
      propose: (rule: Rule) => void this.automations.propose(owner, rule),
      revise: (rule: Rule) => {
        const automation = latest()
        if (automation) this.automations.revise(automation, rule)
      },
    }
  }

  /** Keeps an owner's message and begins to work on it. */
  say(
    owner: Owner,
    chat: Chat | null,
    body: string,
    mode: PermissionMode = 'auto',
    given: Partial<Message> = {},
    title = '',
    projectId?: unknown,
  ) {
    const project = projectId === undefined ? null : this.project(owner, projectId).id
    const place = chat ?? this.chats.create(owner, title || titleOf(body), mode, project)
    place.mode = mode
    const message = this.chats.say(place, 'owner', body, { ...given, mode })
    const execution = this.chats.enqueue(message)
    this.turns.begin(place, execution)
    return {
      chat_id: place.id,
      message_id: message.id,
      permission_mode: mode,
      ...executionView({ ...place, execution }),
    }
  }

  attachment(owner: Owner, id: string): Attachment | undefined {
    const attachment = this.attachments.get(id.toLowerCase())
    return attachment && sameOwner(attachment.owner, owner) ? attachment : undefined
  }

  project(owner: Owner, id: unknown): Project {
    const project = typeof id === 'number' ? this.projects.get(id) : undefined
    if (!project || !sameOwner(project.owner, owner)) throw posNotFound('project')
    return project
  }

  projectsOf(owner: Owner): Project[] {
    return [...this.projects.values()].filter(project => sameOwner(project.owner, owner))
  }

  newProject(owner: Owner, name: string, description = '', instructions = ''): Project {
    const at = now()
    const project = { id: ++this.last, owner, name, description, instructions, files: [], createdAt: at, updatedAt: at }
    this.projects.set(project.id, project)
    return project
  }

  addFile(project: Project, attachment: Attachment): ProjectFile {
    const file = { id: String(++this.last), attachment, at: now() }
    project.files.push(file)
    project.updatedAt = file.at
    return file
  }

  preferences(owner: Owner): Preferences {
    const key = channelOf(owner)
    const preferences = this.wishes.get(key) ?? {
      standing_prompt: '',
      persona: 'general',
      read_aloud_mode: 'summary',
      show_token_usage: true,
    }
    this.wishes.set(key, preferences)
    return preferences
  }

  /** Developer Mode is for a workspace's administrators. */
  mayDevelop({ person, service }: Owner): boolean {
    return service === 'erpnext' && this.world.account(person, service).roles.includes('System Manager')
  }

  /** The mode that a message asks for, if its sender may use it now. */
  mode(context: Context<SignedInEnv>, asked: unknown): PermissionMode {
    const mode = permissionModes.find(one => one === asked)
    if (!mode) throw invalid('permission_mode', 'The permission mode is invalid.')
    if (mode !== 'developer-mode') return mode
    if (!this.mayDevelop(context.get('owner'))) throw invalid('permission_mode', 'Developer Mode is not available.')
    if (context.get('session').confirmedUntil > Date.now()) return mode
    throw new PosError(
      422,
      'ENTERPRISE_ASSERTION_STALE',
      'Developer Mode needs a fresh Enterprise administrator assertion.',
    )
  }

  end(): void {
    this.turns.end()
    this.jobs.end()
    this.automations.end()
  }
}

const titleOf = (body: string): string => {
  const line = body.trim().split('\n')[0] ?? ''
  return line.length > 60 ? `${line.slice(0, 57).trimEnd()}…` : line || 'New chat'
}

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
