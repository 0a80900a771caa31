import { randomUUID } from 'node:crypto'
import type { Business } from './business/business.ts'
import type { Account, Change, Permission } from './contract.ts'
import { accountOf, type Person, people } from './people.ts'
import { newSecret } from './secrets.ts'
import type { AssistantConditions, Fault, Lifetimes, RequestRecord } from './switches.ts'

export interface WorldOptions {
  /** The POS site: an origin without a path. */
  posSite: string
  posApiPath: string
  enterpriseDomain: string
  /** The workspaces that exist, each one label below the domain. */
  workspaces: readonly string[]
  deviceTokenPrefix: string
  /** Of every account. */
  password: string
  /** The code that passes every second factor. */
  code: string
}

/** A workspace vouches for its signed-in device with this, once. */
interface Assertion {
  email: string
  deviceUuid: string
  siteUrl: string
  expires: number
}

/** One live connection that has proven who it is. */
export interface Listener {
  service: Account['service']
  companyIds: readonly number[]
  receive(event: unknown): void
  /** The requests that wait for decisions have changed; nothing more is said of them. */
  wake?(event: unknown): void
}

const changeEvent = (change: Change, service: Account['service']) => ({
  schema_version: 1,
  id: randomUUID(),
  type: `${change.domain}.${change.action}`,
  doctype: change.doctype,
  document: service === 'pos' ? String(change.id) : change.key,
  domain: change.domain,
  action: change.action,
  invalidate: [change.domain, 'dashboard'],
  occurred_at: new Date().toISOString(),
})

/** What both services share and a reset starts anew. */
export class World {
  readonly faults: (Fault & { left: number })[] = []
  readonly requests: RequestRecord[] = []
  readonly lifetimes: Lifetimes = {
    posAccess: 60 * 60,
    workspaceDevice: 30 * 24 * 60 * 60,
  }
  readonly assistant: AssistantConditions = {
    pace: 1,
    working: true,
    loseEvents: 0,
    repeatEvents: 0,
    replayReset: null,
    transcriptLag: 0,
    nextTurn: null,
    hears: [],
    avatar: null,
  }
  /** The live connections that want to know of changes. */
  readonly listeners = new Set<Listener>()
  /** Parts of the services themselves that want to know, too. */
  readonly watchers = new Set<(change: Change) => void>()
  /** Whether live connections are let in. */
  liveConnections = true
  browserAccount: Person | null = people[0] ?? null

  private readonly withdrawn = new Map<Person, Set<string>>()
  private readonly assertions = new Map<string, Assertion>()

  constructor(
    readonly options: WorldOptions,
    readonly business: Business,
  ) {
    business.onChange(change => {
      for (const watch of this.watchers) watch(change)
      for (const listener of this.listeners)
        if (change.companyId === null || listener.companyIds.includes(change.companyId))
          listener.receive(changeEvent(change, listener.service))
    })
    business.onApprovals(companyId => {
      const occurred_at = new Date().toISOString()
      const event = { schema_version: 1, type: 'approval_inbox_changed', id: randomUUID(), occurred_at }
      for (const listener of this.listeners) if (listener.companyIds.includes(companyId)) listener.wake?.(event)
    })
  }

  /** By e-mail address or user name, in any case. */
  find(name: string): Person | undefined {
    const wanted = name.trim().toLowerCase()
    return people.find(person => [person.email, person.username].includes(wanted))
  }

  get(name: string): Person {
    const person = this.find(name)
    if (!person) throw new Error(`There is no account "${name}"`)
    return person
  }

  account(person: Person, service: Account['service']): Account {
    return accountOf(person, service, this.business.companies, this.withdrawn.get(person) ?? new Set())
  }

  setPermission(person: Person, permission: Permission, granted: boolean): void {
    const withdrawn = this.withdrawn.get(person) ?? new Set()
    if (granted) withdrawn.delete(permission)
    else withdrawn.add(permission)
    this.withdrawn.set(person, withdrawn)
  }

  issueAssertion(assertion: Assertion): string {
    const text = newSecret()
    this.assertions.set(text, assertion)
    return text
  }

  /** An assertion is good for one exchange, whatever comes of it. */
  takeAssertion(text: string): Assertion | null {
    const assertion = this.assertions.get(text)
    this.assertions.delete(text)
    return assertion && assertion.expires > Date.now() ? assertion : null
  }
}
