/*
 * Plays a refusal and then a consent through the question, with scripted dialog answers and a
 * clock moved by hand.
 */
import { expect, it } from 'vitest'
import { createMemoryPlatform } from '../../../platform/memory/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { createRightsQuestion } from './rights-question.ts'

it('asks for one right at a time, and not again soon after a no', async () => {
  const { calls, dialogs, script } = createMemoryPlatform()
  const clock = new ManualClock()
  const ask = createRightsQuestion(dialogs, () => null, clock)
  script.confirm = false
  // Not awaited, so its dialog is still open when the second question comes.
  const refused = ask('Let Vyn read?')
  await expect(ask('Let Vyn act?')).rejects.toThrow('first')
  await expect(refused).rejects.toThrow('You did not allow this.')
  script.confirm = true
  await expect(ask('Let Vyn read?')).rejects.toThrow('Try again in a minute.')
  // The repeated question was turned down without a dialog.
  expect(calls.confirm).toHaveLength(1)
  // The wait is over at exactly one minute.
  await clock.pass(60_000)
  await ask('Let Vyn read?')
  expect(calls.confirm).toHaveLength(2)
})
