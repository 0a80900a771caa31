/*
 * Adds the routes with which signed-in people handle their own account. The handlers take the
 * session, account and business from the context, so whatever puts these there must run first.
 * Deleting an account takes two calls in order: the password route sets a deadline on the session,
 * and the deletion route refuses unless that deadline is still ahead. Recorded deletions live in a
 * map shared by the two deletion routes, and `policy` builds the answer of both from it.
 */
import { randomUUID } from 'node:crypto'
import type { Hono, MiddlewareHandler } from 'hono'
import { type Account, may, PosError, posData, posInvalid } from '../contract.ts'
import type { Person } from '../people.ts'
import { inSeconds, sameText, timeText } from '../secrets.ts'
import type { World } from '../world.ts'
import { readBody, readText } from './request.ts'
import type { PosSessions, SignedInEnv } from './sessions.ts'

/**
 * Used for the session's deadline and for the answer alike, so that the client is told the time
 * that really applies.
 */
const CONFIRMED_SECONDS = 600
const GRACE_DAYS = 30

/**
 * `at` is in milliseconds since the epoch, and `reason` is null when none was given.
 */
interface Deletion {
  id: string
  at: number
  reason: string | null
}

/**
 * The stronger right is asked first, so an account with both permissions gets `read_write_all`.
 */
const documentsOf = (account: Account): string => {
  if (may(account, 'documents.manage')) return 'read_write_all'
  return may(account, 'documents.view') ? 'read_only' : 'unavailable'
}

/** What a signed-in person's own account offers: its data at the start, the end of the session, its deletion. */
export const accountRoutes = (
  api: Hono<SignedInEnv>,
  world: World,
  sessions: PosSessions,
  once: MiddlewareHandler,
): void => {
  api.post('/auth/logout', context => {
    sessions.close(context.get('session'))
    return context.json(posData({}))
  })

  // Kept under the person object, so there is at most one deletion for each person. The map is
  // made when the routes are added and is empty again if they are added anew.
  const deletions = new Map<Person, Deletion>()

  // `locations` lists only places of the current business, whereas `permitted_location_ids`
  // carries the account's whole list and can name places of its other companies too.
  api.get('/bootstrap', context => {
    const account = context.get('account')
    const business = context.get('business')
    return context.json(
      posData({
        user: {
          id: account.id,
          business_id: business.id,
          email: account.email,
          username: account.username,
          display_name: account.fullName,
          roles: account.roles,
          permissions: account.permissions,
          permitted_location_ids: account.locationIds,
        },
        business: { id: business.id, name: business.name, currency: { code: business.currency }, logo_url: null },
        locations: business.locations
          .filter(location => account.locationIds.includes(location.id))
          .map(({ id, name, code }) => ({ id, name, code })),
        capabilities: { documents: documentsOf(account) },
      }),
    )
  })

  api.post('/auth/reauthenticate/password', async context => {
    if (!sameText(readText(await readBody(context, 'password'), 'password'), world.options.password))
      throw new PosError(401, 'REAUTHENTICATION_FAILED', 'Your identity could not be confirmed.', {
        password: ['The password is incorrect.'],
      })
    // The confirmation belongs to this session alone; the same person signed in elsewhere has to
    // confirm there as well.
    context.get('session').confirmedUntil = inSeconds(CONFIRMED_SECONDS)
    return context.json(
      posData({
        reauthentication_required: false,
        method: 'password',
        reauthentication_expires_in: CONFIRMED_SECONDS,
      }),
    )
  })

  // An owner's account goes with the business after a time of grace, anybody else's at once and alone.
  const policy = (person: Person, businessName: string) => {
    // Only the role at the POS decides this; the roles at the workspaces play no part.
    const owner = person.pos.roles.includes('Owner')
    const deletion = deletions.get(person)
    // Undefined while nothing is requested. Otherwise 30 days, or 2,592,000,000 milliseconds, are
    // added to the time of the request; the result is shown for owners only.
    const due = deletion && deletion.at + GRACE_DAYS * 24 * 60 * 60 * 1000
    return {
      capabilities: {
        request_supported: true,
        scope: owner ? 'business' : 'individual',
        title: owner ? 'Delete your business' : 'Delete your account',
        summary: owner
          ? `${businessName} and everything in it will be deleted after ${GRACE_DAYS} days.`
          : 'Your personal account will be deleted. The business keeps its records.',
        action_label: owner ? 'Schedule deletion' : 'Delete account',
        deletes_personal_account: true,
        deletes_business: owner,
        immediate_deletion: !owner,
        grace_period_days: owner ? GRACE_DAYS : 0,
        confirmation_phrase: owner ? `DELETE ${businessName}` : 'DELETE MY ACCOUNT',
        cancellation: owner ? 'email_link' : 'none',
        ...(owner
          ? {}
          : { shared_business_records: 'retained', personal_profile: 'anonymized', access_revocation: 'immediate' }),
      },
      request: deletion
        ? {
            id: deletion.id,
            scope: owner ? 'business' : 'individual',
            status: owner ? 'scheduled' : 'completed',
            requested_at: timeText(deletion.at),
            scheduled_for: owner && due ? timeText(due) : null,
            completed_at: owner ? null : timeText(deletion.at),
            days_remaining: owner ? GRACE_DAYS : 0,
            reason: deletion.reason,
            reason_supplied: deletion.reason !== null,
          }
        : null,
      subscription_management: { external_subscription_may_continue: false, platforms: [], message: null },
    }
  }

  api.get('/account/deletion-request', context => {
    const { person } = context.get('session')
    return context.json(posData(policy(person, context.get('business').name)))
  })

  api.post('/account/deletion-request', once, async context => {
    const session = context.get('session')
    const { person } = session
    const businessName = context.get('business').name
    const body = await readBody(context, 'confirmation', 'reason')
    // Asked here for the phrase and the scope. It is asked again at the end, because only then
    // does it include the request just recorded.
    const { capabilities } = policy(person, businessName)
    // A confirmation that ends at this very millisecond is already over. This comes before the
    // look at the phrase, so an unconfirmed person hears of that first.
    if (session.confirmedUntil <= Date.now())
      throw new PosError(403, 'REAUTHENTICATION_REQUIRED', 'Confirm your identity before deleting this account.')
    // Capitals and spaces count: the owner of a business called Acme must send `DELETE Acme`, and
    // anybody else `DELETE MY ACCOUNT`.
    if (body.confirmation !== capabilities.confirmation_phrase)
      throw posInvalid({ confirmation: ['The confirmation phrase does not match.'] })
    // The default covers an absent reason, and an explicit null means the same. A text of 500
    // characters passes and one of 501 is refused.
    const { reason = null } = body
    if (reason !== null && (typeof reason !== 'string' || reason.length > 500))
      throw posInvalid({ reason: ['The reason is too long.'] })

    // A repeated request keeps the first one's id, time and reason, so the grace period does not
    // start again; `created` then says false.
    const created = !deletions.has(person)
    if (created) deletions.set(person, { id: randomUUID(), at: Date.now(), reason })
    const revoked = capabilities.immediate_deletion
    // Owners keep their sessions during the time of grace. The answer can still be built
    // afterwards, as the person and the business name were read beforehand.
    if (revoked) sessions.remove(person)
    return context.json(posData({ ...policy(person, businessName), created, access_revoked: revoked }))
  })
}
