import { z } from '../checks.ts'
import { accept, type Described, dateOrNull, later, trimmedText } from './fields.ts'

/** A reply, put so that it can be read aloud. */
const speech = later(() =>
  z.object({
    summary: trimmedText(8_000),
    language: trimmedText(40).nullable().catch(null),
    generated_at: dateOrNull,
  }),
)

export type VynAiSpeech = Described<typeof speech>

export const normalizeVynAiSpeech = (value: unknown): VynAiSpeech | null => accept(speech(), value)
