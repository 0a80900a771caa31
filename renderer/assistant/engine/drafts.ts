import type { VynAiAttachment, VynAiMessage, VynAiReference } from '../../../shared/assistant/index.ts'
import type { ConversationState } from './conversation-state.ts'
import { isAmong } from './message-order.ts'
import type { Stop } from './outside.ts'

/** What the composer holds. */
export type Draft = Pick<ConversationState, 'draft' | 'pendingAttachments' | 'references'>

/** The last message that was submitted from a view. Sent again unchanged, it is the same message for the service. */
export interface Attempt {
  signature: string
  clientToken: string
  /** The chat's newest message at that time: if the service has this one after all, it is newer. */
  after: number
}

/** A draft that waits to be shown again. With its `attempt` it is sent as the same message as before. */
export type HeldDraft = Draft & {
  attempt: Attempt | undefined
  /** The session ended while it was being written. */
  isUnsent?: boolean
  /** It was to begin a chat, and the user went elsewhere before it failed: it belongs to none that was begun since. */
  isApart?: boolean
}

/** What the composer gets from there. */
interface Taken {
  draft: Draft
  wasHeld: boolean
  wasSent: boolean
}

/** Messages that wait for the composer of their chat; null stands for new chats. They outlive the page. */
export interface HeldDrafts {
  keep: (chatId: number | null, draft: HeldDraft) => void
  /** The newest, or the newest of those that are wanted. */
  take: (chatId: number | null, isWanted?: (draft: HeldDraft) => boolean) => HeldDraft | undefined
  onKept: (listener: (chatId: number | null) => void) => Stop
}

const emptyDraft: Draft = { draft: '', pendingAttachments: [], references: [] }

/** The service has it after all: the transcript shows it. From then on the same words are another message. */
const hasCome = (
  { attempt, draft, pendingAttachments }: Pick<HeldDraft, 'attempt' | 'draft' | 'pendingAttachments'>,
  messages: readonly VynAiMessage[],
): boolean =>
  attempt !== undefined &&
  isAmong(
    { body: draft, attachments: [...pendingAttachments] },
    messages.filter(({ id }) => id > attempt.after),
  )

/** Names the view from which a message is sent. Only one is on its way for each. */
export const sendKeyOf = ({ chatId, viewVersion }: Pick<ConversationState, 'chatId' | 'viewVersion'>): string =>
  chatId === null ? `new:${viewVersion}` : `chat:${chatId}`

/** The messages that could not be sent, until they are sent again or given up. */
export class Drafts {
  private readonly attempts = new Map<string, Attempt>()
  /** The blocked reply that the composer's next message retries, as long as that message still has its beginning. */
  guidanceFor: { chatId: number; messageId: number; beginning: string } | null = null

  /** What came back to the composer last, and in which view. */
  returned: (HeldDraft & { sendKey: string }) | null = null

  constructor(private readonly held: HeldDrafts) {}

  /** The attempt as which this message goes out: the last one again when nothing has changed and it hasn't come. */
  attempt(state: ConversationState, content: Draft, signature: string, after: number): Attempt {
    const sendKey = sendKeyOf(state)
    const last = this.attempts.get(sendKey)
    if (last?.signature === signature && !hasCome({ ...content, attempt: last }, state.messages)) return last
    const attempt = { signature, clientToken: crypto.randomUUID(), after }
    this.attempts.set(sendKey, attempt)
    return attempt
  }

  /** Sent once more, it is another message. One that has come back to the view meanwhile stays the same. */
  forgetAttempt(sendKey: string, attempt = this.attempts.get(sendKey)): void {
    if (this.attempts.get(sendKey) === attempt) this.attempts.delete(sendKey)
  }

  /** It comes back as soon as the composer of its chat is free. */
  hold(chatId: number | null, draft: Draft, attempt?: Attempt, isApart = false): void {
    this.held.keep(chatId, { ...draft, attempt, isApart })
  }

  /** The composer is about to be emptied, and its message is to come back. */
  holdComposed(state: ConversationState): void {
    const { chatId, draft, pendingAttachments, references } = state
    const isUnsent = this.cameBack(draft) !== 'sent'
    const attempt = isUnsent ? undefined : this.attempts.get(sendKeyOf(state))
    this.held.keep(chatId, { draft, pendingAttachments, references, attempt, isUnsent })
  }

  /** What waits for the composer of the one chat waits for that of the other. */
  move(from: number | null, to: number | null): void {
    const newest = this.held.take(from, ({ isApart }) => !isApart)
    if (!newest) return
    this.move(from, to)
    this.held.keep(to, newest)
  }

  /** Whether this text came back to the composer, and had been sent before. Null when somebody has written it there. */
  cameBack(draft: string): 'sent' | 'unsent' | null {
    if (this.returned?.draft !== draft) return null
    return this.returned.isUnsent ? 'unsent' : 'sent'
  }

  /** The transcript may show by now what came back to the composer. True when it still stands there as it came. */
  settleReturned(state: ConversationState): boolean {
    const { returned } = this
    if (returned?.sendKey !== sendKeyOf(state) || !hasCome(returned, state.messages)) return false
    // Whoever writes the same from now on means another message.
    this.returned = null
    const hasOtherFiles = state.uploadingAttachment || state.pendingAttachments !== returned.pendingAttachments
    return state.draft === returned.draft && !hasOtherFiles
  }

  /** What the free composer of this chat, which has these `messages`, gets back. */
  take(chatId: number | null, sendKey: string, messages: readonly VynAiMessage[]): Taken {
    this.guidanceFor = null
    // What was being written when the session ended comes before what had failed until then.
    const found = this.held.take(chatId, ({ isUnsent }) => isUnsent === true) ?? this.held.take(chatId)
    if (!found) return { draft: emptyDraft, wasHeld: false, wasSent: false }
    if (hasCome(found, messages)) return this.take(chatId, sendKey, messages)
    const { attempt, isUnsent, isApart: _, ...draft } = found
    this.returned = { ...found, sendKey }
    if (attempt) this.attempts.set(sendKey, attempt)
    return { draft, wasHeld: true, wasSent: !isUnsent }
  }
}

/** Everything that makes a message this one and no other. */
export const signatureOf = (
  chatId: number | null,
  permissionMode: string,
  body: string,
  attachments: readonly VynAiAttachment[],
  references: readonly VynAiReference[],
): string =>
  JSON.stringify([
    chatId,
    permissionMode,
    body,
    attachments.map(({ id }) => id),
    references.map(({ kind, id }) => [kind, id]),
  ])
