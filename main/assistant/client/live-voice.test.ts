/*
 * Runs startLiveVoice against scripted answers, which are given in the order of the requests:
 * first the catalogue, then the session. The cases cover what is sent when the choice is offered,
 * that nothing is posted when it is not, and how failures are worded.
 */
import { expect, it } from 'vitest'
import type { LiveVoiceStartInput } from '../../../shared/live-voice.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { refusal, scriptedService, success } from '../scripted-service.ts'

const catalogue = {
  catalog_version: '1',
  available: true,
  conversation: true,
  read_only_data: true,
  commands: false,
  approvals: false,
  default_voice_profile_id: 'maren',
  default_avatar_profile_id: null,
  voices: [{ id: 'maren', label: 'Maren', locale: 'en-GB' }],
  avatars: [{ id: 'ingrid', label: 'Ingrid', framing: 'head-and-shoulders' }],
}
const sessionId = '00000000-0000-4000-8000-000000000001'
const input: LiveVoiceStartInput = { sessionId, chatId: null, permissionMode: 'auto' }

it('asks for a session with what the catalogue offers', async () => {
  const { vynAi, asked, sent } = scriptedService(success(catalogue), success({ any: 'grant' }))
  expect(await vynAi.startLiveVoice(posSession, { ...input, avatarProfileId: 'ingrid' })).toEqual({ any: 'grant' })
  expect(asked()).toEqual(['GET /voice-capabilities', 'POST /voice-sessions'])
  expect(sent[1]).toMatchObject({ headers: { 'Idempotency-Key': sessionId } })
  // The avatar 'ingrid' is not in the body because the visual mode falls back to 'audio'. The
  // voice is the default one of the catalogue.
  expect(sent[1]?.body).toEqual({
    permission_mode: 'auto',
    voice_transport_version: 2,
    visual_mode: 'audio',
    voice_profile_id: 'maren',
  })
})

// Each row changes either the catalogue or the input. One request in total means that the
// catalogue was read and no session was asked for.
it.each<[string, object, Partial<LiveVoiceStartInput>]>([
  ['a voice that is gone', {}, { voiceProfileId: 'ivo' }],
  ['no avatar where one is wanted', {}, { visualMode: 'avatar' }],
  ['a service that rests', { available: false }, {}],
])('asks for none with %s', async (_, state, more) => {
  const { vynAi, asked } = scriptedService(success({ ...catalogue, ...state }))
  await expect(vynAi.startLiveVoice(posSession, { ...input, ...more })).rejects.toThrow('no longer available')
  expect(asked()).toHaveLength(1)
})

it('words refusals for a conversation, that of an unsafe name included', async () => {
  const { vynAi } = scriptedService(success(catalogue), refusal(429, { message: 'No' }))
  const start = (id: string) => vynAi.startLiveVoice(posSession, { ...input, sessionId: id })
  await expect(start(sessionId)).rejects.toThrow('Live voice is busy right now. Please try again later.')
  // The id 's' fails after the catalogue was read but before a second request is recorded, and
  // still gets the sentence for live voice.
  const short = scriptedService(success(catalogue))
  await expect(short.vynAi.startLiveVoice(posSession, { ...input, sessionId: 's' })).rejects.toThrow(
    'Live voice could not connect. Please try again.',
  )
  expect(short.asked()).toHaveLength(1)
})
