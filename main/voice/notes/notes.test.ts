/*
 * Runs the note store against a real temporary folder, fresh for each test, and checks the draft
 * limits and the WAV encoder by their results. The store tests look at the files themselves as
 * well as at what the store answers, and damage the index by hand between saves.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { sanitizeNoteDraft, VoiceNoteStore } from './note-store.ts'
import { encodeWav } from './wav.ts'

let folder: string
let notes: VoiceNoteStore
const draft = (kind: 'owner' | 'assistant', transcript = '') => ({ kind, durationMs: 1, peaks: [0.5], transcript })
const bytes = (text: string) => new TextEncoder().encode(text)
const idsOf = async (chat = 7) => (await notes.list(chat)).map(({ messageId }) => messageId)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvanta-notes-'))
  notes = new VoiceNoteStore(folder)
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

it('keeps one note for a message, and each of many that are saved at once', async () => {
  await notes.save(7, 5, draft('owner'), bytes('webm'))
  // The second save changes the format from webm to wav, so the first sound has to go.
  await notes.save(7, 5, draft('assistant', 'Hello'), bytes('wav'))
  expect(readdirSync(join(folder, '7')).sort()).toEqual(['5.wav', 'index.json'])
  expect(await notes.read(7, 5)).toEqual({ format: 'wav', bytes: bytes('wav') })

  await Promise.all([9, 3, 8, 4].map(id => notes.save(7, id, draft('owner'), bytes(`${id}`))))
  expect(await idsOf()).toEqual([3, 4, 5, 8, 9])
  // The index still lists note 8; only its sound is missing.
  rmSync(join(folder, '7/8.webm'))
  await expect(notes.read(7, 8)).rejects.toThrow('That voice note is no longer on this computer.')
})

it('drops entries that are none at the next save, but never an index that it could not read', async () => {
  const good = await notes.save(7, 5, draft('owner'), bytes('a'))
  const index = join(folder, '7/index.json')
  // The second entry is one character over the transcript limit, so it fails the schema.
  writeFileSync(index, JSON.stringify([good, { ...good, messageId: 6, transcript: 'x'.repeat(8001) }]))
  expect(await idsOf()).toEqual([5])
  // Valid JSON but no list, which counts as no notes: the next save leaves just its own.
  writeFileSync(index, '{}')
  await notes.save(7, 9, draft('owner'), bytes('a'))
  expect(JSON.parse(readFileSync(index, 'utf8'))).toHaveLength(1)

  rmSync(index)
  // A folder in the place of the index can't be read as a file, and is not the same as a missing
  // one.
  mkdirSync(index)
  await expect(notes.save(7, 10, draft('owner'), bytes('a'))).rejects.toThrow('could not be read')
})

it('holds what a note says to its limits', () => {
  // 250 peaks in all; the cut to 200 leaves these four and 196 zeros.
  const peaks = [2, -1, 'x', 0.5, ...Array(246).fill(0)]
  expect(sanitizeNoteDraft({ durationMs: 7_200_000, peaks, transcript: 'y'.repeat(8001) }, 'owner')).toEqual({
    kind: 'owner',
    durationMs: 3_600_000,
    peaks: [1, 0, 0, 0.5, ...Array(196).fill(0)],
    transcript: 'y'.repeat(8000),
  })
  expect(sanitizeNoteDraft({ durationMs: 12.5 }, 'owner').durationMs).toBe(13)
})

it('writes sound as 16 bits', () => {
  const file = new DataView(encodeWav(Float32Array.of(1, -1, 0.5, 7), 16_000).buffer)
  // 0.5 × 32,767 is 16,383.5, which rounds up to 16,384; 7 is held to 1 first.
  expect([44, 46, 48, 50].map(at => file.getInt16(at, true))).toEqual([32_767, -32_768, 16_384, 32_767])
  expect([4, 24, 28, 40].map(at => file.getUint32(at, true))).toEqual([44, 16_000, 32_000, 8])
})
