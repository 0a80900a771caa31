// How an owner wants the assistant to be, and what it offers.

import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import { personas } from '../personas.ts'
import type { PermissionMode } from '../records.ts'
import { offered } from '../skills/index.ts'
import { invalid, ownerOf, textOf } from './common.ts'

/**
 * Each entry is value, label and description, in the order in which the GET route takes them
 * apart; a client gets the modes in the order of this list.
 */
const MODES: readonly [PermissionMode, string, string][] = [
  ['full-access', 'Full Access', 'Vyn may read records and take permitted actions.'],
  ['auto', 'Auto', 'Vyn chooses when to use your permitted business tools.'],
  ['read-only', 'Read Only', 'Vyn may read permitted records but cannot make changes.'],
  ['developer-mode', 'Developer Mode', 'Vyn may also change how your workspace is set up.'],
]

export const preferenceRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  app.get('/preferences', context => {
    const owner = ownerOf(context)
    // Every mode is listed for every owner; only developer-mode can come with `available: false`,
    // when `mayDevelop` does not allow it.
    return context.json(
      posData({
        preferences: assistant.preferences(owner),
        personas,
        skills: offered.map(({ slug, name, blurb, prompt }) => ({ slug, name, blurb, prompt })),
        chat_permissions: {
          default_permission_mode: 'auto',
          permission_modes: MODES.map(([value, label, description]) => ({
            value,
            label,
            description,
            available: value !== 'developer-mode' || assistant.mayDevelop(owner),
          })),
        },
        read_aloud_modes: [
          { value: 'summary', label: 'A short summary' },
          { value: 'full', label: 'The whole answer' },
        ],
      }),
    )
  })

  app.put('/preferences', async context => {
    // Object.assign below writes into this very object and no save call follows, so a change lasts
    // only if `preferences` hands out the object that it keeps.
    const preferences = assistant.preferences(ownerOf(context))
    const body = await readBody(context, 'standing_prompt', 'persona', 'read_aloud_mode', 'show_token_usage')
    const { persona, read_aloud_mode, show_token_usage } = body
    // A persona must be sent each time, since a missing one matches no slug. The two fields
    // checked next may be left out, but null is refused for both.
    if (!personas.some(({ slug }) => slug === persona)) throw invalid('persona', 'This persona is not available.')
    if (read_aloud_mode !== undefined && read_aloud_mode !== 'summary' && read_aloud_mode !== 'full')
      throw invalid('read_aloud_mode', 'Choose how answers are read aloud.')
    if (show_token_usage !== undefined && typeof show_token_usage !== 'boolean')
      throw invalid('show_token_usage', 'The field must be true or false.')
    // The new values are complete before anything is assigned, so a standing prompt that `textOf`
    // refuses leaves the old preferences whole. With `??` a `show_token_usage` of false is stored,
    // and only a field left out keeps its earlier value.
    Object.assign(preferences, {
      standing_prompt: textOf(body, 'standing_prompt', 4000),
      persona,
      read_aloud_mode: read_aloud_mode ?? preferences.read_aloud_mode,
      show_token_usage: show_token_usage ?? preferences.show_token_usage,
    })
    return context.json(posData({ preferences }))
  })
}
