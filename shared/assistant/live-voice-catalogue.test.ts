/*
 * Checks that the catalogue of live conversations is taken whole or refused whole. Each refused
 * case changes one thing in a good catalogue, and all must fail with the same sentence. The ids of
 * voices and avatars are tested on their own at the end.
 */
import { expect, it } from 'vitest'
import { isLiveVoiceProfileId, parseLiveVoiceCapabilities } from './live-voice-catalogue.ts'

const voice = { id: 'maren', label: ' Maren ', locale: 'en-GB' }
const avatar = { id: 'ingrid', label: 'Ingrid', framing: 'head-and-shoulders' }
const catalogue = {
  catalog_version: '3',
  available: true,
  conversation: true,
  read_only_data: true,
  commands: false,
  approvals: false,
  default_voice_profile_id: 'maren',
  default_avatar_profile_id: null,
  voices: [voice],
  avatars: [avatar],
}
/**
 * Without a default voice a catalogue passes only while it isn't available.
 */
const closed = { available: false, voices: [], avatars: [], default_voice_profile_id: null }

it('carries what it knows of a catalogue', () => {
  const parsed = parseLiveVoiceCapabilities({ ...catalogue, more: 1, voices: [{ ...voice, more: 1 }] })
  expect(parsed).toEqual({ ...catalogue, voices: [{ ...voice, label: 'Maren' }] })
  expect(parseLiveVoiceCapabilities({ ...catalogue, ...closed })).toMatchObject(closed)
})

// The base catalogue is available, so taking away its default voice is enough to refuse it. A
// default avatar is looked up among the avatars alone, so 'maren' isn't found. The long list has
// 101 voices with different ids, so only their number is at fault.
it.each<[string, object]>([
  ['commands', { commands: true }],
  ['no word on what it reads', { read_only_data: undefined }],
  ['no default voice', { default_voice_profile_id: null }],
  ['no word on the default avatar', { default_avatar_profile_id: undefined }],
  ['a default avatar that is a voice', { default_avatar_profile_id: 'maren' }],
  ['one voice twice', { voices: [voice, voice] }],
  ['too many voices', { voices: [voice, ...Array.from({ length: 100 }, (_, id) => ({ ...voice, id: `v${id}` }))] }],
  ['a blank label', { voices: [{ ...voice, label: ' ' }] }],
  ['a locale of one letter', { voices: [{ ...voice, locale: 'e' }] }],
  ['an avatar from afar', { avatars: [{ ...avatar, framing: 'full' }] }],
])('refuses a catalogue with %s', (_, change) => {
  expect(() => parseLiveVoiceCapabilities({ ...catalogue, ...change })).toThrow(
    'Live conversation options are not available. Please try again later.',
  )
})

// One letter or digit, then up to 63 further characters, makes 64 the longest id.
it.each([
  ['a'.repeat(64), true],
  ['a'.repeat(65), false],
  ['-a', false],
  ['a/b', false],
])('takes %j as a profile: %s', (id, expected) => expect(isLiveVoiceProfileId(id)).toBe(expected))
