import type { VynAiAttachment, VynAiReference } from '../../../shared/assistant/index.ts'
import type { ConversationState } from './conversation-state.ts'
import type { Stop } from './outside.ts'
import { withReference } from './references.ts'

/** What the composer holds. */
export type Draft = Pick<ConversationState, 'draft' | 'pendingAttachments' | 'references'>

/** The last message that was submitted from a view. Sent again unchanged, it is the same message for the service. */
export interface Attempt {
  signature: string
  clientToken: string
}

/** A draft that waits to be shown again. With its `attempt` it is sent as the same message as before. */
export type HeldDraft = Draft & {
  attempt: Attempt | undefined
  /** The session ended while it was being written. */
  isUnsent?: boolean
}

/** What the composer gets from there. */
interface Taken {
  draft: Draft
  wasHeld: boolean
  wasSent: boolean
}

/** Messages that could not be sent from where they were written; null stands for new chats. They outlive the page. */
export interface HeldDrafts {
  keep: (chatId: number | null, draft: HeldDraft) => void
  take: (chatId: number | null) => HeldDraft | undefined
  onKept: (listener: (chatId: number | null) => void) => Stop
}

const emptyDraft: Draft = { draft: '', pendingAttachments: [], references: [] }

/** What was sent, and below it what was being written meanwhile. */
const joined = (sent: HeldDraft, next: Draft): HeldDraft => ({
  ...sent,
  draft: [sent.draft, next.draft].filter(text => text !== '').join('\n\n'),
  pendingAttachments: [...sent.pendingAttachments, ...next.pendingAttachments],
  references: next.references.reduce(withReference, sent.references),
})

/** Names the view from which a message is sent. Only one is on its way for each. */
export const sendKeyOf = ({ chatId, viewVersion }: Pick<ConversationState, 'chatId' | 'viewVersion'>): string =>
  chatId === null ? `new:${viewVersion}` : `chat:${chatId}`

/** The messages that could not be sent, until they are sent again or given up. */
export class Drafts {
  private readonly attempts = new Map<string, Attempt>()
  /** The blocked reply that the composer's next message retries, as long as that message still has its beginning. */
  guidanceFor: { chatId: number; messageId: number; beginning: string } | null = null

  /** What came back to the composer last. */
  returned: Pick<HeldDraft, 'draft' | 'isUnsent'> | null = null

  constructor(private readonly held: HeldDrafts) {}

  /** The token with which this message goes out. */
  tokenFor(sendKey: string, signature: string): string {
    const last = this.attempts.get(sendKey)
    const clientToken = last?.signature === signature ? last.clientToken : crypto.randomUUID()
    this.attempts.set(sendKey, { signature, clientToken })
    return clientToken
  }

  /** Whatever is sent next from there is another message. */
  forgetAttempt(sendKey: string): void {
    this.attempts.delete(sendKey)
  }

  /** The user has left the chat in which it was written: it waits there, and stays the same message. */
  hold(chatId: number | null, sendKey: string, draft: Draft, isUnsent = false): void {
    const next: HeldDraft = { ...draft, attempt: this.attempts.get(sendKey), isUnsent }
    // It is being given away: nothing may bring it back at once.
    this.returned = null
    const held = this.held.take(chatId)
    // A message fails before or after the end of the session in which the next one was being written.
    const [first, second] = isUnsent ? [held, next] : [next, held]
    const isBoth = first && !first.isUnsent && second?.isUnsent
    this.held.keep(chatId, isBoth ? joined(first, second) : next)
  }

  /** Whether this text came back to the composer, and had been sent before. Null when somebody has written it there. */
  cameBack(draft: string): 'sent' | 'unsent' | null {
    if (this.returned?.draft !== draft) return null
    return this.returned.isUnsent ? 'unsent' : 'sent'
  }

  /** What the composer shows in a view that has just been opened, or above the `next` message. */
  take(chatId: number | null, sendKey: string, next = emptyDraft): Taken {
    this.guidanceFor = null
    const found = this.held.take(chatId)
    if (!found) return { draft: emptyDraft, wasHeld: false, wasSent: false }
    const { attempt, isUnsent, ...draft } = joined(found, next)
    this.returned = { draft: draft.draft, isUnsent }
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
