import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import type { ChatActivity, ConversationState } from './conversation-state.ts'
import { type CurrentReplies, currentReplies, failureReasonOf, lastOwnerBody } from './current-turn.ts'
import { sendKeyOf } from './drafts.ts'
import { systemNoticeBody } from './notices.ts'
import { deriveTurnSignal, type TurnSignal } from './turn-signal.ts'

/** All that follows from the open chat's state for its current turn. */
export interface Turn extends Omit<CurrentReplies, 'owner'> {
  activity: ChatActivity | null
  working: boolean
  sending: boolean
  stopping: boolean
  /** The chat works, or a message or a stop is on its way. */
  busy: boolean
  /** The newest message of the owner that still counts. */
  ownerMessage: VynAiMessage | null
  /** There is something that "Send again" sends. */
  canSendAgain: boolean
  failureReason: string | null
  /** The chat works, and nothing answers the owner's message yet. */
  responseInProgress: boolean
  signal: TurnSignal
  /** The turn has failed and left no message that says so. */
  isOutcomeMissing: boolean
  /** A row of the transcript says why the turn ended without what was asked for, and offers what can be done. */
  isOutcomeTold: boolean
}

const waitingKindOf = (reply: VynAiMessage | null) => {
  if (reply?.question) return 'question'
  const waits = reply?.document_work?.state === 'pending_approval' || reply?.failure?.next_action?.kind === 'approval'
  return waits ? 'approval' : null
}

const isShownNotice = (reply: VynAiMessage) => reply.role === 'system' && systemNoticeBody(reply) !== ''
const unhappyEnds = new Set<TurnSignal['state']>(['stopped', 'not_started', 'blocked', 'blocked_without_reply'])

const deriveTurn = (state: ConversationState): Turn => {
  const { chatId, chats, activityByChat, sendingKeys, stoppingChats, messages, chatLoading, now } = state
  const activity = chatId === null ? null : (activityByChat.get(chatId) ?? null)
  const sending = sendingKeys.has(sendKeyOf(state))
  const stopping = chatId !== null && stoppingChats.has(chatId)
  const working = activity !== null
  const busy = sending || working || stopping
  const { owner, replies, lastVynReply, blockedReply } = currentReplies(state)
  const failureReason = failureReasonOf(state)
  const notice = replies.find(({ admission }) => admission?.terminal)
  const status = activity?.status ?? chats.find(({ id }) => id === chatId)?.status ?? 'completed'
  const signal = deriveTurnSignal(
    {
      ...activity,
      status: chatLoading || chatId === null ? 'completed' : status,
      sending,
      stopping,
      failureReason,
      replyAfterOwner: lastVynReply !== null,
      blockedReplyAfterOwner: blockedReply !== null,
      admission: notice?.admission ?? null,
      admissionText: notice?.body,
      waitingKind: working ? null : waitingKindOf(lastVynReply),
      approvalDocument: lastVynReply?.document_work?.documents[0] ?? lastVynReply?.failure?.documents[0] ?? null,
    },
    now,
  )
  const isOutcomeMissing =
    signal.state === 'blocked_without_reply' && !busy && owner !== null && owner.id > 0 && replies.length === 0
  return {
    activity,
    working,
    sending,
    stopping,
    busy,
    ownerMessage: owner,
    replies,
    canSendAgain: lastOwnerBody(messages) !== null,
    lastVynReply,
    blockedReply,
    failureReason,
    responseInProgress: working && replies.length === 0,
    signal,
    isOutcomeMissing,
    isOutcomeTold:
      isOutcomeMissing ||
      (!busy && unhappyEnds.has(signal.state) && (blockedReply !== null || replies.some(isShownNotice))),
  }
}

const sources = [
  'chatId',
  'viewVersion',
  'messages',
  'chats',
  'activityByChat',
  'failureReasons',
  'sendingKeys',
  'stoppingChats',
  'chatLoading',
  'now',
] as const

/** Derives the turn anew only when something has changed that it follows from. */
export class TurnReader {
  private last: { state: ConversationState; turn: Turn } | null = null

  read(state: ConversationState): Turn {
    const { last } = this
    if (last && sources.every(source => last.state[source] === state[source])) return last.turn
    const turn = deriveTurn(state)
    this.last = { state, turn }
    return turn
  }
}
