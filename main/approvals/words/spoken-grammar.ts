// What a person may say in a review. Anything else decides nothing.

import type { VoiceIntent } from '../../../shared/approvals.ts'
import type { ApprovalAction } from '../records/records.ts'
import { isWithin, unsupportedApprovalText } from '../records/texts.ts'

/**
 * Leaves 200 beyond the longest reason for the words around it.
 */
const MAX_TRANSCRIPT_CHARACTERS = 2_200
const MAX_REASON_CHARACTERS = 2_000
/**
 * Compared with text.length, which counts UTF-16 units.
 */
const MAX_CONFIRMATION_UNITS = 100

type SpokenDecision =
  | { kind: 'cancel' }
  | { kind: 'manual'; message: string }
  | { kind: 'decision'; action: ApprovalAction; reason: string }

const CANCEL = /^\s*(?:please\s+)?(?:cancel|stop)(?:\s+(?:this\s+)?review)?[.!]?\s*$/i
/** The decision's own words; what follows must be its end or its reason. */
const VERB =
  /^\s*(?:please[ \t]+)?(?:I[ \t]+)?(approve|reject)(?:[ \t]+(?:it|this[ \t]+request|the[ \t]+request|this))?(.*)$/is
/**
 * Nothing, or one closing mark: the decision came without a reason.
 */
const END = /^[ \t]*[.!]?[ \t]*$/
/**
 * A reason has to be introduced. In "approve it please" the rest is " please", which neither this
 * nor END accepts, so nothing is decided.
 */
const REASON = /^(?:[ \t]+|[ \t]*[,.;:][ \t]*)(?:because[ \t]+|reason[ \t]*:[ \t]*)(.+)$/is
const CONFIRMATION = /^\s*(?:please\s+)?(?:I\s+)?confirm\s+(approval|rejection)[.!]?\s*$/i
/** A reason with one of these may be another decision. */
const DECIDING_WORD = /\b(?:approve|reject|approval|rejection)\b/i

/** The actions that a word can name: available, and the only one with their intent. */
export const voiceActions = (actions: readonly ApprovalAction[]): ApprovalAction[] => {
  const available = actions.filter(action => action.available && action.voice_intent !== null)
  // Two available approve actions are both left out, as the word could mean either; an unavailable
  // one does not count.
  return available.filter(
    ({ voice_intent }) => available.filter(other => other.voice_intent === voice_intent).length === 1,
  )
}

const manual = (
  message = 'Say approve or reject, followed by because and your reason, or review the request on screen.',
): SpokenDecision => ({ kind: 'manual', message })

export const parseApprovalDecision = (
  text: unknown,
  final: boolean,
  actions: readonly ApprovalAction[],
): SpokenDecision => {
  if (!final || typeof text !== 'string') return manual()
  if (!isWithin(text, MAX_TRANSCRIPT_CHARACTERS) || unsupportedApprovalText(text)) return manual()
  if (CANCEL.test(text)) return { kind: 'cancel' }
  const { 1: verb, 2: rest = '' } = VERB.exec(text) ?? []
  // An empty string means that no reason was given, undefined that the rest was not understood.
  // "approve because" gives undefined, for no text follows.
  const reason = END.test(rest) ? '' : REASON.exec(rest)?.[1]
  if (verb === undefined || reason === undefined) return manual()
  const [action, ...others] = voiceActions(actions).filter(each => each.voice_intent === verb.toLowerCase())
  if (!action || others.length > 0) return manual('This native action requires review on screen.')
  // "approve because you should not reject it" is refused, while "it was approved last week"
  // passes, since only the whole words count.
  if (DECIDING_WORD.test(reason) || !isWithin(reason, MAX_REASON_CHARACTERS)) return manual()
  if (action.reason_required && reason.trim() === '')
    return manual('This native action requires a reason. Review the request on screen.')
  return { kind: 'decision', action, reason }
}

export const confirmsApproval = (text: unknown, final: boolean, intent: VoiceIntent): boolean => {
  if (!final || typeof text !== 'string' || text.length > MAX_CONFIRMATION_UNITS) return false
  // Without a match the word is undefined, which equals neither answer, so the result is false.
  const word = CONFIRMATION.exec(text)?.[1]?.toLowerCase()
  return word === (intent === 'approve' ? 'approval' : 'rejection')
}
