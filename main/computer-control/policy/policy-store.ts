/*
 * Holds one policy in memory, fills it once from policy.json under the given root, and writes the
 * whole of it back after a change. The methods that change something give update a function from
 * the current policy to the fields that differ. update waits for the first read, merges those
 * fields, passes the result through normalizePolicy, puts it in memory and then replaces the file.
 * current and hasGrant answer from memory without waiting, so before load has finished they see
 * the defaults.
 */
import { join } from 'node:path'
import {
  type AllowedApp,
  appKey,
  type ComputerControlGrant,
  type ComputerControlMode,
  type ComputerControlPolicy,
  type ComputerControlScope,
  findAllowedApp,
} from '../../../shared/computer-control/index.ts'
import { type Clock, errorText, type Log, StateFile } from '../../core/index.ts'
import { defaultPolicy, normalizePolicy, unexpired } from './policy.ts'

/**
 * Counted from the call of grant: one given at 08:00 ends at 20:00.
 */
const GRANT_MS = 12 * 60 * 60 * 1000

/** The chat of one account. */
type GrantedChat = Pick<ComputerControlGrant, 'account' | 'chat_id'>

/**
 * Without an app it matches whatever the chat was granted. The account has to match too, since a
 * chat_id alone does not tell two accounts apart. A grant holds the key of its app, so the name
 * asked about is turned into a key first.
 */
const isOf =
  ({ account, chat_id }: GrantedChat, app?: string) =>
  (grant: ComputerControlGrant): boolean =>
    grant.account === account && grant.chat_id === chat_id && (app === undefined || grant.app === appKey(app))

/**
 * What the person lets the assistant do on this computer. Every change holds at once, in memory; the operation rejects
 * when it could not be stored as well.
 */
export class PolicyStore {
  private readonly file: StateFile
  /**
   * Null until the first read is over, which is how current knows to answer with the defaults.
   */
  private policy: ComputerControlPolicy | null = null
  /**
   * Kept after it has finished, so that the file is read once for each store.
   */
  private loading: Promise<void> | null = null

  constructor(
    root: string,
    private readonly log: Log,
    private readonly clock: Pick<Clock, 'now'>,
  ) {
    this.file = new StateFile(join(root, 'policy.json'))
  }

  async load(): Promise<ComputerControlPolicy> {
    // Callers that come together share one read. A second one would put the file's content over
    // changes already made in memory.
    this.loading ??= this.read()
    await this.loading
    return this.current()
  }

  /** Allows nothing until the file has been read. */
  current(): ComputerControlPolicy {
    if (!this.policy) return defaultPolicy()
    // Expired grants leave memory here, at the next look. The file keeps them until a change is
    // written.
    this.policy = { ...this.policy, grants: unexpired(this.policy.grants, this.clock.now()) }
    return this.policy
  }

  setMode(mode: ComputerControlMode): Promise<ComputerControlPolicy> {
    return this.update(() => ({ mode }))
  }

  addApp(app: AllowedApp): Promise<ComputerControlPolicy> {
    const key = appKey(app.name)
    // An app with the same key is taken out first, so the new spelling wins and moves to the end
    // of the list.
    return this.update(({ apps }) => ({ apps: [...apps.filter(({ name }) => appKey(name) !== key), app] }))
  }

  /** Takes its grants away as well, in every chat. */
  removeApp(name: string): Promise<ComputerControlPolicy> {
    // Apps keep their name as given and need appKey for the comparison; grants hold the key
    // already.
    const key = appKey(name)
    return this.update(({ apps, grants }) => ({
      apps: apps.filter(app => appKey(app.name) !== key),
      grants: grants.filter(({ app }) => app !== key),
    }))
  }

  setCommand(commandId: string, enabled: boolean): Promise<ComputerControlPolicy> {
    // Taking the id out first means that enabling it twice leaves one entry, and disabling is just
    // the removal.
    return this.update(({ commands }) => ({
      commands: [...commands.filter(id => id !== commandId), ...(enabled ? [commandId] : [])],
    }))
  }

  grant({ account, chat_id }: GrantedChat, app: string, scope: ComputerControlScope): Promise<ComputerControlPolicy> {
    const isReplaced = isOf({ account, chat_id }, app)
    // Taken before update waits for the file, so that waiting does not lengthen the grant.
    const now = this.clock.now()
    const [granted_at, expires_at] = [now, now + GRANT_MS].map(time => new Date(time).toISOString()) as [string, string]
    return this.update(({ apps, grants }) => {
      // It may have been taken off the list in the same moment.
      if (!findAllowedApp(apps, app)) return {}
      // A new 'act' replaces both scopes this chat has for the app. A new 'observe' replaces only
      // an earlier 'observe': if 'act' is there it stays, and the chat then has two grants for the
      // app.
      const others = grants.filter(one => !isReplaced(one) || (scope !== 'act' && one.scope !== scope))
      return { grants: [...others, { account, chat_id, app: appKey(app), scope, granted_at, expires_at }] }
    })
  }

  hasGrant(chat: GrantedChat, app: string, scope: ComputerControlScope): boolean {
    const isMeant = isOf(chat, app)
    // 'act' includes 'observe', not the other way round. Going through current means that an
    // expired grant does not count.
    return this.current().grants.some(one => isMeant(one) && (one.scope === scope || one.scope === 'act'))
  }

  /** Takes back what was allowed for one chat, or for all. */
  revokeGrants(chat?: GrantedChat): Promise<ComputerControlPolicy> {
    const isMeant = chat ? isOf(chat) : () => true
    return this.update(({ grants }) => ({ grants: grants.filter(one => !isMeant(one)) }))
  }

  revokeGrant(chat: GrantedChat, app: string): Promise<ComputerControlPolicy> {
    const isMeant = isOf(chat, app)
    // Both scopes go, since isOf does not look at the scope.
    return this.update(({ grants }) => ({ grants: grants.filter(one => !isMeant(one)) }))
  }

  private async read(): Promise<void> {
    // Unreadable files and broken JSON are logged and leave value at null, which normalizePolicy
    // turns into the defaults. Loading therefore goes on with a policy that allows nothing.
    const stored = await this.file.read()
    let value: unknown = null
    try {
      if (stored.kind === 'unreadable') throw new Error(stored.reason)
      if (stored.kind === 'content') value = JSON.parse(stored.text)
    } catch (failure) {
      this.log('warn', 'Computer-control policy could not be read; starting from defaults', {
        message: errorText(failure),
      })
    }
    this.policy = normalizePolicy(value, this.clock.now())
  }

  private async update(
    change: (policy: ComputerControlPolicy) => Partial<ComputerControlPolicy>,
  ): Promise<ComputerControlPolicy> {
    await this.load()
    // As it is now: another change may have come while this one waited.
    const policy = this.current()
    // There is no await between reading the policy and setting it, so changes started together
    // build on each other instead of overwriting one another.
    const next = normalizePolicy({ ...policy, ...change(policy) }, this.clock.now())
    this.policy = next
    try {
      await this.file.exclusive(() => this.file.replace(`${JSON.stringify(next, null, 2)}\n`))
    } catch (failure) {
      this.log('error', 'Computer-control policy could not be saved', { message: errorText(failure) })
      // Memory is not rolled back. As each write holds the whole policy, the next one that
      // succeeds stores this change too.
      throw new Error('The setting holds until Orvanta ends, but it could not be saved.', { cause: failure })
    }
    return next
  }
}
