// How the owner wants the assistant to be.

import { fields, z } from '../checks.ts'
import {
  accept,
  acceptEach,
  anything,
  type Described,
  later,
  optional,
  record,
  text,
  textOrNothing,
  trimmedText,
} from './fields.ts'
import { VYN_AI_PERMISSION_MODES } from './permission-modes.ts'

export const MAX_STANDING_PROMPT_LENGTH = 4_000
export const READ_ALOUD_MODES = ['summary', 'full'] as const
export type VynAiReadAloudMode = (typeof READ_ALOUD_MODES)[number]

const preference = later(() => ({
  /** What the assistant is told before each conversation. */
  standing_prompt: textOrNothing(MAX_STANDING_PROMPT_LENGTH),
  persona: text(40),
  show_token_usage: z.boolean(),
  read_aloud_mode: z.enum(READ_ALOUD_MODES),
}))

const preferences = later(() =>
  z.object({
    standing_prompt: preference().standing_prompt.catch(''),
    persona: preference().persona.catch('general'),
    show_token_usage: preference().show_token_usage.catch(true),
    read_aloud_mode: preference().read_aloud_mode.catch('summary'),
  }),
)

/** Saving them answers as many as the service likes. */
const savedPreferences = later(() =>
  record({
    preferences: optional(
      record({
        standing_prompt: optional(preference().standing_prompt),
        persona: optional(preference().persona),
        show_token_usage: optional(preference().show_token_usage),
        read_aloud_mode: optional(preference().read_aloud_mode),
      }),
    ),
  }),
)

const described = later(() => ({ name: text(120).catch(''), blurb: textOrNothing(500).catch('') }))
const withName = <T extends { slug: string; name: string }>(one: T): T => ({ ...one, name: one.name || one.slug })

const persona = later(() => z.object({ slug: text(40), ...described() }).transform(withName))
const skill = later(() => z.object({ slug: text(80), ...described(), prompt: text(8_000) }).transform(withName))

const permissionModeOption = later(() =>
  z
    .object({
      value: z.enum(VYN_AI_PERMISSION_MODES),
      label: trimmedText(80).catch(''),
      description: trimmedText(300).catch(''),
      available: z.boolean().catch(false),
    })
    .transform(mode => ({ ...mode, label: mode.label || mode.value })),
)

/** Every good entry of a list; what is no list has none. */
const each = <S extends z.ZodType>(schema: S) =>
  anything.transform(entries => acceptEach(entries, entry => accept(schema, entry)))

const settings = later(() =>
  record({
    preferences: anything.transform(value => preferences().parse(fields(value))),
    personas: each(persona()),
    skills: each(skill()),
    chat_permissions: optional(
      z
        .object({
          default_permission_mode: z.enum(VYN_AI_PERMISSION_MODES),
          permission_modes: each(permissionModeOption()),
        })
        .refine(({ permission_modes }) => permission_modes.length > 0),
    ),
    read_aloud_modes: each(z.object({ value: z.enum(READ_ALOUD_MODES), label: trimmedText(120) })).transform(modes =>
      modes.length > 0 ? modes : undefined,
    ),
  }),
)

export type VynAiSettings = Described<typeof settings>
export type VynAiPreferences = Described<typeof preferences>
export type VynAiPermissionModeOption = Described<typeof permissionModeOption>

/** Never fails: what can't be read takes its default. */
export const normalizeVynAiSettings = (value: unknown): VynAiSettings => settings().parse(fields(value))

export const normalizeSavedVynAiPreferences = (value: unknown): Described<typeof savedPreferences> =>
  savedPreferences().parse(fields(value))
