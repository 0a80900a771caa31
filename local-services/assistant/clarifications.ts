// What the assistant has to know before it goes on. Each question stands in its chat, and may be answered there or by
// whoever shows it elsewhere.

import { randomUUID } from 'node:crypto'
import type { Chats } from './chats.ts'
import { type Chat, channelOf, type Message, type Owner } from './records.ts'

interface BackgroundSettings {
  revision: number
  background_enabled: boolean
  background_paused: boolean
}

/**
 * The form in which a question is kept in the extras of the assistant's message.
 */
interface AskedQuestion {
  prompt: string
  options: { label: string }[]
  allow_custom: boolean
}

export interface Clarification {
  chat: Chat
  message: Message
  question: AskedQuestion
  state: 'pending' | 'answered' | 'cancelled'
}

/**
 * Stores no questions of its own: of derives them from the chats at each call, and only ids and
 * background settings are kept here.
 */
export class Clarifications {
  private readonly ids = new Map<Message, string>()
  private readonly switches = new Map<string, BackgroundSettings>()

  constructor(private readonly chats: Chats) {}

  /**
   * Stores the defaults at first use and returns the stored object itself, so a change made to it
   * lasts.
   */
  settings(owner: Owner): BackgroundSettings {
    const key = channelOf(owner)
    const found = this.switches.get(key) ?? { revision: 0, background_enabled: false, background_paused: false }
    this.switches.set(key, found)
    return found
  }

  /**
   * Keyed by the message, since the clarification around it is built anew each time. The id thus
   * stays the same between calls.
   */
  idOf({ message }: Clarification): string {
    const id = this.ids.get(message) ?? randomUUID()
    this.ids.set(message, id)
    return id
  }

  /** The newest first. */
  of(owner: Owner): Clarification[] {
    return this.chats.of(owner).flatMap(chat =>
      chat.messages.toReversed().flatMap(message => {
        const question = message.extras.question as AskedQuestion | undefined
        if (message.role !== 'vyn' || !question) return []
        // Any later message of the owner counts as the answer, so one reply settles all earlier
        // questions in the chat. A superseded question is cancelled even if a reply followed.
        const answered = chat.messages.some(one => one.role === 'owner' && one.id > message.id)
        const state = message.supersededAt !== null ? 'cancelled' : answered ? 'answered' : 'pending'
        return { chat, message, question, state } as const
      }),
    )
  }
}
