/*
 * Pins the wording of times and sizes in the list of files, with the dash for what is missing.
 */
import { expect, it } from 'vitest'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { modifiedLabel, sizeLabel } from './file-labels.ts'

/**
 * Uses the locale and time zone of the machine, so the expected text holds wherever the tests run.
 */
const inWords = (time: Date) => time.toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })

// A time without an offset counts as local; 09:12 at +04:00 is 05:12 in UTC.
it.each([
  [null, '—'],
  ['2026-03-11 09:12:00.123456', inWords(new Date(2026, 2, 11, 9, 12))],
  ['2026-03-11T09:12:00+04:00', inWords(new Date(Date.UTC(2026, 2, 11, 5, 12)))],
  ['some day', 'some day'],
])('writes the time %j as %j', (value, label) => expect(modifiedLabel(value)).toBe(label))

// 4,000,000 / 1,048,576 is 3.81, written as 3.8 MB.
it.each<[Partial<WorkspaceFileItem>, vyn: boolean, string]>([
  [{ isFolder: true, fileSize: 1 }, true, '1 file'],
  [{ isFolder: true, fileSize: 0 }, true, '0 files'],
  [{ isFolder: true, fileSize: 0 }, false, '—'],
  [{ fileSize: 0 }, false, '—'],
  [{ fileSize: 1_023 }, false, '1023 B'],
  [{ fileSize: 4_000_000 }, true, '3.8 MB'],
  [{ fileSize: 25_165_824 }, true, '24 MB'],
])('writes the size of %j as %s', (item, vyn, label) => expect(sizeLabel(item as WorkspaceFileItem, vyn)).toBe(label))
