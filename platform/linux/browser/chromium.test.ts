/*
 * Tests the flags, the search for a program and the first settings of the browser without starting
 * one. Flags are compared as plain lists, while the profile is written to a real temporary folder,
 * where each step builds on the file that the step before left.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { chromiumFlags, createProfile, findChromium } from './chromium.ts'

it('keeps the sandbox of the browser on for everyone but root', () => {
  // Keeps only flags that would weaken the browser, so an empty list means that none was given.
  const weakened = (userId: number | undefined) =>
    chromiumFlags('/profile', userId).filter(flag => /sandbox|single-process|disable-web-security/.test(flag))
  expect(weakened(1000)).toEqual([])
  expect(weakened(undefined)).toEqual([])
  expect(weakened(0)).toEqual(['--no-sandbox'])
})

it('keeps the browser from calling its maker, whatever else shall be found elsewhere', () => {
  const flags = chromiumFlags('/profile', 1000, ['--host-resolver-rules=MAP till.test 127.0.0.1', '--mute-audio'])
  // The browser obeys a single flag of this kind, so the caller's rules must be merged into it,
  // ahead of the built-in ones.
  expect(flags.filter(flag => flag.startsWith('--host-resolver-rules'))).toEqual([
    expect.stringMatching(/=MAP till\.test 127\.0\.0\.1, MAP \*\.google\.com ~NOTFOUND/),
  ])
  expect(flags).toContain('--mute-audio')
})

it('says what is missing where no browser is installed', async () => {
  await expect(findChromium('/nowhere:')).rejects.toThrow('Please install the package "chromium".')
})

it('gives the browser its settings once, also after a first start that left an empty file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-profile-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'Default/Preferences')
  const own = { browser: { custom_chrome_frame: false } }
  await createProfile(folder)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject(own)
  // A size of zero counts as no settings, so the next call writes them again.
  writeFileSync(file, '')
  await createProfile(folder)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject(own)
  // Now the file has content, and a further call must leave it alone.
  writeFileSync(file, '{"changed":"by the browser"}')
  await createProfile(folder)
  expect(readFileSync(file, 'utf8')).toContain('changed')
})
