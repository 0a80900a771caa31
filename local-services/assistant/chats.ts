/*
 * Keeps chats in memory and turns what happens in them into numbered events for the owner's
 * channel. A turn runs through say, which adds the message, and enqueue, which only builds an
 * execution; the caller attaches it to the chat and then calls record for each change of state.
 * Record stores the event in the chat before publishing it, so the stored list stays complete even
 * when the conditions make a delivery fail. Lookups compare the owner, so one person's chats stay
 * hidden from another.
 */
import { randomUUID } from 'node:crypto'
import type { AssistantConditions } from '../switches.ts'
import {
  type Chat,
  type ChatEvent,
  channelOf,
  type Execution,
  isWorking,
  type Message,
  type Owner,
  type PermissionMode,
} from './records.ts'
import { statusOf } from './views.ts'

export type Publish = (channel: string, event: string, data: unknown) => number

export const now = (): string => new Date().toISOString()

/**
 * Both must agree: the same user in another business is another owner.
 */
export const sameOwner = (left: Owner, right: Owner): boolean =>
  left.businessId === right.businessId && left.userId === right.userId

/**
 * Event types after which the execution is over; record leaves out the activity for them.
 */
const ENDS = ['completed', 'failed', 'cancelled', 'expired', 'dead_lettered']

/** All chats, their messages and their numbered events. */
export class Chats {
  private readonly all = new Map<number, Chat>()
  /**
   * Raised before use, so the first chat is 301 and the first message 4001. Message ids must keep
   * rising, because clarifications compare them to tell what came later.
   */
  private lastChat = 300
  private lastMessage = 4000

  constructor(
    private readonly publish: Publish,
    private readonly conditions: AssistantConditions,
  ) {}

  create(owner: Owner, title: string, mode: PermissionMode, projectId: number | null, at = now()): Chat {
    const chat: Chat = {
      id: ++this.lastChat,
      owner,
      title,
      mode,
      projectId,
      createdAt: at,
      lastActivityAt: at,
      archivedAt: null,
      messages: [],
      events: [],
      execution: null,
      waiting: [],
      lastFailure: null,
    }
    this.all.set(chat.id, chat)
    return chat
  }

  /**
   * Somebody else's chat gives undefined, just like one that doesn't exist.
   */
  find(owner: Owner, id: number): Chat | undefined {
    const chat = this.all.get(id)
    return chat && sameOwner(chat.owner, owner) ? chat : undefined
  }

  /** The one with the latest activity first. */
  of(owner: Owner): Chat[] {
    // ISO times in UTC sort correctly as text. On equal times the higher id, made later, comes
    // first.
    return [...this.all.values()]
      .filter(chat => sameOwner(chat.owner, owner))
      .sort((left, right) => right.lastActivityAt.localeCompare(left.lastActivityAt) || right.id - left.id)
  }

  remove(chat: Chat): void {
    this.all.delete(chat.id)
  }

  /**
   * The given fields come last and replace the defaults, which is how older messages get their
   * time. The chat's last activity follows that time, even when it lies in the past.
   */
  say(chat: Chat, role: Message['role'], body: string, given: Partial<Message> = {}): Message {
    const message: Message = {
      id: ++this.lastMessage,
      role,
      body,
      at: now(),
      supersededAt: null,
      attachments: [],
      references: [],
      mode: chat.mode,
      extras: {},
      ...given,
    }
    chat.messages.push(message)
    chat.lastActivityAt = message.at
    return message
  }

  /**
   * Changes no chat: the caller sets chat.execution.
   */
  enqueue(message: Message, guidance = '', at = now()): Execution {
    return {
      id: randomUUID(),
      message,
      guidance,
      state: 'queued',
      progress: 0,
      activity: null,
      activities: [],
      queuedAt: at,
      claimedAt: null,
      startedAt: null,
      firstOutputAt: null,
      lastProgressAt: null,
      delayed: null,
      ended: new AbortController(),
    }
  }

  /** Gives the chat its next version and tells the owner's devices; of what is past nobody is told. */
  record(
    chat: Chat,
    type: string,
    further: Record<string, unknown> = {},
    execution = chat.execution,
    past?: string,
  ): void {
    const { businessId, userId } = chat.owner
    // Counts from 1 by the events kept so far, so the second event of chat 301 is chat-301-2.
    // Taking events out of the list would hand out a version twice.
    const version = chat.events.length + 1
    const id = `chat-${chat.id}-${version}`
    // At an end, a pending owner message means one still waiting in line; before that, it means
    // that the chat is working. The further fields are spread last in the event and can replace
    // any of these.
    const ended = ENDS.includes(type)
    const event: ChatEvent = {
      schema_version: 1,
      id,
      event_id: id,
      version,
      sequence: version,
      type,
      event_type: type,
      chat_id: chat.id,
      conversation_id: chat.id,
      task_id: chat.id,
      tenant_id: businessId,
      business_id: businessId,
      user_id: userId,
      owner_user_id: userId,
      message_id: execution?.message.id ?? null,
      execution_id: execution?.id ?? null,
      state: execution?.state ?? null,
      status: execution ? statusOf({ ...chat, execution }) : 'active',
      progress: execution?.progress ?? 0,
      owner_message_pending: ended ? chat.waiting.length > 0 : isWorking(chat),
      occurred_at: past ?? now(),
      activity: ended ? null : (execution?.activity ?? null),
      title: chat.title.slice(0, 80),
      ...(execution ? { execution_queued_at: execution.queuedAt } : {}),
      ...further,
    }
    chat.events.push(event)
    if (past === undefined) this.deliver(chat.owner, event)
  }

  private deliver(owner: Owner, event: ChatEvent): void {
    const { conditions } = this
    // Each lost event uses up one count: with 2, the next two are not published but remain in the
    // chat. Losing goes before repeating, so a lost event leaves the repeat count alone.
    if (conditions.loseEvents > 0) {
      conditions.loseEvents--
      return
    }
    this.publish(channelOf(owner), 'vyn-ai.event', event)
    // Sends the same event again, with the same id and version, by which a receiver can recognise
    // it.
    if (conditions.repeatEvents === 0) return
    conditions.repeatEvents--
    this.publish(channelOf(owner), 'vyn-ai.event', event)
  }
}
