/*
 * Capitalised statuses find their lower-case keys; 'Paid' has none and falls back to success.
 */
import { expect, it } from 'vitest'
import { statusTone } from './status-tone.ts'

it('gives no claim the colour of success that nobody will pay', () => {
  expect(['Rejected', 'Cancelled', 'Paid'].map(status => statusTone(status))).toEqual(['danger', 'danger', 'success'])
})
