import type { VynAiRealtimeEvent } from '../../../shared/assistant/index.ts'
import type { Stop } from './outside.ts'

const MAX_TRACKED_CHATS = 50

/**
 * What the engine knows of one chat whose events it follows. A chat that leaves and comes back gets a new record, so
 * that work which began with the old one can tell.
 */
export class TrackedChat {
  /** The version of the last event that was applied, or of the answer that stood in for it. 0 while nothing is known. */
  version = 0
  /** Events that came too early, by version. */
  readonly early = new Map<number, VynAiRealtimeEvent>()
  /** Too many came early: nothing applies any more until a reliable answer says where the chat stands. */
  isOverflowed = false
  replay: Promise<boolean> | null = null
  /** The service couldn't tell yet what lies before the early events: it is asked again. */
  laterReplay: Stop | null = null
  /** How often in a row it couldn't. */
  replaysBehind = 0
  reconciliation: Promise<void> | null = null

  /** The newest version that anyone has announced. */
  wanted = 0
  /** The newest version that a read of the transcript has brought. */
  pulled = 0
  /** The number of the newest read that must happen whatever the versions say; 0 for none. */
  demand = 0
  /** The need for which one late read has been planned: it gets no second one. */
  plannedFor = { wanted: 0, demand: 0 }
  followUp: Stop | null = null
  /** Something other than the list of chats asked for the read, so the list may lag behind. */
  isListBehind = false

  constructor(readonly id: number) {}

  get owesPull(): boolean {
    return this.demand > 0 || this.wanted > this.pulled
  }

  stop(): void {
    this.followUp?.()
    this.laterReplay?.()
  }

  /** Chats that nobody looks at are kept up to date by their events alone. */
  forgetTranscriptWork(): void {
    this.followUp?.()
    this.followUp = null
    this.reconciliation = null
    this.wanted = 0
    this.pulled = 0
    this.demand = 0
    this.plannedFor = { wanted: 0, demand: 0 }
  }
}

/** The chats whose events are followed: the open one, those just written to, and then as the list has them. */
export class TrackedChats {
  private chats = new Map<number, TrackedChat>()
  /** Chats that the service has confirmed to us and the list hasn't shown since, oldest first. */
  private receipted = new Set<number>()

  get(id: number): TrackedChat | undefined {
    return this.chats.get(id)
  }

  has(id: number): boolean {
    return this.chats.has(id)
  }

  /** Whether work for this record still counts. */
  holds(chat: TrackedChat): boolean {
    return this.chats.get(chat.id) === chat
  }

  preserve(id: number, openChat: number | null, isReceipted: boolean): void {
    if (isReceipted) {
      this.receipted.delete(id)
      this.receipted.add(id)
    }
    this.rank([openChat, ...this.newestReceipted(), id, ...this.chats.keys()])
  }

  /** The list of chats has come: what it doesn't know goes. */
  follow(listed: readonly number[], openChat: number | null): void {
    this.rank([openChat, ...this.newestReceipted(), ...listed])
    for (const id of listed) this.receipted.delete(id)
  }

  clear(): void {
    this.rank([])
  }

  private newestReceipted(): number[] {
    return [...this.receipted].reverse()
  }

  private rank(candidates: readonly (number | null)[]): void {
    const ranked = new Map<number, TrackedChat>()
    for (const id of candidates) {
      if (ranked.size === MAX_TRACKED_CHATS) break
      if (id !== null && id > 0 && !ranked.has(id)) ranked.set(id, this.chats.get(id) ?? new TrackedChat(id))
    }
    for (const [id, chat] of this.chats) if (!ranked.has(id)) chat.stop()
    for (const id of this.receipted) if (!ranked.has(id)) this.receipted.delete(id)
    this.chats = ranked
  }
}
