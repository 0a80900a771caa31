/*
 * Runs each name through both modes of safeFileName.
 */
import { expect, it } from 'vitest'
import { safeFileName } from './safe-file-name.ts'

// With 255 bytes at most, '.pdf' leaves 251, which is 125 two-byte letters; 63 four-byte signs
// make 252. Plain letters meet the 190-unit limit first: 186 plus '.tar'.
it.each([
  ['a/b\\c\u0001d.pdf', 'cd.pdf', 'a-b-cd.pdf'],
  ['What: now?. .', 'What: now?. .', 'What- now-'],
  ['..', 'file', 'file'],
  ['\u0007', 'file', 'file'],
  [`${'ж'.repeat(200)}.pdf`, `${'ж'.repeat(125)}.pdf`, `${'ж'.repeat(125)}.pdf`],
  [`${'🧾'.repeat(100)}`, '🧾'.repeat(63), '🧾'.repeat(63)],
  [`${'a'.repeat(300)}.tar`, `${'a'.repeat(186)}.tar`, `${'a'.repeat(186)}.tar`],
])('makes %j safe here and everywhere', (name, here, everywhere) => {
  expect(safeFileName(name, { otherwise: 'file' })).toBe(here)
  expect(safeFileName(name, { otherwise: 'file', everywhere: true })).toBe(everywhere)
})
