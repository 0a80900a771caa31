// What the assistant remembers: of a person what they like, of a business what everybody there should know.

import { randomUUID } from 'node:crypto'
import { now } from './chats.ts'
import { type Chat, channelOf, type Owner } from './records.ts'

export interface Memory {
  id: string
  owner: Owner
  scope: 'user' | 'business'
  text: string
  category: string
  /** 1 to 10. */
  importance: number
  createdAt: string
  lastUsedAt: string | null
  chatId: number | null
}

interface MemorySwitches {
  automatic_creation: boolean
  memory_use: boolean
}

/** The memory as a skill uses it. */
export interface Recollection {
  /** Whether what is worth it is kept without being asked for. */
  automatic: boolean
  /** Nothing while the owner doesn't want memories to be used. */
  recall(fits: (text: string) => boolean): string[]
  /** The sentence that is kept; null when it is too long for one. */
  keep(text: string, importance: number): string | null
}

const LONGEST = 600

/** "our invoices are payable in 30 days." becomes a sentence about the business. */
const sentenceOf = (text: string): string => {
  const line = text
    .trim()
    .replace(/\s+/g, ' ')
    .replace(/[.!]+$/, '')
  return `${line[0]?.toUpperCase() ?? ''}${line.slice(1)}.`
}

const categoryOf = (text: string): string => {
  if (/\b(invoices?|discount|payable|pays?|days)\b/i.test(text)) return 'Invoicing'
  return /\b(prefers?|like|always|usually|never|answers?)\b/i.test(text) ? 'Preference' : 'Facts'
}

export class Memories {
  private all: Memory[] = []
  private readonly switches = new Map<string, MemorySwitches>()
  private revision = 0

  /** Their own, and those of the business; the newest first. */
  of(owner: Owner): Memory[] {
    return this.all.filter(
      one =>
        one.owner.businessId === owner.businessId && (one.scope === 'business' || one.owner.userId === owner.userId),
    )
  }

  settings(owner: Owner): MemorySwitches {
    const key = channelOf(owner)
    const found = this.switches.get(key) ?? { automatic_creation: true, memory_use: true }
    this.switches.set(key, found)
    return found
  }

  change(owner: Owner, switches: Partial<MemorySwitches>): void {
    Object.assign(this.settings(owner), switches)
    this.revision++
  }

  /** Answers the sentence that is kept; null when it is too long for one. */
  add(owner: Owner, said: string, chat: Chat | null, importance = 5): string | null {
    const text = sentenceOf(said)
    if (Buffer.byteLength(text) > LONGEST) return null
    const scope = /^(our|we)\b/i.test(text) ? 'business' : 'user'
    // Said again, it counts as new.
    const before = this.of(owner).find(one => one.text === text)
    this.all = this.all.filter(one => one !== before)
    this.all.unshift({
      ...{ id: randomUUID(), owner, scope, text, category: categoryOf(text), importance },
      ...{ createdAt: now(), lastUsedAt: null, chatId: chat?.id ?? null },
    })
    this.revision++
    return text
  }

  /** What fits, for use in a reply. */
  recall(owner: Owner, fits: (text: string) => boolean): string[] {
    if (!this.settings(owner).memory_use) return []
    const found = this.of(owner).filter(one => fits(one.text))
    for (const one of found) one.lastUsedAt = now()
    return found.map(({ text }) => text)
  }

  mayDelete(owner: Owner, memory: Memory): boolean {
    return memory.owner.userId === owner.userId && memory.owner.businessId === owner.businessId
  }

  /** Takes away those that are the person's to delete; answers how many there were. */
  remove(owner: Owner, id?: string): number {
    const gone = this.of(owner).filter(one => this.mayDelete(owner, one) && (id === undefined || one.id === id))
    this.all = this.all.filter(one => !gone.includes(one))
    if (gone.length > 0) this.revision++
    return gone.length
  }

  /** For the replies of a chat. */
  in(chat: Chat): Recollection {
    const { owner } = chat
    return {
      automatic: this.settings(owner).automatic_creation,
      recall: fits => this.recall(owner, fits),
      keep: (text, importance) => this.add(owner, text, chat, importance),
    }
  }

  get currentRevision(): number {
    return this.revision
  }
}
