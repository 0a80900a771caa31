/*
 * Runs the two assertions on folder paths and file names over tables of values and expected
 * verdicts. A helper turns a refusal into false, so accepted and refused values can share a table.
 */
import { expect, it } from 'vitest'
import { assertFileName, assertFolderPath } from './file-names.ts'

const passes = (check: () => void): boolean => {
  try {
    check()
    return true
  } catch (failure) {
    // Only the refusal itself counts as false: any other failure breaks the test instead of
    // passing for a refused value.
    expect(failure).toEqual(new Error('This API request is not supported'))
    return false
  }
}

// The last two rows meet the limit of 1024: "Home/" and 1019 letters just fit, one more doesn't.
it.each<[path: unknown, relative: boolean, home: boolean]>([
  ['', true, false],
  ['Home', true, true],
  ['Home/Invoices/2026', true, true],
  ['home', true, false],
  ['Invoices', true, false],
  ['/Home', false, false],
  ['Home/', false, false],
  ['Home//a', false, false],
  ['Home/..', false, false],
  ['Home/./a', false, false],
  ['Home/ a', false, false],
  ['Home\\a', false, false],
  ['Home/a\tb', false, false],
  [' ', false, false],
  [null, false, false],
  [`Home/${'a'.repeat(1019)}`, true, true],
  [`Home/${'a'.repeat(1020)}`, false, false],
])('reads the folder %j', (path, relative, home) => {
  expect(passes(() => assertFolderPath(path, 'relative'))).toBe(relative)
  expect(passes(() => assertFolderPath(path, 'home'))).toBe(home)
})

it.each([
  ['.hidden', true],
  ['a'.repeat(255), true],
  ['a'.repeat(256), false],
  ['', false],
  [' a', false],
  ['.', false],
  ['..', false],
  ['a/b', false],
  ['a\\b', false],
  ['a\nb', false],
])('reads the file name %j', (name, accepted) => {
  expect(passes(() => assertFileName(name))).toBe(accepted)
})
