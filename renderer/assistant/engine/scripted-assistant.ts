// The assistant service as tests need it: it keeps chats, numbers their events, and answers late, wrongly or not at all
// when told to.

import { vi } from 'vitest'
import { ManualClock, quiet } from '../../../main/core/manual-clock.ts'
import type {
  VynAiChatFilter,
  VynAiChatSummary,
  VynAiJob,
  VynAiMessage,
  VynAiRealtimeEvent,
  VynAiSettings,
  VynAiStreamEvent,
} from '../../../shared/assistant/index.ts'
import { KnownFailure } from '../../../shared/failures.ts'
import type { Clock } from './clock.ts'
import { createConversation } from './conversation.ts'
import type { HeldDraft, HeldDrafts } from './drafts.ts'
import type { AssistantService, ConversationPage, Realtime } from './outside.ts'

/**
 * Builds a message of the owner. What more gives replaces the defaults, so message(11, { role:
 * 'vyn' }) is a reply that reads "Message 11".
 */
export const message = (id: number, more: Partial<VynAiMessage> = {}): VynAiMessage => ({
  id,
  role: 'owner',
  body: `Message ${id}`,
  requires_owner_action: false,
  created_at: null,
  ...more,
})

export const job = (id: number, more: Partial<VynAiJob> = {}): VynAiJob => ({
  id,
  chat_id: 1,
  title: `Job ${id}`,
  status: 'running',
  detail: null,
  checks: 0,
  interval_seconds: 60,
  last_checked_at: null,
  next_check_at: null,
  expires_at: null,
  finished_at: null,
  result: null,
  created_at: '2026-03-02T08:00:00Z',
  updated_at: '2026-03-02T08:00:00Z',
  ...more,
})

/**
 * Fills the number up with zeros to the twelve digits of the last group: uuid(1) ends in
 * 000000000001. The same number gives the same id again.
 */
export const uuid = (at: number) => `00000000-0000-4000-8000-${String(at).padStart(12, '0')}`

/** A piece of the reply to message 10 in chat 1, as it comes right now. */
export const streamFrame = (
  clock: ManualClock,
  sequence: number,
  kind: VynAiStreamEvent['kind'] = 'answer_delta',
  text = kind === 'reset' || kind === 'end' ? '' : `${sequence}`,
  more: Partial<VynAiStreamEvent> = {},
): VynAiStreamEvent => {
  // Chat, conversation and task share one id, so giving chat_id alone moves the whole frame to
  // another chat.
  const chat = more.chat_id ?? 1
  return {
    schema_version: 1,
    type: 'stream',
    chat_id: chat,
    conversation_id: chat,
    task_id: chat,
    business_id: 1,
    owner_user_id: 1,
    owner_message_id: 10,
    claimed_at: '2026-03-02T07:59:59Z',
    anchor_version: 5,
    stream_id: uuid(1),
    sequence,
    kind,
    text,
    occurred_at: clock.in(0),
    expires_at: clock.in(10_000),
    ...more,
  }
}

interface ScriptedChat {
  id: number
  title: string
  status: string
  isWorking: boolean
  projectId: number | null
  /**
   * Event number n stands at index n - 1, so the length of this list is also the chat's current
   * version.
   */
  events: VynAiRealtimeEvent[]
  messages: VynAiMessage[]
}

export const settings: VynAiSettings = {
  preferences: { standing_prompt: '', persona: 'general', show_token_usage: true, read_aloud_mode: 'summary' },
  personas: [],
  skills: [],
  read_aloud_modes: undefined,
}

type Member = keyof AssistantService
/**
 * For each kind of realtime news, the set of callbacks that want it, typed by what the subscribing
 * function takes.
 */
type Listeners = { [K in keyof Realtime]: Set<Parameters<Realtime[K]>[0]> }

export class ScriptedAssistant {
  readonly chats = new Map<number, ScriptedChat>()
  /** So many of the newest chats are listed without being asked for by their project. */
  listed = 200
  /**
   * A call is noted before its answer is computed, so those that fail or never return are here
   * too.
   */
  readonly calls: { name: Member; input: unknown }[] = []
  jobs: VynAiJob[] = []
  /** How long each answer takes; it shows the chats as they were when the question came. */
  delay: (name: Member) => Promise<unknown> = async () => undefined
  /** Answers that take the place of the true ones, one after the other. */
  readonly instead = new Map<Member, (() => unknown)[]>()
  /** Events that the page never hears of. */
  loses: (event: VynAiRealtimeEvent) => boolean = () => false
  /**
   * The first message written by the service gets 101, well above the ids such as 10 and 11 that
   * tests give by hand.
   */
  private lastMessageId = 100
  /**
   * Receipts by client token. A token that comes again gets its first receipt back, and no second
   * message is written.
   */
  private readonly sent = new Map<string, { chat_id: number; message_id: number }>()
  private readonly listeners: Listeners = {
    onVynAiEvent: new Set(),
    onVynAiReconcile: new Set(),
    onVynAiStream: new Set(),
    onVynAiStreamReset: new Set(),
  }

  /**
   * Makes the subscribing function for one kind of news; what that returns ends the subscription.
   * It has to stand above realtime, whose initial value calls it while the object is being built.
   */
  private on = <K extends keyof Realtime>(name: K): Realtime[K] =>
    ((listener: Parameters<Realtime[K]>[0]) => {
      this.listeners[name].add(listener)
      return () => void this.listeners[name].delete(listener)
    }) as Realtime[K]

  readonly realtime: Realtime = {
    onVynAiEvent: this.on('onVynAiEvent'),
    onVynAiReconcile: this.on('onVynAiReconcile'),
    onVynAiStream: this.on('onVynAiStream'),
    onVynAiStreamReset: this.on('onVynAiStreamReset'),
  }

  /**
   * How many subscriptions are open over all kinds of news, for checking that a stopped page has
   * let go of them.
   */
  get listening(): number {
    return Object.values(this.listeners).reduce((sum, { size }) => sum + size, 0)
  }

  /**
   * The returned record is the live one, and the list of messages is kept as given, not copied.
   * What a test changes in them later is what the service answers with.
   */
  addChat(id: number, messages: VynAiMessage[] = []): ScriptedChat {
    const chat = {
      id,
      title: `Talk ${id}`,
      status: 'completed',
      isWorking: false,
      projectId: null,
      events: [],
      messages,
    }
    this.chats.set(id, chat)
    return chat
  }

  /**
   * Within an answer this failure rejects the call, as a request for a deleted chat would.
   */
  chat(id: number): ScriptedChat {
    const chat = this.chats.get(id)
    if (!chat) throw new KnownFailure('gone', 'That chat is not available.')
    return chat
  }

  /** Something happens in the chat. The page hears of it unless the event is lost. */
  happen(id: number, type: VynAiRealtimeEvent['type'], more: Partial<VynAiRealtimeEvent> = {}): VynAiRealtimeEvent {
    const chat = this.chat(id)
    // Types that end a turn serve as state and status at once. Of the others, queued stays queued
    // in both, claimed has the state claimed and the status working, and progress becomes running
    // and working.
    const ends = ['completed', 'failed', 'cancelled', 'expired', 'dead_lettered'].includes(type)
    const state = ends ? type : ({ queued: 'queued', claimed: 'claimed' }[type as string] ?? 'running')
    const version = chat.events.length + 1
    chat.isWorking = !ends
    chat.status = ends ? type : state === 'queued' ? 'queued' : 'working'
    const event: VynAiRealtimeEvent = {
      schema_version: 1,
      id: `${id}-${version}`,
      version,
      type,
      chat_id: id,
      conversation_id: id,
      message_id: null,
      execution_id: null,
      state,
      status: chat.status,
      progress: 0,
      activity: null,
      job: undefined,
      desktop_action: undefined,
      occurred_at: '2026-03-02T08:00:00Z',
      ...more,
    }
    // The event is recorded before anyone hears of it, and also when it is lost. A listener that
    // asks at once gets the new version, and a page that missed the event can still read it
    // through events.
    chat.events.push(event)
    if (!this.loses(event)) this.tell(event)
    return event
  }

  tell(event: VynAiRealtimeEvent): void {
    for (const listener of this.listeners.onVynAiEvent) listener(event)
  }

  stream(frame: VynAiStreamEvent): void {
    for (const listener of this.listeners.onVynAiStream) listener(frame)
  }

  resetStream(): void {
    for (const listener of this.listeners.onVynAiStreamReset) listener()
  }

  /** The main process has read the list of chats anew. */
  reconcile(): void {
    // The snapshot holds all chats; the limit in listed counts only for the chats call.
    const snapshot = { chats: this.rows(), occurred_at: '2026-03-02T08:00:00Z' }
    for (const listener of this.listeners.onVynAiReconcile) listener(snapshot)
  }

  /**
   * Adds a message without any event, so the page learns of it only from a later event or a read
   * of its own.
   */
  write(id: number, role: VynAiMessage['role'], more: Partial<VynAiMessage> = {}): VynAiMessage {
    const written = message(++this.lastMessageId, { role, ...more })
    this.chat(id).messages.push(written)
    return written
  }

  rows(): VynAiChatSummary[] {
    // A Map keeps the order in which chats were added; reversed, the newest comes first.
    return [...this.chats.values()].reverse().map(({ id, title, status, isWorking, projectId, events }) => ({
      id,
      title,
      status,
      progress: 0,
      created_at: null,
      last_activity_at: null,
      project_id: projectId,
      archived_at: null,
      event_version: events.length,
      execution_state: isWorking ? 'running' : null,
    }))
  }

  count(name: Member): number {
    return this.calls.filter(call => call.name === name).length
  }

  readonly service = {
    chats: (filter?: VynAiChatFilter | null) =>
      this.answer('chats', filter, () => ({
        chats: filter
          ? this.rows().filter(row => row.project_id === filter.projectId)
          : this.rows().slice(0, this.listed),
      })),
    // Gives messages with an id above after, at most the first 100 of them. The version comes from
    // the same moment as the messages.
    messages: input =>
      this.answer('messages', input, () => {
        const { id, title, status, isWorking: working, events, messages } = this.chat(input.chatId)
        return {
          chat: { id, title, status, working, progress: 0, event_version: events.length },
          messages: messages.filter(found => found.id > (input.after ?? 0)).slice(0, 100),
        }
      }),
    events: input =>
      this.answer('events', input, () => {
        const { id, events } = this.chat(input.chatId)
        const after = input.afterVersion ?? 0
        // Versions start at 1, so a slice from after begins with version after + 1. With five
        // events, after 2 and limit 2, the page holds versions 3 and 4, the next call starts after
        // 4, and has_more is true.
        const page = events.slice(after, after + (input.limit ?? 100))
        return {
          chat_id: id,
          requested_after_version: after,
          current_version: events.length,
          next_after_version: after + page.length,
          has_more: after + page.length < events.length,
          reset_required: false,
          reset_reason: null,
          snapshot: null,
          events: page,
        }
      }),
    send: input =>
      this.answer('send', input, () => {
        const earlier = this.sent.get(input.clientToken)
        // The token is looked up before anything else, so a repeated message is neither written
        // twice nor able to begin a second chat.
        if (earlier) return earlier
        if (input.chatId !== null && !this.chats.has(input.chatId))
          return { error: 'That chat is not available.', retry_same_token: false, kind: 'gone' as const }
        // One above the highest id. The 0 is there for a service without chats, where the first
        // one gets 1.
        const id = input.chatId ?? Math.max(0, ...this.chats.keys()) + 1
        if (input.chatId === null) Object.assign(this.addChat(id), { projectId: input.projectId ?? null })
        // The message is written before the event is told, so a page that reads the transcript on
        // hearing the event finds it there.
        const { id: message_id } = this.write(id, 'owner', { body: input.body })
        const { version } = this.happen(id, 'queued')
        const receipt = { chat_id: id, message_id, permission_mode: 'auto' as const, event_version: version }
        this.sent.set(input.clientToken, receipt)
        return receipt
      }),
    retryMessage: input =>
      this.answer('retryMessage', input, () => {
        // The retried message and those after it stay in the transcript and are only marked as
        // superseded.
        for (const found of this.chat(input.chatId).messages)
          if (found.id >= input.messageId) found.superseded_at = '2026-03-02T08:00:00Z'
        const { version } = this.happen(input.chatId, 'queued')
        return { chat_id: input.chatId, message_id: input.messageId, event_version: version, superseded: undefined }
      }),
    cancel: input =>
      this.answer('cancel', input, () => {
        const { version } = this.happen(input.chatId, 'cancelled')
        return { id: input.chatId, status: 'cancelled' as const, progress: 0, event_version: version }
      }),
    documentFeedback: input =>
      this.answer('documentFeedback', input, () => {
        const { id: message_id } = this.write(input.chatId, 'owner', { body: input.message })
        const { version } = this.happen(input.chatId, 'queued')
        return { chat_id: input.chatId, message_id, iteration_id: input.iterationId, event_version: version }
      }),
    // Without a chat the jobs of all chats are meant, and without the status "all" only those
    // running or waiting.
    jobs: input =>
      this.answer('jobs', input, () => ({
        jobs: this.jobs.filter(
          ({ chat_id, status }) =>
            (!input?.chatId || chat_id === input.chatId) &&
            (input?.status === 'all' || status === 'running' || status === 'waiting'),
        ),
      })),
    cancelJob: input => this.answer('cancelJob', input, () => job(input.jobId, { status: 'cancelled' })),
    settings: () => this.answer('settings', undefined, () => settings),
  } satisfies AssistantService

  /**
   * Notes the call, settles the answer, waits, and only then hands it over. The answer is copied
   * before the wait, so a slow one shows the chats as they were at the question. A failure thrown
   * while computing comes without the wait.
   */
  private async answer<T>(name: Member, input: unknown, compute: () => T): Promise<T> {
    this.calls.push({ name, input })
    // Each replacement serves one call. The true answer is then not computed at all, so a replaced
    // send leaves no message and no event in the service.
    const instead = this.instead.get(name)?.shift()
    const found = structuredClone(instead ? (instead() as T) : compute())
    await this.delay(name)
    // An Error given as a replacement fails the call, as late as a good answer would have come.
    if (found instanceof Error) throw found
    return found
  }
}

/** Frames are drawn when the test says so. */
class PageClock extends ManualClock implements Clock {
  private readonly frames = new Set<() => void>()

  nextFrame(run: () => void) {
    this.frames.add(run)
    return () => void this.frames.delete(run)
  }

  draw(): void {
    // Goes through a copy, so a frame that is asked for while drawing waits for the next draw.
    for (const run of [...this.frames]) {
      this.frames.delete(run)
      run()
    }
  }
}

/** For one page or several. */
export const keepDrafts = (): HeldDrafts => {
  const drafts: { id: number | null; draft: HeldDraft }[] = []
  const listeners = new Set<(id: number | null) => void>()
  return {
    keep: (id, draft) => {
      // The draft is in the list before the listeners hear of it, so one of them can take it at
      // once.
      drafts.push({ id, draft })
      for (const listener of listeners) listener(id)
    },
    take: (id, isWanted = () => true) => {
      // The draft kept last is given first, and it leaves the list, so no two pages get the same
      // one. The id null stands for a new chat.
      const at = drafts.findLastIndex(held => held.id === id && isWanted(held.draft))
      return at < 0 ? undefined : drafts.splice(at, 1)[0]?.draft
    },
    onKept: listener => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

/** A page that shows conversations, without its looks. */
export const openPage = async (assistant = new ScriptedAssistant(), route?: number, heldDrafts = keepDrafts()) => {
  const clock = new PageClock()
  const read = new Map<number, readonly VynAiMessage[]>()
  const page = {
    permissionMode: () => 'auto',
    onChatSelected: vi.fn<(chatId: number | null) => void>(),
    showEnd: vi.fn<() => void>(),
    onConversationChosen: vi.fn<() => void>(),
    onJobStarted: vi.fn<() => void>(),
    focusComposer: vi.fn<() => void>(),
    // Project 3 is the only one this page knows.
    isProject: id => id === 3,
    expandProject: vi.fn<(id: number) => void>(),
    refreshProjects: vi.fn<() => void>(),
    stopReading: vi.fn<() => void>(),
    stopLiveVoice: vi.fn<() => void>(),
  } satisfies ConversationPage
  const writeClipboard = vi.fn<(text: string) => Promise<void>>(async () => undefined)
  const openPath = vi.fn<(path: string) => void>()
  const conversation = createConversation({
    service: assistant.service,
    realtime: assistant.realtime,
    transcripts: {
      of: id => read.get(id) ?? [],
      keep: (id, messages) => void read.set(id, messages),
      forget: id => void read.delete(id),
    },
    heldDrafts,
    writeClipboard,
    openPath,
    clock,
  })
  // The page is set before the start, so it is there for whatever the start calls. The pause then
  // lets the first answers arrive, unless the test holds them back.
  conversation.setPage(page)
  const stop = conversation.start(route)
  conversation.followRoute(route)
  await quiet()
  const bodies = () => conversation.get().messages.map(({ body }) => body)
  return { assistant, conversation, page, clock, stop, bodies, writeClipboard, openPath }
}

/** An answer that comes when the test says so. */
export const held = () => {
  // The promise runs its function at once, so release is the real one by the time held returns.
  // Several answers can wait for the same promise, and releasing it again changes nothing.
  let release = () => {}
  const wait = new Promise<void>(resolve => {
    release = resolve
  })
  return { wait, release: () => release() }
}
