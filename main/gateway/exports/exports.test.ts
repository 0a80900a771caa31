/*
 * Drives the two handlers of registerChosenFiles through scripted requests, with dialogs held in
 * memory and real files in a temporary folder. A test steers a dialog through platform.script and
 * reads from platform.calls which dialogs were opened. Folder, platform and session are made anew
 * before each test, so changes to them do not leak.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createMemoryPlatform, type MemoryPlatform } from '../../../platform/memory/index.ts'
import type { RequestKey } from '../../../shared/channels.ts'
import { scriptedRequests } from '../../core/scripted-requests.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { registerChosenFiles } from './index.ts'

let folder: string
let platform: MemoryPlatform
let session: Pick<DesktopSession, 'permissions' | 'companies'> | null
let ask: (key: RequestKey, value?: unknown) => Promise<unknown>

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-exports-test-'))
  platform = createMemoryPlatform()
  // The one right that both handlers ask for, and no company.
  session = { permissions: ['inventory'], companies: [] }
  const scripted = scriptedRequests()
  ask = scripted.ask
  registerChosenFiles(scripted.requests, {
    // Reads the variable at each request, so a test can reassign the session after the handlers
    // are registered.
    currentSession: () => session as DesktopSession | null,
    dialogs: platform.dialogs,
    liveWindow: () => null,
  })
})
afterEach(() => rm(folder, { recursive: true }))

it.each([
  ['saveFile', { content: 'a' }],
  ['selectProductMedia', undefined],
] as const)('%s needs the right to the products', async (key, input) => {
  // Other rights and a company do not make up for the missing one. Without a session the request
  // fails earlier, with another sentence.
  session = { permissions: ['dashboard', 'sales'], companies: [{ name: 'Acme', currency: 'EUR' }] }
  await expect(ask(key, input)).rejects.toThrow('The requested data scope is not available')
  session = null
  await expect(ask(key, input)).rejects.toThrow('No authorized Orvanta workspace is available')
  expect([...platform.calls.saveFile, ...platform.calls.openFiles]).toEqual([])
})

describe('an export', () => {
  // Each character outside the allowed set becomes one hyphen. A long name loses its middle and
  // keeps its ending: 96 letters and '.csv' make 100.
  it.each([
    ['Ümsatz 1/2.csv', '-msatz-1-2.csv'],
    ['a'.repeat(150), 'a'.repeat(100)],
    [`${'a'.repeat(150)}.csv`, `${'a'.repeat(96)}.csv`],
    ['', 'orvanta-export.csv'],
    [undefined, 'orvanta-export.csv'],
  ])('named %j is offered as %j', async (filename, suggested) => {
    // No path is scripted, so the save counts as cancelled, yet the suggestion is recorded.
    expect(await ask('saveFile', { filename, content: 'a' })).toBe(false)
    expect(platform.calls.saveFile[0]?.options.suggested).toBe(suggested)
  })

  it('is limited by its bytes, before any dialog', async () => {
    // 'é' takes two bytes: limit / 2 + 1 of them are two bytes over, though only about half the
    // limit in characters. Exactly limit / 2 still passes.
    const limit = 10 * 1024 * 1024
    platform.script.saveFile = join(folder, 'a.csv')
    for (const content of ['', 'é'.repeat(limit / 2 + 1), undefined])
      await expect(ask('saveFile', { content })).rejects.toThrow('The export is empty or too large to save')
    expect(platform.calls.saveFile).toEqual([])
    expect(await ask('saveFile', { content: 'é'.repeat(limit / 2) })).toBe(true)
    expect(await readFile(join(folder, 'a.csv'))).toHaveLength(limit)
    // Nothing else may be left beside the export after writing.
    expect(await readdir(folder)).toEqual(['a.csv'])
  })
})

describe('a product image', () => {
  // A number stands for that many bytes of repeated 'GIF89a'; text is written as latin1, so '\xff'
  // is a single byte.
  const choose = async (name: string, content: string | number) => {
    const path = join(folder, name)
    await writeFile(
      path,
      typeof content === 'number' ? Buffer.alloc(content, 'GIF89a') : Buffer.from(content, 'latin1'),
    )
    platform.script.openFiles = [path]
    return ask('selectProductMedia')
  }
  const tooLarge = 'Choose a JPEG, PNG, GIF or WebP image no larger than 5 MB'
  const mismatch = 'The selected file content does not match its file type'
  const limit = 5 * 1024 * 1024

  // The WebP sample has line breaks among its four size bytes, which a dot matches only with the s
  // flag.
  it.each<[string, string | number, string]>([
    ['A b.JPG', '\xff\xd8\xff\xe0', 'image/jpeg'],
    ['a.png', '\x89PNG\r\n\x1a\n', 'image/png'],
    ['a.gif', limit, 'image/gif'],
    ['a.webp', 'RIFF\n\0\r\xffWEBPVP8 ', 'image/webp'],
  ])('%s is read', async (name, content, mimeType) => {
    const bytes = typeof content === 'number' ? Buffer.alloc(content, 'GIF89a') : Buffer.from(content, 'latin1')
    expect(await choose(name, content)).toEqual({ name, mimeType, dataBase64: bytes.toString('base64') })
  })

  it.each<[string, string | number, string]>([
    ['a.jpg', '\x89PNG\r\n\x1a\n', mismatch],
    ['a.gif', 'GIF88a', mismatch],
    ['a.webp', 'RIFF1234WAVE', mismatch],
    ['a.png', '', tooLarge],
    ['a.gif', limit + 1, tooLarge],
    ['a.svg', '<svg>', tooLarge],
  ])('%s is refused', async (name, content, sentence) => {
    await expect(choose(name, content)).rejects.toThrow(sentence)
  })

  it('is one file, and asked for without a value', async () => {
    // A folder with an image's name passes the extension but is no file.
    await mkdir(join(folder, 'b.png'))
    platform.script.openFiles = [join(folder, 'b.png')]
    await expect(ask('selectProductMedia')).rejects.toThrow(tooLarge)
    platform.script.openFiles = ['/a.png', '/b.png']
    expect(await ask('selectProductMedia')).toBeNull()
    // Empties the record, so that the last check speaks of the last request alone.
    platform.calls.openFiles.length = 0
    await expect(ask('selectProductMedia', null)).rejects.toThrow('This product media request is not supported')
    expect(platform.calls.openFiles).toEqual([])
  })
})
