// The readers of what the POS service says of an account's deletion. The first field that is wrong gives the sentence.

import type {
  AccountDeletionCapabilities,
  AccountDeletionPolicy,
  AccountDeletionReceipt,
  AccountDeletionResult,
  AccountDeletionSubscriptionManagement,
} from '../../shared/account-deletion.ts'
import { compact, fields, isNonBlankText, read, z } from '../../shared/checks.ts'
import { absoluteExpiry } from '../sign-in/index.ts'

/**
 * The label completes the sentence that the user sees, so it has to name the field in plain words.
 */
const field = <S extends z.ZodType>(schema: S, value: unknown, label: string): z.output<S> =>
  read(schema, value, `Vyn returned an invalid account-deletion ${label}.`)

/**
 * Surrounding spaces are refused, not trimmed: " Delete" is no valid title.
 */
const text = (maximum: number) => z.string().refine(value => isNonBlankText(value, maximum) && value === value.trim())
const count = (maximum: number) => z.int().min(0).max(maximum)
/**
 * The string is passed on as it came; `absoluteExpiry` only judges it. A date without a time, such
 * as 2026-03-02, is refused. Null is accepted, but a missing field is not unless the caller adds
 * `optional`.
 */
const timestamp = z
  .string()
  .refine(value => absoluteExpiry(value) !== '')
  .nullable()
const scope = z.enum(['individual', 'business'])

const capabilities = (answer: unknown): AccountDeletionCapabilities => {
  const sent = fields(answer)
  // Read ahead of the object below, so an answer with no fields at all is reported by its
  // cancellation policy.
  const cancellation = field(z.enum(['none', 'email_link']), sent.cancellation, 'cancellation policy')
  // Each of these may be missing, but null or another word is refused, so that no unknown policy
  // is shown as a known one.
  const consequences = {
    sharedBusinessRecords: field(z.literal('retained').optional(), sent.shared_business_records, 'records policy'),
    personalProfile: field(z.literal('anonymized').optional(), sent.personal_profile, 'profile policy'),
    accessRevocation: field(z.literal('immediate').optional(), sent.access_revocation, 'access policy'),
  }
  // `compact` leaves out the optional fields that weren't sent, so they don't appear as undefined.
  return compact({
    requestSupported: field(z.boolean(), sent.request_supported, 'availability'),
    scope: field(scope, sent.scope, 'scope'),
    title: field(text(240), sent.title, 'title'),
    summary: field(text(1_000), sent.summary, 'summary'),
    actionLabel: field(text(120), sent.action_label, 'action label'),
    deletesPersonalAccount: field(z.boolean(), sent.deletes_personal_account, 'personal-account policy'),
    deletesBusiness: field(z.boolean(), sent.deletes_business, 'business policy'),
    immediateDeletion: field(z.boolean(), sent.immediate_deletion, 'timing policy'),
    gracePeriodDays: field(count(365), sent.grace_period_days, 'grace period'),
    confirmationPhrase: field(text(500).nullable(), sent.confirmation_phrase, 'confirmation phrase'),
    cancellation,
    ...consequences,
  })
}

const receipt = (answer: unknown): AccountDeletionReceipt | null => {
  // Only null says that there is no request. An empty record goes on and fails at its identifier.
  if (answer === null) return null
  const sent = fields(answer)
  const reasonSupplied = field(z.boolean().optional(), sent.reason_supplied, 'reason receipt')
  // Unlike the texts made by `text`, this one may have spaces around it.
  const retentionPolicy = field(
    z
      .string()
      .refine(value => isNonBlankText(value, 240))
      .optional(),
    sent.retention_policy,
    'retention policy',
  )
  // Completion is the one date that may be missing as well as null.
  return compact({
    id: field(text(120), sent.id, 'receipt identifier'),
    scope: field(scope, sent.scope, 'scope'),
    status: field(text(80), sent.status, 'receipt status'),
    requestedAt: field(timestamp, sent.requested_at, 'request date'),
    scheduledFor: field(timestamp, sent.scheduled_for, 'scheduled date'),
    completedAt: field(timestamp.optional(), sent.completed_at, 'completion date'),
    daysRemaining: field(count(365), sent.days_remaining, 'remaining days'),
    reason: field(text(500).nullable(), sent.reason, 'reason'),
    reasonSupplied,
    retentionPolicy,
  })
}

const subscriptionManagement = (answer: unknown): AccountDeletionSubscriptionManagement => {
  const sent = fields(answer)
  // Read first, so an unknown platform is reported before a missing subscription policy.
  const platforms = field(z.array(z.enum(['ios', 'android'])), sent.platforms, 'subscription platform')
  const mayContinue = sent.external_subscription_may_continue
  // A Set keeps the order of first appearance: ios, ios, android becomes ios, android.
  return {
    externalSubscriptionMayContinue: field(z.boolean(), mayContinue, 'subscription policy'),
    platforms: [...new Set(platforms)],
    message: field(text(1_000).nullable(), sent.message, 'subscription message'),
  }
}

/**
 * Reads the capabilities, then the receipt, then the subscriptions, and stops at the first fault.
 * A receipt must have the scope that the capabilities offer: a business receipt beside an
 * individual offer is refused, even if each is valid alone.
 */
export const readPolicy = (answer: unknown): AccountDeletionPolicy => {
  const sent = fields(answer)
  const allowed = capabilities(sent.capabilities)
  const request = receipt(sent.request)
  if (request && request.scope !== allowed.scope)
    throw new Error('Vyn returned an inconsistent account-deletion receipt.')
  const subscriptions = subscriptionManagement(sent.subscription_management)
  return { capabilities: allowed, request, subscriptionManagement: subscriptions }
}

/**
 * The result lies in the same record as the policy, so both are read from one answer.
 * `access_revoked` is not validated: anything but true, a missing field included, counts as not
 * revoked.
 */
export const readResult = (answer: unknown): AccountDeletionResult => {
  const sent = fields(answer)
  const created = field(z.boolean(), sent.created, 'result')
  return { ...readPolicy(answer), created, accessRevoked: sent.access_revoked === true }
}

/** For how many seconds the service takes the user's word. */
export const readConfirmation = (answer: unknown): number => {
  // Both fields must be there with exactly these values; a missing one is no confirmation.
  const sent = fields(answer)
  if (sent.reauthentication_required !== false || sent.method !== 'password')
    throw new Error('Vyn did not confirm the account-deletion identity check.')
  // From 1 to 3,600 seconds. Zero is refused, as it would confirm nothing.
  return field(count(3_600).min(1), sent.reauthentication_expires_in, 'identity-check lifetime')
}
