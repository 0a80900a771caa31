/*
 * Keeps the assistant's records in memory for all owners and joins the parts that work on them. A
 * message enters through `say`, which stores it in a chat, queues an execution and hands that to
 * the turns, so the caller has its ids before the reply exists. Records are kept apart by
 * comparing owners on each lookup, while preferences and preparation are stored under the owner's
 * channel. Chats underlie most other parts and are therefore built first.
 */
import type { Context } from 'hono'
import { PosError, posNotFound } from '../contract.ts'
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
import { MailStore } from './mail-store.ts'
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
import { invalid } from './routes/common.ts'
import { Turns } from './turns.ts'
import { executionView } from './views.ts'
import { VoiceLine, type Voices } from './voice-line.ts'

/** Everything that the assistant's service keeps, and its work on it. */
export class Assistant {
  /**
   * Found by ids in lower case, as `attachment()` lowers the id it is asked for. An entry stored
   * under capitals would never be found.
   */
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
  /**
   * Holds the promise and not its outcome, so requests that arrive during the preparation wait for
   * the same one instead of filling the chats twice.
   */
  private readonly ready = new Map<string, Promise<void>>()
  /**
   * One counter for projects and files together: a first project gets 21 and a file added next
   * gets “22”.
   */
  private last = 20

  /**
   * The order matters. Several parts take `this.chats`, and `Turns` gets this object while mail,
   * automations, connections and voice are still unset, so its constructor mustn't read them.
   */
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
    // Looked up at each call, so a rule proposed in the course of a reply is the one revised next.
    // The list begins with the automation touched last; with none beyond drafting, `proposed`
    // gives null and `revise` does nothing.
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
    // Checked before anything is stored, so an unknown project throws without leaving an empty
    // chat. For an existing chat the project is checked but not changed.
    const project = projectId === undefined ? null : this.project(owner, projectId).id
    const place = chat ?? this.chats.create(owner, title || titleOf(body), mode, project)
    // The chat takes over the mode of its latest message. In the message itself `mode` is written
    // after `given`, which therefore can't replace it.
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
    // Gives undefined for another owner's attachment as for an unknown id, so a caller can't tell
    // the two apart.
    const attachment = this.attachments.get(id.toLowerCase())
    return attachment && sameOwner(attachment.owner, owner) ? attachment : undefined
  }

  project(owner: Owner, id: unknown): Project {
    // Only a number is looked up. The text “21” finds nothing and ends in the same error as a
    // foreign project, so ids from a path must be converted first.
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
    // The defaults are stored at the first reading. The caller gets the kept object itself, so
    // what it changes there lasts.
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
    // `find` returns the listed value, which spares a cast of the unknown input. Ordinary modes
    // pass at once; Developer Mode needs first the role and then a confirmation that hasn't run
    // out, and the last error differs so that the sender can confirm again.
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

/**
 * Up to 60 characters stay whole. Of a line of 80, the first 57 are kept, less trailing spaces,
 * and the ellipsis makes at most 58. A body of nothing but spaces becomes “New chat”.
 */
const titleOf = (body: string): string => {
  const line = body.trim().split('\n')[0] ?? ''
  return line.length > 60 ? `${line.slice(0, 57).trimEnd()}…` : line || 'New chat'
}
