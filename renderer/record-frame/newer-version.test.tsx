import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { KnownFailure } from '../../shared/failures.ts'
import { useNewerVersion } from './newer-version.tsx'

const box = { uom: 'Box', conversionFactor: 6 }
const pair = { uom: 'Pair', conversionFactor: 2 }

type Values = Record<string, unknown>

/** Whether a change is held back. The one before it, if any, was sent and got no answer. */
const isHeldBack = async (shown: Values, sent: Values | null, now: Values, change: Values): Promise<boolean> => {
  const { result } = renderHook(() => useNewerVersion<Values>('lamp'))
  act(() => result.current.begin(shown))
  const save = (changes: Values, stored: Values, write: () => Promise<unknown>) =>
    act(() =>
      result.current.saveOwn(changes, stored, write).then(
        () => '',
        ({ message }: Error) => message,
      ),
    )
  if (sent) await save(sent, shown, () => Promise.reject(new KnownFailure('unavailable', 'No answer')))
  return (await save(change, now, async () => {})) !== ''
}

it.each<[string, Values, Values, Values]>([
  ['a price by a cent', { price: 12 }, { price: 12.01 }, { price: 12.02 }],
  ['a price to a cent beside the own one', { price: 10 }, { price: 12.01 }, { price: 12 }],
  ['a price that is cleared here', { price: 10 }, { price: 12 }, { price: '' }],
  ['a row', { units: [box, pair] }, { units: [box, { ...pair, conversionFactor: 3 }] }, { units: [box] }],
])('holds a save back when somebody else has changed %s', async (_, shown, now, change) => {
  expect(await isHeldBack(shown, null, now, change)).toBe(true)
})

it.each<[string, Values, Values, Values]>([
  ['12 in another way', { price: 12 }, { price: '12.00' }, { price: 13 }],
  ['rows in another order', { units: [box, pair] }, { units: [pair, box] }, { units: [box] }],
  ['no rows in another way', { units: [] }, {}, { units: [box] }],
  ['the own change', { units: [box] }, { units: [{ ...pair, idx: 1 }, box] }, { units: [box, pair] }],
])('takes %s for no change', async (_, shown, now, change) => {
  expect(await isHeldBack(shown, null, now, change)).toBe(false)
})

it.each<[string, Values, Values, boolean]>([
  ['as it was sent', { name: 'Lamp' }, { name: 'Lamp' }, false],
  ['trimmed', { name: 'Lamp ' }, { name: 'Lamp' }, false],
  ['rounded to cents', { price: 12.346 }, { price: 12.35 }, false],
  ['rounded to more decimals', { factor: 0.33333 }, { factor: 0.333 }, false],
  ['with its rows in order', { units: [pair, box] }, { units: [{ ...box, idx: 1 }, pair] }, false],
  ['with a value of the site’s own', { picture: undefined }, { picture: '/files/1.png' }, false],
  ['and changed by somebody else', { name: 'Lamp' }, { name: 'Lantern' }, true],
  ['and changed by a cent', { price: 12.34 }, { price: 12.35 }, true],
  ['and changed by a tenth of a cent', { price: 12.345 }, { price: 12.346 }, true],
  ['and written where it was cleared', { name: '' }, { name: 'Lantern' }, true],
  ['and changed in another field', { name: 'Lamp' }, { name: 'Lamp', price: 7 }, true],
])('knows a save without an answer again that is stored %s', async (_, sent, now, heldBack) => {
  const shown = { name: 'Old', price: 5, factor: 1, units: [], picture: '/files/0.png' }
  const change = { name: 'New', price: 6, factor: 2, units: [{ ...box, conversionFactor: 9 }], picture: '' }
  expect(await isHeldBack(shown, sent, { ...shown, ...now }, change)).toBe(heldBack)
})
