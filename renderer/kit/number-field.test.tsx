// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, expect, it } from 'vitest'
import { NumberField } from './number-field.tsx'
import { notNegative, readNumber, type TypedNumber } from './read-number.ts'

// `getByLabelText` throws when two fields match, so a rendered tree must not outlive its test.
afterEach(cleanup)

// A single comma before exactly three digits groups them, so "1,250" is 1250, unless the whole
// part is 0: "0,125" stays 0.125. A single point is decimal, so "1.250" is 1.25. Groups of two
// pass before a last group of three, as in "1,25,000", but not after a first group of three or
// mixed with other threes.
it.each([
  ['', ''],
  ['12,50', 12.5],
  ['12.50', 12.5],
  ['0,125', 0.125],
  ['12,', 12],
  ['1.250', 1.25],
  ['1,2345', 1.2345],
  ['1,250', 1250],
  ['12,500', 12500],
  ['-1,250', -1250],
  ['1,25,000', 125000],
  ['12,50,00,000.5', 125000000.5],
  ['1,234.50', 1234.5],
  ['1.234,50', 1234.5],
  ['1,234,567', 1234567],
  [' 1 234,5 ', 1234.5],
  ['1\u202f234.567', 1234.567],
  ["12'500", 12500],
  ['-3,5', -3.5],
  ['－１，２５０．５', -1250.5],
  ['١٬٢٥٠٫٥', 1250.5],
  ['۱۲', 12],
  ['1e-7', 1e-7],
  ['1e999', Number.NaN],
  ['123,45,678', Number.NaN],
  ['1,25,125,000', Number.NaN],
  ['1,234,5', Number.NaN],
  ['1,25,00', Number.NaN],
  ['1.2.3', Number.NaN],
  ['12 50', Number.NaN],
  ['AED 5', Number.NaN],
  ['0x10', Number.NaN],
])('reads %j as %d', (text, value) => {
  // `toBe` compares with `Object.is`, so the NaN rows can match.
  expect(readNumber(text).value).toBe(value)
})

/**
 * Hands back a number that may differ from the text in the field: "-55" returns as 0.
 */
const Price = ({ told }: { told: (value: number) => void }) => {
  const [value, setValue] = useState<TypedNumber>(8)
  return (
    <NumberField
      label="Price"
      min={0}
      value={value}
      onChange={next => {
        setValue(notNegative(next))
        told(notNegative(next))
      }}
    />
  )
}

it('keeps what is typed, says what is no number, and writes the number when it is left', async () => {
  let price = 8
  render(<Price told={value => (price = value)} />)
  const user = userEvent.setup()
  const field = screen.getByLabelText<HTMLInputElement>('Price')
  const type = async (text: string) => {
    await user.clear(field)
    await user.type(field, text)
  }
  await type('12,50')
  expect([price, field.value]).toEqual([12.5, '12,50'])
  fireEvent.blur(field)
  expect(field.value).toBe('12.5')

  // At "8,64" the reading is still 8.64; the last digit turns the comma into a grouping one.
  await type('8,645')
  fireEvent.blur(field)
  expect([price, field.value]).toEqual([8645, '8645'])

  await type('8,6,5')
  fireEvent.blur(field)
  expect([price, field.value]).toEqual([Number.NaN, '8,6,5'])
  screen.getByText('Not a number.')

  // A negative reading keeps its text beside the 0 the form holds, until blur writes that 0.
  await type('-55')
  expect([price, field.value]).toEqual([0, '-55'])
  fireEvent.blur(field)
  expect(field.value).toBe('0')
  // Up to 2, back down to 0; the third step would give -1, which `min` stops.
  await user.type(field, '{ArrowUp}{ArrowUp}{ArrowDown}{ArrowDown}{ArrowDown}')
  expect(price).toBe(0)

  await user.clear(field)
  await user.paste('1,234.50')
  expect(price).toBe(1234.5)
})
