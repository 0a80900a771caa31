/*
 * Registers the requests that lead an account deletion from loading its workflow, through an
 * identity check, to the final submit. Input readers check the last two before one shared
 * AccountDeletion instance handles them. That instance keeps two things in memory: the workflow
 * loaded last, and a deadline for each session record whose user has confirmed who they are. A
 * submit needs both, so load and an identity check must come first. Loading, the password check
 * and the submit run through the broker's renewing, while the browser check makes a separate
 * sign-in and publishes its session in place of the active one.
 */
import {
  type AccountDeletionIdentityCheck,
  type AccountDeletionReauthentication,
  type AccountDeletionResult,
  type AccountDeletionSubmitInput,
  type AccountDeletionWorkflow,
  accountDeletionLimits,
} from '../../shared/account-deletion.ts'
import { fields, hasOnlyKeys, isRecord, read, UUID_V4_PATTERN, z } from '../../shared/checks.ts'
import { KnownFailure } from '../../shared/failures.ts'
import type { BrowserProvider } from '../../shared/session.ts'
import {
  assertAuthProviderEnabled,
  type Clock,
  type ConfigReader,
  type Http,
  noInput,
  OAUTH_AUTH_PROVIDERS,
  type Requests,
} from '../core/index.ts'
import {
  type DesktopSession,
  hasSameAccountDeletionIdentity,
  isNativeVyn,
  SessionExpiredError,
} from '../identity/index.ts'
import { type AuthService, SessionEndedError } from '../sign-in/index.ts'
import { AccountDeletionService, notNative } from './account-deletion-service.ts'
import type { SessionBroker } from './broker.ts'

/**
 * Both are in milliseconds. Ten minutes is a ceiling on what the password answer grants, while
 * five minutes is the whole span given after a browser check.
 */
const LONGEST_PASSWORD_CONFIRMATION = 600_000
const BROWSER_CONFIRMATION = 300_000

const providerNames: Record<BrowserProvider, string> = { google: 'Google', apple: 'Apple' }

interface AccountDeletionServices {
  auth: Pick<AuthService, 'beginOAuth'>
  config: ConfigReader
  http: Http
  clock: Clock
}

/**
 * Unknown keys are refused. The confirmation is checked here for its length alone, and the reason
 * may be missing or empty.
 */
const submitInput = z.strictObject({
  workflowId: z.string().regex(UUID_V4_PATTERN),
  confirmation: z.string().min(1).max(accountDeletionLimits.confirmation),
  reason: z.string().max(accountDeletionLimits.reason).optional(),
})

const readSubmitInput = (input: unknown): AccountDeletionSubmitInput =>
  read(submitInput, input, 'The account-deletion request is invalid.')

/**
 * Builds a fresh object from the checked fields. A provider check may carry nothing but its
 * method, so { method: 'google', password: 'x' } is refused and the password is not silently
 * dropped.
 */
const readIdentityCheck = (input: unknown): AccountDeletionIdentityCheck => {
  const { method, password } = fields(input)
  if (!isRecord(input) || (method !== 'password' && method !== 'google' && method !== 'apple'))
    throw new Error('Choose a valid identity-check method.')
  if (method !== 'password') {
    if (!hasOnlyKeys(input, ['method'])) throw new Error('The provider identity check is invalid.')
    return { method }
  }
  if (!hasOnlyKeys(input, ['method', 'password'])) throw new Error('The password identity check is invalid.')
  // The password is not trimmed, so leading and trailing spaces count towards its length and are
  // passed on.
  if (typeof password !== 'string' || password === '' || password.length > accountDeletionLimits.password)
    throw new Error('Enter your current Vyn password.')
  return { method, password }
}

/** From reading what deletion means, by a proof of who is asking, to the request itself. */
class AccountDeletion {
  private readonly service: AccountDeletionService
  /** The last one that was read, and the stretch of being signed in that it belongs to. */
  private workflow: { id: string; generation: number } | null = null
  /** Until when a session record counts as confirmed. A renewed session is another record. */
  private confirmed = new WeakMap<DesktopSession, number>()

  constructor(
    private readonly broker: SessionBroker,
    private readonly outside: AccountDeletionServices,
  ) {
    this.service = new AccountDeletionService(outside)
  }

  /**
   * The generation is taken before the wait. If someone else signs in while the workflow loads, it
   * is stored under the earlier generation and submit refuses it.
   */
  async load(): Promise<AccountDeletionWorkflow> {
    const { generation } = this.broker
    const workflow = await this.withAccountDeletionSession(session => this.service.load(session))
    this.workflow = { id: workflow.workflowId, generation }
    return workflow
  }

  reauthenticate(check: AccountDeletionIdentityCheck): Promise<AccountDeletionReauthentication> {
    return check.method === 'password' ? this.byPassword(check.password) : this.byBrowser(check.method)
  }

  async submit(input: AccountDeletionSubmitInput): Promise<AccountDeletionResult> {
    const { broker } = this
    const { generation } = broker
    // Without a loaded workflow the left side is undefined, which differs from every valid id, so
    // this also covers a submit that comes before a load or after a finished deletion.
    if (this.workflow?.id !== input.workflowId || this.workflow.generation !== generation)
      throw new Error('This account-deletion request is no longer available. Reopen it and try again.')
    const result = await this.withAccountDeletionSession(session => {
      // This check sits inside the operation because renewing may call it again with a renewed
      // record. Such a record has no entry, counts as 0 and needs a new confirmation. The deadline
      // itself is already too late: confirmed at 1_000_000 for 300_000, a submit passes at
      // 1_299_999 and fails at 1_300_000.
      if ((this.confirmed.get(session) ?? 0) <= this.outside.clock.now())
        throw new KnownFailure('identity', 'Confirm your identity again before deleting this account.')
      return this.service.submit(session, input)
    })
    // Reached only once the service has answered. After a failure the workflow and the
    // confirmation stay, so the user can try again until the deadline.
    this.workflow = null
    this.confirmed = new WeakMap()
    // The generation is compared again so that a sign-in made during the submit is not ended by
    // the result for the earlier one.
    if (result.accessRevoked && broker.generation === generation) await broker.expireSession()
    return result
  }

  private byPassword(password: string): Promise<AccountDeletionReauthentication> {
    return this.withAccountDeletionSession(async session => {
      const answer = await this.service.reauthenticatePassword(session, password)
      // The answer counts in seconds: 120 gives 120_000 ms, while 900 would give 900_000 and is
      // cut to 600_000.
      const lifetime = Math.min(answer.expiresIn * 1_000, LONGEST_PASSWORD_CONFIRMATION)
      // The deadline belongs to the record that this run was given, which after a renewal is the
      // new one that submit will meet.
      this.confirmed.set(session, this.outside.clock.now() + lifetime)
      return answer
    })
  }

  /** A whole sign-in of its own, whose session then takes the place of the active one. */
  private async byBrowser(method: BrowserProvider): Promise<AccountDeletionReauthentication> {
    const { broker } = this
    const { auth, clock, config } = this.outside
    // Both checks come before the browser sign-in begins, so a disabled provider or a session of
    // another kind costs the user no round trip.
    assertAuthProviderEnabled(method, OAUTH_AUTH_PROVIDERS, config().authProviders)
    if (!broker.active || !isNativeVyn(broker.active)) throw notNative()
    const { generation } = broker
    const created = await auth.beginOAuth({ provider: method })
    // Read again after the wait, since a renewal may have put another record in place, and the
    // comparison and the publishing below need the current one.
    const { active } = broker
    // The user had minutes to sign out, or in as someone else. A renewal alone leaves the generation as it was.
    if (!active || broker.generation !== generation) {
      await broker.discard(created)
      throw new SessionEndedError()
    }
    if (!hasSameAccountDeletionIdentity(active, created)) {
      // A different account ends both sessions, the active one and the new one. The message is
      // thrown once all three steps are done.
      await Promise.all([broker.expireSession(), broker.discard(created), broker.clearDashboards(created)])
      const name = providerNames[method]
      throw new Error(`Choose the ${name} account already linked to this Vyn account. You have been signed out safely.`)
    }
    broker.publishRenewedSession(active, created)
    // Nobody holds the earlier sign-in any more.
    void broker.discard(active)
    // The confirmation goes to the new record, because that is the one a following submit runs
    // with.
    this.confirmed.set(created, clock.now() + BROWSER_CONFIRMATION)
    return { reauthenticated: true, method }
  }

  /**
   * The operation can run twice, the second time with a renewed session, so it must use the
   * session it is handed and not one captured outside.
   */
  private async withAccountDeletionSession<T>(operation: (session: DesktopSession) => Promise<T>): Promise<T> {
    const { broker } = this
    if (!broker.active) throw new SessionExpiredError()
    return broker.renewing(broker.active, operation)
  }
}

export const registerAccountDeletion = (
  requests: Requests,
  broker: SessionBroker,
  services: AccountDeletionServices,
): void => {
  const deletion = new AccountDeletion(broker, services)
  requests.handle('accountDeletionLoad', noInput, () => deletion.load())
  requests.handle('accountDeletionReauthenticate', readIdentityCheck, check => deletion.reauthenticate(check))
  requests.handle('accountDeletionSubmit', readSubmitInput, input => deletion.submit(input))
}
