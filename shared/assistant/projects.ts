/*
 * Reads a project from an unknown value, or gives null when it can't be used.
 */
import { positiveId, z } from '../checks.ts'
import {
  accept,
  count,
  type Described,
  dateOrNull,
  later,
  textOrNothing,
  trimmedText,
  withoutControlCharacters,
} from './fields.ts'
import { MAX_PROJECT_DESCRIPTION_LENGTH, MAX_PROJECT_INSTRUCTIONS_LENGTH, MAX_PROJECT_NAME_LENGTH } from './limits.ts'

/**
 * A bad id or name refuses the project. The other texts and the counts fall back to '' and 0, so
 * one bad detail doesn't hide it.
 */
const project = later(() =>
  z.object({
    id: positiveId,
    name: trimmedText(MAX_PROJECT_NAME_LENGTH).overwrite(withoutControlCharacters),
    description: textOrNothing(MAX_PROJECT_DESCRIPTION_LENGTH).catch(''),
    instructions: textOrNothing(MAX_PROJECT_INSTRUCTIONS_LENGTH).catch(''),
    chat_count: count.catch(0),
    file_count: count.catch(0),
    created_at: dateOrNull,
    updated_at: dateOrNull,
  }),
)

export type VynAiProject = Described<typeof project>

export const normalizeProject = (value: unknown): VynAiProject | null => accept(project(), value)
