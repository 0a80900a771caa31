import type { VynAiAttachment, VynAiReference } from '../../../shared/assistant/index.ts'
import type { ConversationState } from './conversation-state.ts'
import type { Stop } from './outside.ts'

/** What the composer holds. */
export type Draft = Pick<ConversationState, 'draft' | 'pendingAttachments' | 'references'>

/** The last message that was submitted from a view. Sent again unchanged, it is the same message for the service. */
export interface Attempt {
  signature: string
  clientToken: string
}

/** A draft that waits to be shown again. With its `attempt` it is sent as the same message as before. */
export type HeldDraft = Draft & { attempt: Attempt | undefined }

/** Messages that could not be sent from where they were written; null stands for new chats. They outlive the page. */
export interface HeldDrafts {
  keep: (chatId: number | null, draft: HeldDraft) => void
  take: (chatId: number | null) => HeldDraft | undefined
  onKept: (listener: (chatId: number | null) => void) => Stop
}

const emptyDraft: Draft = { draft: '', pendingAttachments: [], references: [] }

/** Names the view from which a message is sent. Only one is on its way for each. */
export const sendKeyOf = ({ chatId, viewVersion }: Pick<ConversationState, 'chatId' | 'viewVersion'>): string =>
  chatId === null ? `new:${viewVersion}` : `chat:${chatId}`

/** The messages that could not be sent, until they are sent again or given up. */
export class Drafts {
  private readonly attempts = new Map<string, Attempt>()
  /** The blocked reply that the composer's next message retries, as long as that message still has its beginning. */
  guidanceFor: { chatId: number; messageId: number; beginning: string } | null = null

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
  hold(chatId: number | null, sendKey: string, draft: Draft): void {
    this.held.keep(chatId, { ...draft, attempt: this.attempts.get(sendKey) })
  }

  /** What the composer shows in a view that has just been opened. */
  take(chatId: number | null, sendKey: string): { draft: Draft; wasHeld: boolean } {
    this.guidanceFor = null
    const found = this.held.take(chatId)
    if (!found) return { draft: emptyDraft, wasHeld: false }
    const { attempt, ...draft } = found
    if (attempt) this.attempts.set(sendKey, attempt)
    return { draft, wasHeld: true }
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
