/*
 * Checks the text of amounts, check marks and plain numbers, among them an amount that is text
 * already.
 */
import { expect, it } from 'vitest'
import type { RecordField } from '../../shared/records.ts'
import { displayField } from './record-facts.tsx'

it.each<[Pick<RecordField, 'type' | 'value' | 'currency'>, string]>([
  [{ type: 'Currency', value: 1250.5 }, 'USD 1,250.50'],
  [{ type: 'Currency', value: 1250, currency: 'KWD' }, 'KWD 1,250.000'],
  [{ type: 'Currency', value: 0.125, currency: 'KWD' }, 'KWD 0.125'],
  [{ type: 'Currency', value: 'on request' }, 'on request'],
  [{ type: 'Check', value: 0 }, 'No'],
  [{ type: 'Check', value: 1 }, 'Yes'],
  [{ type: 'Data', value: 1234.567 }, '1,234.57'],
])('shows %o as %s', (field, text) => {
  // The empty name holds no "percent", so no sign is added; USD serves the amounts that name no
  // currency.
  expect(displayField({ field: '', label: '', ...field }, 'USD')).toBe(text)
})
