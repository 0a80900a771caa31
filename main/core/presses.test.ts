/*
 * Tests which presses may answer a question, with a clock moved by hand. Each test notes presses
 * at chosen moments and then asks `take` whether one of them counts. The table covers single
 * questions, with and without time to read them; the tests after it cover presses shared between
 * questions, and buttons that always stand there.
 */
import { expect, it } from 'vitest'
import { ManualClock } from './manual-clock.ts'
import { Presses } from './presses.ts'

const START = 10_000

/** What a question that is shown after 10 seconds may be answered by. Each press is so many milliseconds after it. */
it.each([
  ['nothing', [], false, false],
  ['a press that came before', [-2_000], false, false],
  ['one that came too early to have read it', [999], true, false],
  ['one that came later', [1_000], true, true],
  ['a double click that began before', [-100, 100], true, false],
  ['an early press and another soon after', [900, 1_800], true, false],
  ['an early press and another a second later', [900, 1_900], true, true],
  ['steady clicking', Array.from({ length: 40 }, (_, at) => at * 300), true, false],
  ['a press in the text, and the button at once', [1_500, 1_700], true, true],
])('%s', async (_, presses, shown, read) => {
  const clock = new ManualClock()
  // One for each way of asking: `take` uses the press up, so a second question to the same object
  // would be refused.
  const [given, readFirst] = [new Presses(clock), new Presses(clock)]
  for (const after of presses) {
    // Moves to an absolute moment, so the presses of a row must stand in ascending order.
    await clock.pass(START + after - clock.elapsed())
    for (const each of [given, readFirst]) each.note()
  }
  expect(given.take('a', { since: START })).toBe(shown)
  expect(readFirst.take('b', { since: START, read: true })).toBe(read)
})

it('lets no press answer two questions, and the one that brought the window to the front none', async () => {
  const clock = new ManualClock()
  const presses = new Presses(clock)
  const question = { since: 0, read: true }
  const press = async (after: number) => {
    await clock.pass(after)
    presses.note()
    return ['approval', 'consent'].map(what => presses.take(what, question))
  }
  expect(await press(5_000)).toEqual([true, false])
  await clock.pass(5_000)
  // Putting the wall clock back an hour changes nothing, since Presses measures by `elapsed`.
  clock.turn(-3_600_000)
  presses.comeToFront()
  // The window came to the front at 10_000 and this press falls at 10_020, too early to have read
  // anything. The next, at 11_120, is late enough.
  expect(await press(20)).toEqual([false, false])
  expect(await press(1_100)).toEqual([true, false])
  presses.allow('microphone')
  await clock.pass(2_000)
  // The last press was at 11_120, and this question has been in view since 12_120.
  expect(presses.take('consent', { since: clock.elapsed() - 1_000 })).toBe(false)
  // The first is granted by `allow`, which is then spent, the second by the press at 11_120;
  // nothing is left for the third.
  expect(['microphone', 'microphone', 'microphone'].map(what => presses.take(what, 'recently'))).toEqual([
    true,
    true,
    false,
  ])
})

it('lets a press set off one thing of a kind, and soon', async () => {
  const clock = new ManualClock()
  const presses = new Presses(clock)
  expect(presses.take('call', 'recently')).toBe(false)
  presses.note()
  expect(['call', 'microphone', 'call'].map(what => presses.take(what, 'recently'))).toEqual([true, true, false])
  presses.note()
  // One millisecond beyond the 10_000 for which a press counts.
  await clock.pass(10_001)
  expect(presses.take('call', 'recently')).toBe(false)
})
