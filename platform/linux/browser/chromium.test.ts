import { expect, it } from 'vitest'
import { chromiumFlags, findChromium } from './chromium.ts'

it('keeps the sandbox of the browser on for everyone but root', () => {
  const weakened = (userId: number | undefined) =>
    chromiumFlags('/profile', userId).filter(flag => /sandbox|single-process|disable-web-security/.test(flag))
  expect(weakened(1000)).toEqual([])
  expect(weakened(undefined)).toEqual([])
  expect(weakened(0)).toEqual(['--no-sandbox'])
})

it('keeps the browser from calling its maker, whatever else shall be found elsewhere', () => {
  const flags = chromiumFlags('/profile', 1000, ['--host-resolver-rules=MAP till.test 127.0.0.1', '--mute-audio'])
  expect(flags.filter(flag => flag.startsWith('--host-resolver-rules'))).toEqual([
    expect.stringMatching(/=MAP till\.test 127\.0\.0\.1, MAP \*\.google\.com ~NOTFOUND/),
  ])
  expect(flags).toContain('--mute-audio')
})

it('says what is missing where no browser is installed', async () => {
  await expect(findChromium('/nowhere:')).rejects.toThrow('Please install the package "chromium".')
})
