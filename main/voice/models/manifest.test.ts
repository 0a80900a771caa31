/*
 * Checks what the manifest parser keeps, drops and refuses, how a voice is chosen, and where a
 * member of an archive is put. Most manifests start from the models of scripted-models.ts with a
 * field or two changed, so the expected sentence points at that change.
 */
import { expect, it } from 'vitest'
import { parseVoiceModelManifest, selectVoice } from './manifest.ts'
import { manifestWith, recognizer, voice } from './scripted-models.ts'
import { safeArchiveMemberPath } from './unpack.ts'

it('keeps the known fields of each model alone', () => {
  const sha256 = 'AB'.repeat(32)
  // The description is one character over its 240 and default isn't true, so both are dropped
  // without failing the entry. The unknown secret goes too, and the digest comes back in lower
  // case.
  const given = { ...voice(), sha256, description: 'd'.repeat(241), license: 'free', default: 'yes', secret: 1 }
  const [, read] = parseVoiceModelManifest(manifestWith(given)).models
  expect(read).toEqual({ ...voice(), sha256: sha256.toLowerCase(), license: 'free' })
})

// Two limits are tried just past their edge: 51 models where 50 may be listed, and one byte more
// than 2 GiB. The row with another name and archive repeats the id alone, so it gets the sentence
// for doubles.
it.each([
  [{ schemaVersion: 2, models: [] }, 'not in a format this version'],
  [{ schemaVersion: 1, models: [] }, 'lists no usable models'],
  [{ schemaVersion: 1, models: Array(51).fill(voice()) }, 'lists no usable models'],
  [manifestWith(null), 'lists an invalid model'],
  [manifestWith({ ...voice(), size: 0 }), 'entry clara is incomplete or invalid'],
  [manifestWith({ ...voice(), size: 2 ** 31 + 1 }), 'entry clara is incomplete'],
  [manifestWith({ ...voice(), name: 'a..b' }), 'entry clara is incomplete'],
  [manifestWith({ ...voice(), files: { model: '../m', tokens: 't', dataDir: 'd' } }), 'entry clara is incomplete'],
  [manifestWith({ ...voice(), id: undefined }), 'entry (unnamed) is incomplete'],
  [manifestWith({ ...voice(), id: 'a b' }), 'The voice model id a b is not valid.'],
  [manifestWith(voice(), { ...voice(), name: 'other', archive: 'other.tar.bz2' }), 'lists clara twice'],
  [manifestWith(voice(), { ...voice(), id: 'b', name: 'Voice-Clara' }), 'entry b is incomplete or invalid'],
  [manifestWith({ ...voice(), name: 'manifest.json' }), 'entry clara is incomplete or invalid'],
  [{ schemaVersion: 1, models: [voice()] }, 'has no speech recognition model'],
  [{ schemaVersion: 1, models: [recognizer()] }, 'has no voice'],
])('refuses %j', (manifest, sentence) => {
  expect(() => parseVoiceModelManifest(manifest)).toThrow(sentence)
})

it('chooses the requested voice, else the default one, else the first', () => {
  // Listed second and marked as default, so an unknown id must pass over the first voice to reach
  // it.
  const other = { ...voice('martin'), default: true }
  const manifest = parseVoiceModelManifest(manifestWith(voice(), other))
  expect([selectVoice(manifest, 'clara').id, selectVoice(manifest, 'nobody').id]).toEqual(['clara', 'martin'])
  expect(selectVoice(parseVoiceModelManifest(manifestWith(voice())), 'nobody').id).toBe('clara')
})

it.each([
  ['./voice/model.onnx', 'model.onnx'],
  ['model.onnx', 'model.onnx'],
  ['voice/data/en dict+1', 'data/en dict+1'],
  ['data\\lang\\en', 'data/lang/en'],
  ['voice/', null],
  ['../escape', null],
  ['voice/../escape', null],
  ['/etc/passwd', null],
  ['C:/windows', null],
  ['a/./b', null],
  [`a/${'b'.repeat(202)}`, null],
])('puts the member %j at %j', (member, path) => {
  expect(safeArchiveMemberPath('voice', member)).toBe(path)
})
