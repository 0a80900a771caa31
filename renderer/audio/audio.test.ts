/*
 * Checks the path of live sound in both directions with computed waves and a scripted audio
 * context, so no device or real clock is needed. The first tests cover encoding, decoding and
 * loudness as plain calculations. The later ones share a player that is rebuilt before each test,
 * and move its time or end its sources by hand.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { measureAudioActivity, SILENT_AUDIO_ACTIVITY, smoothAudioActivity } from './audio-activity.ts'
import { durationLabel } from './duration-label.ts'
import { LiveAudioPlayer } from './live-audio-player.ts'
import { LivePcmEncoder, pcm16ToFloat32 } from './live-pcm.ts'
import { ScriptedAudioContext } from './scripted-audio.ts'

/**
 * The copy has a buffer of its own that starts at 0; the buffer behind a view could be longer or
 * start elsewhere.
 */
const numbers = (pcm: Uint8Array) => [...new Int16Array(pcm.slice().buffer)]

// Each chunk is 40 ms, which is 960 samples at 24,000 Hz. The first piece may be one sample short,
// but those after it are full.
it.each([
  [24_000, 960, 959, 960],
  [48_000, 1920, 960, 960],
  [16_000, 640, 959, 960],
])('brings %i Hz to the rate of live voice without a seam', (rate, chunk, first, next) => {
  // Starts each chunk at the phase where the last one stopped, so the three form one unbroken 100
  // Hz tone.
  const wave = (from: number) =>
    Float32Array.from({ length: chunk }, (_, at) => Math.sin((2 * Math.PI * 100 * (from + at)) / rate))
  const encoder = new LivePcmEncoder(rate)
  const pieces = [0, 1, 2].map(piece => numbers(encoder.encode(wave(piece * chunk))))
  expect(pieces.map(piece => piece.length)).toEqual([first, next, next])
  const differences = pieces.flat().map((value, at) => value - 32_767 * Math.sin((2 * Math.PI * 100 * at) / 24_000))
  // Near its zero crossings this tone changes by about 858 per sample, so one sample lost or
  // doubled at a seam would go far beyond 30.
  expect(Math.max(...differences.map(Math.abs))).toBeLessThan(30)
})

it('holds samples to what can be sent, and refuses what is no sound', () => {
  const encoder = new LivePcmEncoder(24_000)
  // Six samples go in and five come out: the last 0 is not part of this piece.
  expect(numbers(encoder.encode(Float32Array.of(1, -1, 1.5, Number.NaN, 0.5, 0)))).toEqual([
    32_767, -32_768, 32_767, 0, 16_384,
  ])
  expect(() => encoder.encode(new Float32Array(96_001))).toThrow('The microphone audio chunk is too large.')
  for (const rate of [7999, 192_001, Number.NaN]) expect(() => new LivePcmEncoder(rate)).toThrow('not supported')
  // The low byte comes first: 0, 128 is -32,768 and 0, 64 is 16,384, each divided by 32,768.
  expect(pcm16ToFloat32(Uint8Array.of(0, 128, 0, 64))).toEqual(Float32Array.of(-1, 0.5))
  // 3 bytes end in half a sample; 192,002 make whole samples but are too many.
  for (const size of [3, 192_002]) expect(() => pcm16ToFloat32(new Uint8Array(size))).toThrow('chunk is invalid')
})

it('measures where a sound is, and follows it', () => {
  const spectrum = new Uint8Array(512)
  // Each band is 24,000 / 1,024 = 23.4 Hz wide, so band 20 lies near 469 Hz, within the middle
  // range.
  spectrum[20] = 255
  const loud = measureAudioActivity(new Float32Array(1024).fill(0.1), spectrum, 24_000)
  // The level is the root of 0.1 - 0.004, times 2.2. The full byte 255 makes `mid` equal to it.
  expect(loud).toEqual({ level: expect.closeTo(0.682, 3), low: 0, mid: loud.level, high: 0 })
  expect(measureAudioActivity(new Float32Array(1024).fill(0.0039), spectrum, 24_000)).toEqual(SILENT_AUDIO_ACTIVITY)
  expect(smoothAudioActivity(loud, SILENT_AUDIO_ACTIVITY, 0)).toEqual(loud)
  // 55 ms is the time constant for rising, after which about 63% of the way is done.
  expect(smoothAudioActivity(SILENT_AUDIO_ACTIVITY, loud, 55).level).toBeCloseTo(loud.level * (1 - 1 / Math.E))
})

it.each([
  [-1, '0:00'],
  [59_500, '1:00'],
  [125_000, '2:05'],
])('writes %i ms as %s', (time, label) => expect(durationLabel(time)).toBe(label))

let context: ScriptedAudioContext
let player: LiveAudioPlayer
const onPlaying = vi.fn()
const onDrained = vi.fn()
/** Of so many seconds. */
const sound = (seconds: number) => new Uint8Array(seconds * 48_000)

beforeEach(() => {
  context = new ScriptedAudioContext()
  vi.clearAllMocks()
  player = new LiveAudioPlayer(
    () => context as unknown as AudioContext,
    () => 2,
    onPlaying,
    onDrained,
  )
})

it('plays the pieces of a response one after the other, and tells of its end once', () => {
  player.append('a', sound(1))
  player.append('a', sound(0.5))
  expect(context.sources.map(source => source.startedAt)).toEqual([0.015, 1.015])
  expect(context.gains).toEqual([1, 1])
  // 15 ms of lead, then 1,000 and 500 ms of sound.
  expect(player.bufferedMs()).toBeCloseTo(1515)
  player.finish('b')
  context.sources[0]?.end()
  // The response is finished, but its second piece still plays, so its end is not told yet.
  player.finish('a')
  expect(onDrained).not.toHaveBeenCalled()
  context.sources[1]?.end()
  expect(onPlaying).toHaveBeenLastCalledWith(false)
  expect(onDrained).toHaveBeenCalledExactlyOnceWith('a')
})

it('counts what was heard of an interrupted response, and plays nothing more of it', () => {
  player.append('a', sound(1))
  context.currentTime = 0.6
  // The sound began at 0.015, so 0.5 s has reached the output; `currentTime` would have given 585
  // ms.
  context.outputTime = 0.515
  expect(player.interruption('b')).toBeNull()
  expect(player.interruption()).toEqual({ itemId: 'a', audioEndMs: 500 })
  expect(context.sources[0]?.stopped).toBe(true)
  expect(player.append('a', sound(1))).toBe(false)
  expect(player.begin('a')).toBe(false)
  expect(player.interruption()).toBeNull()
  player.begin('b')
  // Nothing was appended to `b`, so finishing it tells of its end at once. The interrupted `a` is
  // never reported as drained.
  player.finish('b')
  expect(onDrained).toHaveBeenCalledExactlyOnceWith('b')
})

it('takes a minute of sound in advance', () => {
  for (let piece = 0; piece < 14; piece++) player.append('a', sound(4))
  // 14 pieces of 4 s and this one make 59.9 s. Another 0.2 s would pass 60, and the refused piece
  // leaves no source behind.
  player.append('a', sound(3.9))
  expect(() => player.append('a', sound(0.2))).toThrow('Live voice playback is too far behind.')
  expect(context.sources).toHaveLength(15)
})
