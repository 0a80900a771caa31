// What a live conversation with the assistant offers: its voices and avatars, and what it may do. Anything but a
// conversation that reads is refused.

import { allDifferent, read, z } from '../checks.ts'
import { type Described, later, text, trimmedText } from './fields.ts'

const PROFILE_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,63}$/
/** Whether this names a voice or an avatar. */
export const isLiveVoiceProfileId = (value: unknown): value is string =>
  typeof value === 'string' && PROFILE_ID.test(value)

const MAX_CHOICES = 100

const haveOwnIds = (choices: readonly { id: string }[]): boolean => allDifferent(choices.map(({ id }) => id))

/** Nothing may be chosen; what is chosen must be there. */
const has = (choices: readonly { id: string }[], chosen: string | null): boolean =>
  chosen === null || choices.some(({ id }) => id === chosen)

const catalogue = later(() => {
  const choice = { id: z.string().regex(PROFILE_ID), label: trimmedText(120) }
  const voice = z.object({ ...choice, locale: z.string().regex(/^[A-Za-z]{2,3}(-[A-Za-z0-9]{2,8})*$/) })
  const avatar = z.object({ ...choice, framing: z.literal('head-and-shoulders') })
  return z
    .object({
      catalog_version: text(128),
      /** A conversation can be started now. */
      available: z.boolean(),
      conversation: z.literal(true),
      read_only_data: z.literal(true),
      commands: z.literal(false),
      approvals: z.literal(false),
      default_voice_profile_id: z.string().nullable(),
      default_avatar_profile_id: z.string().nullable(),
      voices: z.array(voice).max(MAX_CHOICES).refine(haveOwnIds),
      avatars: z.array(avatar).max(MAX_CHOICES).refine(haveOwnIds),
    })
    .refine(({ voices, default_voice_profile_id: chosen }) => has(voices, chosen))
    .refine(({ avatars, default_avatar_profile_id: chosen }) => has(avatars, chosen))
    .refine(({ available, default_voice_profile_id: chosen }) => !available || chosen !== null)
})

export type VynAiLiveVoiceCatalog = Described<typeof catalogue>

export const parseLiveVoiceCapabilities = (value: unknown): VynAiLiveVoiceCatalog =>
  read(catalogue(), value, 'Live conversation options are not available. Please try again later.')
