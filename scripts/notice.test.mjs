/*
 * Holds NOTICE to what the lock file and installed packages yield now.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { notice } from './notice.mjs'

it('names every work in a package (else run scripts/notice.mjs)', () => {
  expect(readFileSync('NOTICE', 'utf8')).toBe(notice())
  // Stands for a package without a stated licence.
  expect(notice()).not.toContain('not named')
})
