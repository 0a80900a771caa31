/*
 * Builds what the voice service is told of a request and the digest that stands for it. The
 * summary and the list of actions come from the same rules that the review uses, and a request
 * unfit for speech throws before a context exists. The digest is taken over sorted JSON, so equal
 * contents give equal digests in whatever order the members were added.
 */
import { sha256 } from '../../core/index.ts'
import type { ApprovalDetail } from '../records/records.ts'
import { voiceActions } from './spoken-grammar.ts'
import { isSpeakable, nativeApprovalSummary } from './summary.ts'

const INVALID_SOURCE = 'The native approval source is invalid.'

const originOf = (address: string): string => {
  const url = URL.canParse(address) ? new URL(address) : null
  // The last test looks at the address as given, because a lone "?" at its end leaves the parsed
  // query empty.
  const isPlain =
    url?.protocol === 'https:' &&
    url.username === '' &&
    url.password === '' &&
    url.pathname === '/' &&
    !/[?#]/.test(address)
  if (!url || !isPlain) throw new Error(INVALID_SOURCE)
  // The origin has no closing slash, so an address with one and without give the same value.
  return url.origin
}

/** What the assistant service is told of a request that it shall read aloud. */
export const approvalVoiceContext = (detail: ApprovalDetail, sourceOrigin: string) => {
  if (detail.summary.document_action)
    throw new Error('Document changes require a complete on-screen review. Choose Review request.')
  const source_origin = originOf(sourceOrigin)
  const summary_text = nativeApprovalSummary(detail)
  if (!isSpeakable(summary_text))
    throw new Error(
      'This complete native summary is too long for spoken review. Review the request in the native application.',
    )
  const { doctype, name, requester } = detail.summary
  return {
    schemaVersion: 1,
    source: 'erpnext',
    source_origin,
    identity: { ...detail.identity },
    request_id: detail.request_id,
    request_revision: detail.request_revision,
    request_digest: detail.request_digest,
    revision: detail.revision,
    document_digest: detail.document_digest,
    policy_digest: detail.policy_digest,
    document: { doctype, name, company: detail.scope.company ?? '', requester },
    summary_text,
    actions: voiceActions(detail.actions).map(({ id, label, voice_intent, reason_required }) => ({
      id,
      label,
      voice_intent,
      reason_required,
    })),
  }
}

export type ApprovalVoiceContext = ReturnType<typeof approvalVoiceContext>

/** The one way to write a value as JSON: members sorted, no blanks. */
export const canonicalApprovalJson = (value: unknown): string => {
  // Order has meaning in an array and is kept; only the members of objects are sorted.
  if (Array.isArray(value)) return `[${value.map(canonicalApprovalJson).join(',')}]`
  if (typeof value === 'object' && value !== null) {
    // Compares code units and not by language, so the order is the same on every machine.
    const members = Object.entries(value).sort(([left], [right]) => (left < right ? -1 : 1))
    return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonicalApprovalJson(member)}`).join(',')}}`
  }
  // undefined and functions have no JSON. Plain JSON.stringify would leave such a member out
  // silently; here {a: undefined} throws.
  const text = JSON.stringify(value) as string | undefined
  if (text === undefined) throw new Error('The approval context is invalid.')
  return text
}

export const canonicalDigest = (value: unknown): string => sha256(canonicalApprovalJson(value))

export const approvalContextDigest = (context: ApprovalVoiceContext): string => canonicalDigest(context)
