/*
 * Tests how kept settings are read back and fitted to a catalog, and how BargeInDetector answers
 * to chunks of sound. Settings are read through a store that holds one given text, without any
 * browser storage. The detector carries state from chunk to chunk, so the order of calls within a
 * test matters.
 */
import { expect, it } from 'vitest'
import type { VynAiLiveVoiceCatalog } from '../../../shared/assistant/index.ts'
import { BargeInDetector } from './barge-in-detector.ts'
import { availableLiveVoiceSettings, defaultLiveVoiceSettings, readLiveVoiceSettings } from './live-voice-settings.ts'

const read = (text: string | null) => readLiveVoiceSettings({ getItem: () => text, setItem: () => undefined })

it('reads what was kept, as far as it makes sense', () => {
  expect(read(null)).toEqual(defaultLiveVoiceSettings)
  expect(read('{')).toEqual(defaultLiveVoiceSettings)
  // An id of 64 characters is still accepted; below, 65 characters and a leading hyphen each fall
  // back to null.
  const kept = { visualMode: 'avatar', audioVisual: 'spectrum', voiceProfileId: 'a'.repeat(64), avatarProfileId: 'b' }
  expect(read(JSON.stringify(kept))).toEqual(kept)
  const strange = { visualMode: 'video', audioVisual: 'bars', voiceProfileId: '-a', avatarProfileId: 'a'.repeat(65) }
  expect(read(JSON.stringify(strange))).toEqual(defaultLiveVoiceSettings)
})

const catalog = {
  default_voice_profile_id: 'maren',
  default_avatar_profile_id: null,
  voices: [{ id: 'ivo' }, { id: 'maren' }],
  avatars: [{ id: 'ingrid' }],
} as VynAiLiveVoiceCatalog
const wanted = { ...defaultLiveVoiceSettings, visualMode: 'avatar', avatarProfileId: 'gone' } as const

// In the first case 'gone' isn't listed and the default avatar is null, so the first one listed,
// 'ingrid', is taken and the view stays. In the second there is no avatar to show, which turns the
// view to audio.
it.each([
  ['an avatar that is gone', catalog, { ...wanted, voiceProfileId: 'ivo' }, ['avatar', 'ivo', 'ingrid']],
  ['no avatars', { ...catalog, avatars: [] }, { ...wanted, voiceProfileId: 'gone' }, ['audio', 'maren', null]],
])('keeps to what is offered with %s', (_, offered, settings, [view, voice, avatar]) => {
  expect(availableLiveVoiceSettings(offered, settings)).toEqual({
    visualMode: view,
    audioVisual: 'pulses',
    voiceProfileId: voice,
    avatarProfileId: avatar,
  })
})

/** Chunks of 40 ms, as loud as each number says. */
const interruptions = (detector: BargeInDetector, levels: readonly number[]) =>
  levels.map(level => detector.observe(new Float32Array(960).fill(level), 24_000, true).interrupt)
const times = (count: number, level: number) => Array.from({ length: count }, () => level)

it('takes the second loud chunk for an interruption, and the next one only after a pause', () => {
  const detector = new BargeInDetector()
  // 0.024 is too quiet, and the silence breaks the run begun by the first 0.025, so the fifth
  // chunk is the first to follow another loud one.
  expect(interruptions(detector, [0.024, 0.025, 0, 0.025, 0.025, 0.5])).toEqual([
    false,
    false,
    false,
    false,
    true,
    false,
  ])
  expect(interruptions(detector, [...times(5, 0), 0.5, 0.5])).not.toContain(true)
  // Six silent chunks, 240 ms, make the pause; five, 200 ms, didn't.
  expect(interruptions(detector, [...times(6, 0), 0.5, 0.5]).at(-1)).toBe(true)
  expect(detector.observe(new Float32Array(960).fill(0.5), 24_000, false)).toEqual({ speech: true, interrupt: false })
})

it('gets used to a loud room', () => {
  const detector = new BargeInDetector()
  const level = (loudness: number) => detector.observe(new Float32Array(960).fill(loudness), 24_000, true).speech
  // 500 chunks are 20 seconds at 0.02. After them 0.06 isn't taken for speech, though 0.025 was
  // loud enough for a fresh detector.
  for (let chunk = 0; chunk < 500; chunk++) level(0.02)
  expect([0.06, 0.07].map(level)).toEqual([false, true])
})
