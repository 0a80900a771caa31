import { expect, it } from 'vitest'
import { chromiumFlags, findChromium } from './chromium.ts'

it('keeps the sandbox of the browser on for everyone but root', () => {
  const weakened = (userId: number | undefined) =>
    chromiumFlags('/profile', userId).filter(flag => /sandbox|single-process|disable-web-security/.test(flag))
  expect(weakened(1000)).toEqual([])
  expect(weakened(undefined)).toEqual([])
  expect(weakened(0)).toEqual(['--no-sandbox'])
})

it('says what is missing where no browser is installed', async () => {
  await expect(findChromium('/nowhere:')).rejects.toThrow('Please install the package "chromium".')
})
