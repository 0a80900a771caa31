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
  /** The page's notice tells that the open chat couldn't be read. */
  private isUnread = false

  constructor(clock: Pick<Clock, 'now'>) {
    this.state = createStore<ConversationState>(() => emptyConversation(clock.now()))
  }

  readonly get = (): ConversationState => this.state.getState()

  set(patch: Partial<ConversationState>): void {
    if (patch.error !== undefined && !this.isOfSettings(patch.error)) this.isUnread = false
    this.state.setState(patch)
  }

  /** They are first read together with the chat, and may have failed in the same words. */
  private isOfSettings(error: string): boolean {
    return error === this.get().error && this.get().settings === null
  }

  /** The notice goes once the chat has been read. One that stands there in the same words for an unsent message stays. */
  tellUnread(error: string): void {
    if (error === this.get().error && !this.isOfSettings(error)) return
    this.set({ error })
    this.isUnread = true
  }

  noteRead(): void {
    if (this.isUnread) this.set({ error: '' })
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
