import { createStore } from 'zustand/vanilla'
import type { Clock } from './clock.ts'
import { type ConversationState, emptyConversation } from './conversation-state.ts'
import type { Stop } from './outside.ts'

/** The one copy of the state: whoever asks has what the last change made of it, drawn or not. */
export class ConversationStore {
  /** The page is there. What ends after it has gone must change nothing. */
  isShown = false
  /** Stands for the shown conversation: another one whenever the user has gone to another chat or a new one. */
  view = {}
  private readonly state
  /** What couldn't be read, as the page's notice tells; null when it tells of something else. */
  private unread: 'chat' | 'settings' | null = null

  constructor(clock: Pick<Clock, 'now'>) {
    this.state = createStore<ConversationState>(() => emptyConversation(clock.now()))
  }

  readonly get = (): ConversationState => this.state.getState()

  set(patch: Partial<ConversationState>): void {
    const isOfSettings = patch.settingsLoading === false
    // They are first read together with the chat, and may have failed in the same words.
    const isTold = isOfSettings && patch.error === this.get().error
    if (patch.error !== undefined && !isTold) this.unread = isOfSettings ? 'settings' : null
    this.state.setState(patch)
  }

  /** The notice goes once the chat has been read. One that stands there in the same words for an unsent message stays. */
  tellUnread(error: string): void {
    if (error === this.get().error && this.unread === null) return
    this.set({ error })
    this.unread = 'chat'
  }

  noteRead(): void {
    if (this.unread === 'chat') this.set({ error: '' })
  }

  /** `sendKey` names the view from which a message is on its way. */
  markSending(sendKey: string, isSending: boolean): void {
    if (this.isShown) this.set({ sendingKeys: withMember(this.get().sendingKeys, sendKey, isSending) })
  }

  readonly subscribe = (listener: (state: ConversationState, previous: ConversationState) => void): Stop =>
    this.state.subscribe(listener)
}

/** A copy with or without the member; the same set when that changes nothing. */
export const withMember = <T>(set: ReadonlySet<T>, member: T, isIn: boolean): ReadonlySet<T> => {
  if (set.has(member) === isIn) return set
  const next = new Set(set)
  if (isIn) next.add(member)
  else next.delete(member)
  return next
}

/** A copy with the value, or without the key when there is none. */
export const withEntry = <K, V>(map: ReadonlyMap<K, V>, key: K, value: V | undefined): ReadonlyMap<K, V> => {
  if (map.get(key) === value) return map
  const next = new Map(map)
  if (value === undefined) next.delete(key)
  else next.set(key, value)
  return next
}
