/*
 * Compares dateTimeMs with Date.parse of the same moment in UTC, for ISO dates, mail headers and
 * texts that must be refused.
 */
import { expect, it } from 'vitest'
import { dateTimeMs } from './plain-checks.ts'

it.each([
  ['2026-01-02', '2026-01-02T00:00:00Z'],
  ['2026-01-02T09:00:00.123456+05:30', '2026-01-02T03:30:00.123Z'],
  ['2026-01-02 09:00+0100', '2026-01-02T08:00:00Z'],
  ['Fri, 2 Jan 2026 09:00:00 GMT', '2026-01-02T09:00:00Z'],
  ['2 Jan 2026 09:00 -0200', '2026-01-02T11:00:00Z'],
  ['Mon, 5 Jan 2026 10:00:00 +0000 (UTC)', '2026-01-05T10:00:00Z'],
  ['Mon,  5 Jan 2026 10:00:00 EST', '2026-01-05T15:00:00Z'],
  ['5 Jul 2026 10:00 PDT', '2026-07-05T17:00:00Z'],
  ['5 Jan 2026 10:00 XYZ', null],
  ['2026-02-30T09:00:00Z', null],
  ['30 Feb 2026 09:00 GMT', null],
  ['2026-01-02T25:00:00Z', null],
  ['chat 5', null],
  ['2026', null],
  ['', null],
])('reads the time %j as %j', (text, time) => {
  // A null in the table stands for NaN, which toBe can match because it compares by Object.is, not
  // by ===.
  expect(dateTimeMs(text)).toBe(time === null ? Number.NaN : Date.parse(time))
})
