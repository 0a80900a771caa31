/*
 * Carries a sign-in over the wait between the server's demand for a code and the user's answer. A
 * checked server challenge is filed under a random handle, and verifying, resending and cancelling
 * find it by that handle. An accepted code turns the challenge into tokens, which go on to
 * `signIn`; a resend can change the method and sets a new expiry. The records live in memory only,
 * so none survives a restart.
 */
import {
  allDifferent,
  boundedPositiveInteger,
  type Fields,
  fields,
  hasControlCharacters,
  UUID_V4_PATTERN,
  z,
} from '../../shared/checks.ts'
import type { TwoFactorChallenge, TwoFactorMethod } from '../../shared/session.ts'
import type { Clock } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { VynApiError } from './auth-failures.ts'
import { loginText, matching, TWO_FACTOR_METHODS, VYN_SECRET_PATTERN } from './session-rules.ts'
import type { VynClient } from './vyn-client.ts'
import type { VynSessions } from './vyn-sessions.ts'
import { parseVynTokens } from './vyn-tokens.ts'

/**
 * Counts the newcomer: pruning leaves at most 4, and the one then added makes 5.
 */
const MAXIMUM_CHALLENGES = 5
const MAXIMUM_LIFETIME_SECONDS = 3_600

interface ChallengeRecord {
  /** The server's own token; the screens only ever hold the handle. */
  challengeToken: string
  method: TwoFactorMethod
  methods: TwoFactorChallenge['methods']
  expiresAt: string
  /**
   * True while a code is with the server. `idleChallenge` then refuses a second code or a resend
   * for the same handle.
   */
  verifying: boolean
}

/**
 * Ids must differ because a method is later looked up by its id, and `find` would only ever reach
 * the first of two.
 */
const methodsSchema = z
  .array(
    z.object({
      id: z.enum(TWO_FACTOR_METHODS),
      target: z
        .string()
        .max(191)
        .refine(target => !hasControlCharacters(target)),
    }),
  )
  .min(1)
  .max(4)
  .refine(methods => allDifferent(methods.map(({ id }) => id)))

const invalidChallenge = () => new VynApiError('Vyn returned an invalid verification challenge.')

/**
 * Picks the fields one by one: spreading the record would hand the server's token to the screens.
 */
const publicView = (handle: string, { method, methods, expiresAt }: ChallengeRecord): TwoFactorChallenge => ({
  handle,
  method,
  methods,
  expiresAt,
})

interface TwoFactorDependencies {
  client: VynClient
  sessions: Pick<VynSessions, 'signIn'>
  clock: Clock
  randomId(): string
}

/** The verification codes that signing in waits for. */
export class TwoFactorSignIn {
  private readonly twoFactorChallenges = new Map<string, ChallengeRecord>()

  constructor(private readonly outside: TwoFactorDependencies) {}

  rememberTwoFactor(data: Fields): TwoFactorChallenge {
    this.pruneTwoFactor()
    const challengeToken = matching(data.challenge_token, 128, VYN_SECRET_PATTERN)
    const methods = methodsSchema.safeParse(data.methods).data
    // The announced method must be among those offered, otherwise this is undefined and the whole
    // challenge is refused.
    const method = methods?.find(({ id }) => id === data.method)?.id
    const expiresAt = this.expiry(data)
    if (!challengeToken || !methods || !method || !expiresAt) throw invalidChallenge()
    const record = { challengeToken, method, methods, expiresAt, verifying: false }
    const handle = this.outside.randomId()
    this.twoFactorChallenges.set(handle, record)
    return publicView(handle, record)
  }

  async verifyTwoFactor(input: unknown): Promise<DesktopSession> {
    const { handle, code } = fields(input)
    const [key, record] = this.idleChallenge(handle)
    const label = 'Verification code'
    const typed = loginText(code, label, 32, true)
    if (typed.length < 6) throw new Error(`${label} is invalid.`)
    // Set before the first `await`, so a second call made meanwhile already sees it. The checks
    // above come first, and a mistyped code leaves the challenge idle.
    record.verifying = true
    try {
      const body = { challenge_token: record.challengeToken, code: typed }
      const data = await this.outside.client.vynPost('/auth/two-factor', body)
      const tokens = parseVynTokens(data, this.outside.clock.now())
      // Only usable tokens end the challenge; after a refused code or a lost connection the same
      // handle can be tried again.
      this.twoFactorChallenges.delete(key)
      return await this.outside.sessions.signIn(tokens, 'vyn', 'password')
    } finally {
      record.verifying = false
    }
  }

  async resendTwoFactor(input: unknown): Promise<TwoFactorChallenge> {
    const request = fields(input)
    const [handle, record] = this.idleChallenge(request.handle)
    // Without a wish of its own, a request repeats the method used last.
    const wanted = request.method ?? record.method
    const method = record.methods.find(({ id }) => id === wanted)?.id
    if (!method) throw new Error('That verification method is not available.')
    const body = { challenge_token: record.challengeToken, method }
    const data = await this.outside.client.vynPost('/auth/two-factor/resend', body)
    const expiresAt = this.expiry(data)
    // The answer must confirm the same token and the wanted method. The record changes only after
    // that, so a failed resend leaves the old method and expiry standing.
    if (data.challenge_token !== record.challengeToken || data.method !== method || !expiresAt) throw invalidChallenge()
    record.method = method
    record.expiresAt = expiresAt
    return publicView(handle, record)
  }

  cancelTwoFactor(handle: unknown): void {
    if (typeof handle === 'string') this.twoFactorChallenges.delete(handle)
  }

  forgetAll(): void {
    this.twoFactorChallenges.clear()
  }

  private idleChallenge(handle: unknown): [string, ChallengeRecord] {
    const known = typeof handle === 'string' && UUID_V4_PATTERN.test(handle) ? handle : ''
    const record = this.twoFactorChallenges.get(known)
    if (!record) throw new Error('This verification challenge is no longer available.')
    if (this.isOver(record)) {
      this.twoFactorChallenges.delete(known)
      throw new Error('This verification challenge has expired. Sign in again.')
    }
    if (record.verifying) throw new Error('This verification challenge is already being processed.')
    return [known, record]
  }

  private expiry({ expires_in }: Fields): string | null {
    const seconds = boundedPositiveInteger(expires_in, MAXIMUM_LIFETIME_SECONDS)
    // With the clock at 12:00:00 UTC, 600 seconds give 12:10:00 as an ISO string; a zero means no
    // usable lifetime.
    return seconds === 0 ? null : new Date(this.outside.clock.now() + seconds * 1_000).toISOString()
  }

  private isOver({ expiresAt }: ChallengeRecord): boolean {
    return Date.parse(expiresAt) <= this.outside.clock.now()
  }

  private pruneTwoFactor(): void {
    const challenges = this.twoFactorChallenges
    for (const [handle, record] of challenges) if (this.isOver(record)) challenges.delete(handle)
    // A Map yields its keys in the order they were added, so the oldest go first, until 4 are
    // left.
    for (const handle of challenges.keys()) if (challenges.size >= MAXIMUM_CHALLENGES) challenges.delete(handle)
  }
}
