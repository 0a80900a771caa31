import { z } from '../checks.ts'
import { accept, type Described, later, record, trimmedText } from './fields.ts'

const MAX_QUESTION_OPTIONS = 8

/** May be missing, null or blank, but a longer text is a mistake. */
const remark = (maximum: number) =>
  z
    .string()
    .max(maximum)
    .nullish()
    .transform(value => value?.trim() || undefined)

const option = later(() => record({ label: trimmedText(120), description: remark(240) }))

/** What a reply asks the owner, with answers to choose from. */
const question = later(() =>
  record({
    prompt: trimmedText(600),
    options: z.array(option()).min(1).max(MAX_QUESTION_OPTIONS),
    allow_custom: z.boolean().default(false),
    multi_select: z.boolean().default(false),
    custom_placeholder: remark(160),
  }),
)

export type VynAiQuestion = Described<typeof question>

export const normalizeVynAiQuestion = (value: unknown): VynAiQuestion | null => accept(question(), value)
