// What the assistant remembers of a user and their business. Other than most records, these fail with a sentence.

import { allDifferent, type Fields, isRecord, positiveId, read, z } from '../checks.ts'
import { count, type Described, date, later, textOrNothing } from './fields.ts'

/** Memories on one page at most. */
export const MAX_MEMORIES = 50
const MAX_TEXT_BYTES = 600

const MEMORY_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
export const isMemoryId = (value: unknown): value is string => typeof value === 'string' && MEMORY_ID.test(value)

const memoryId = later(() => z.string().regex(MEMORY_ID))

const memory = later(() =>
  z.object({
    id: memoryId(),
    /** A personal preference, or knowledge of the business. */
    scope: z.enum(['user', 'business']),
    text: z.string().refine(text => text.trim() !== '' && new TextEncoder().encode(text).length <= MAX_TEXT_BYTES),
    category: textOrNothing(80),
    importance: z.int().min(1).max(10),
    created_at: date,
    last_used_at: date.nullable(),
    /** The chat that it comes from. */
    source_conversation_id: positiveId.nullable(),
    deletable: z.boolean(),
  }),
)

const page = later(() =>
  z.object({ memories: z.array(z.unknown()).max(MAX_MEMORIES), next_cursor: memoryId().nullable() }),
)

const switches = later(() =>
  z.object({
    /** Memories are made from conversations without being asked for. */
    automatic_creation: z.boolean(),
    /** Memories are used in replies. */
    memory_use: z.boolean(),
  }),
)

export type VynAiMemory = Described<typeof memory>
export type VynAiMemorySwitches = Described<typeof switches>

export interface VynAiMemoryPage {
  memories: VynAiMemory[]
  /** Null on the last page. */
  next_cursor: string | null
}

export interface VynAiMemoryPreferences {
  preferences: VynAiMemorySwitches
  /** Rises with every change of the account's memories. */
  revision: number
}

/** Without a limit: twenty. */
export interface VynAiMemoryQuery {
  query?: string
  cursor?: string
  limit?: number
}

export const memoryObject = (value: unknown): Fields => {
  if (!isRecord(value)) throw new Error('Vyn AI returned invalid memory details.')
  return value
}

export const memoryRevision = (value: unknown): number =>
  read(count, value, 'Vyn AI returned an invalid memory revision.')

export const parseMemoryPage = (value: unknown): VynAiMemoryPage => {
  const { memories: rows, next_cursor } = read(page(), memoryObject(value), 'Vyn AI returned an invalid memory page.')
  const memories = rows.map(row => read(memory(), memoryObject(row), 'Vyn AI returned an invalid memory.'))
  if (!allDifferent(memories.map(({ id }) => id))) throw new Error('Vyn AI returned duplicate memories.')
  return { memories, next_cursor }
}

export const parseMemoryPreferences = (value: unknown): VynAiMemoryPreferences => {
  const { preferences, revision } = memoryObject(value)
  return {
    preferences: read(switches(), memoryObject(preferences), 'Vyn AI returned invalid memory preferences.'),
    revision: memoryRevision(revision),
  }
}
