/*
 * Checks which requests to the files methods are let through. A table of valid values per endpoint
 * is the base: requestOf wraps them in the form that the policy prescribes, and passes turns the
 * assertion's outcome into a boolean. The tests then add, remove or replace members, and at last
 * break the form of the request itself.
 */
import { describe, expect, it } from 'vitest'
import { assertDesktopFilesRequest, desktopFilesPath, desktopFilesRequestPolicy } from './desktop-files.ts'
import type { Fields } from './plain-checks.ts'

const passes = (request: unknown): boolean => {
  try {
    assertDesktopFilesRequest(request)
    return true
  } catch (failure) {
    // A refusal counts only with this message. Had the code failed for another reason, such as a
    // TypeError, the test would fail here and not take it for a proper refusal.
    expect(failure).toEqual(new Error('This API request is not supported'))
    return false
  }
}

/**
 * The method comes from the policy, so values land in "params" or "body" as the endpoint requires.
 */
const requestOf = (endpoint: string, values: Fields) => {
  const entry = desktopFilesRequestPolicy.find(one => one.endpoint === endpoint)
  const path = desktopFilesPath(endpoint)
  return entry?.method === 'GET' ? { method: 'GET', path, params: values } : { method: 'POST', path, body: values }
}

/**
 * Holds required members only. The next test removes them one at a time and expects a refusal each
 * time, so an optional one such as the search of a list or keep_archive of unzip must stay out.
 */
const valid: Record<string, Fields> = {
  list: { folder: 'Home', page: 1, page_size: 100 },
  search: { text: 'a', kind: 'file', limit: 50 },
  create_folder: { name: 'a', parent: 'Home/b' },
  upload: { folder: 'Home', extract: 0, keep_archive: 1, files: [{ name: 'a', size: 1, mimeType: 'text/plain' }] },
  unzip: { name: 'f1' },
  move: { names: ['f1', 'Home/a'], folder: 'Home' },
  rename: { name: 'Home/a', file_name: 'b' },
  delete: { names: ['f1'] },
}

it.each(Object.entries(valid))('takes for %s what it needs, each of it, and nothing else', (endpoint, values) => {
  expect(passes(requestOf(endpoint, values))).toBe(true)
  expect(passes(requestOf(endpoint, { ...values, other: 1 }))).toBe(false)
  for (const key of Object.keys(values)) {
    // Copies all members but one, which leaves the shared table untouched.
    const { [key]: _, ...rest } = values
    expect(passes(requestOf(endpoint, rest)), key).toBe(false)
  }
})

const MB = 1024 * 1024
/**
 * The size is unknown in type, so that rows can pass a fraction or zero.
 */
const file = (size: unknown, mimeType = 'text/plain') => ({ name: 'a', size, mimeType })
/**
 * The names differ from each other, so 201 of them fail by their count and not as duplicates.
 */
const names = (count: number) => Array.from({ length: count }, (_, index) => `f${index}`)

// Limits are tried from both sides. Files of 25 MB and 20 MB just fill a request, and one byte
// more is refused. The same path of 141 characters is taken as a folder but refused as the name of
// a record.
it.each<[accepted: boolean, endpoint: string, changes: Fields]>([
  [true, 'list', { search: '' }],
  [false, 'list', { search: 'a'.repeat(141) }],
  [false, 'list', { page: 100_001 }],
  [false, 'list', { page_size: 101 }],
  [false, 'search', { text: ' ' }],
  [false, 'search', { kind: 'all' }],
  [false, 'search', { limit: 51 }],
  [false, 'unzip', { name: 'Home/a' }],
  [true, 'unzip', { keep_archive: 1 }],
  [false, 'unzip', { keep_archive: true }],
  [false, 'upload', { extract: '1' }],
  [true, 'move', { names: names(200) }],
  [false, 'move', { names: names(201) }],
  [false, 'move', { names: [] }],
  [false, 'move', { names: ['f1', 'f1'] }],
  [false, 'move', { names: ['Other/a'] }],
  [true, 'move', { folder: `Home/${'a'.repeat(136)}` }],
  [false, 'move', { names: [`Home/${'a'.repeat(136)}`] }],
  [true, 'upload', { files: Array(20).fill(file(1)) }],
  [false, 'upload', { files: Array(21).fill(file(1)) }],
  [true, 'upload', { files: [file(25 * MB), file(20 * MB)] }],
  [false, 'upload', { files: [file(25 * MB), file(20 * MB + 1)] }],
  [false, 'upload', { files: [file(25 * MB + 1)] }],
  [false, 'upload', { files: [file(0)] }],
  [false, 'upload', { files: [file(1.5)] }],
  [false, 'upload', { files: [file(1, 'text/plain; charset=utf-8')] }],
  [false, 'upload', { files: [{ ...file(1), path: '/a' }] }],
])('%s: %s with %j', (accepted, endpoint, changes) => {
  expect(passes(requestOf(endpoint, { ...valid[endpoint], ...changes }))).toBe(accepted)
})

describe('the form of a request', () => {
  const list = requestOf('list', valid.list ?? {})
  // The purge path has the right prefix but no entry in the policy. The changed method fails
  // earlier, as a POST must have a body and no params.
  it.each([
    ['another method', { ...list, method: 'POST' }],
    ['a body beside the parameters', { ...list, body: {} }],
    ['another path', { ...list, path: desktopFilesPath('purge') }],
    ['a list', [list]],
  ])('is refused with %s', (_, request) => expect(passes(request)).toBe(false))
})
