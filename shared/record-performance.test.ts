/*
 * Feeds normalizeRecordPerformance one whole answer and variants of it. Each variant replaces
 * top-level members of that answer, so the error that follows comes from the change alone.
 */
import { expect, it } from 'vitest'
import { normalizeRecordPerformance } from './record-performance.ts'

const expected = { type: 'item', id: '7' } as const
const metric = { key: 'sales', label: 'Sales', value: '-0.5', unit: 'money' }
const answer = {
  entity: { type: 'item', id: 7 },
  currency: { code: 'EUR', scale: 2 },
  scope: { location_ids: [1, 'two'], limited_by_permissions: false },
  period: { from: '2024-02-29', to: '2024-03-31', timezone: 'Europe/Malta' },
  metrics: [metric],
  series: [{ key: 'sales', label: 'Sales', unit: 'count', points: [{ date: '2024-12', value: '10' }] }],
  recent_documents: [],
  unavailable: [],
}

it('takes over the known fields only', () => {
  // The extra member is planted at the top and inside a metric, since each nested object has to
  // strip unknown keys for itself.
  const found = normalizeRecordPerformance({ ...answer, secret: 1, metrics: [{ ...metric, secret: 1 }] }, expected)
  // Besides losing the extras, the numeric ids 7 and 1 have become text, and the absent notes an
  // empty list.
  expect(found).toEqual({
    ...answer,
    entity: expected,
    scope: { location_ids: ['1', 'two'], limited_by_permissions: false },
    notes: [],
  })
})

// Both entities are well formed, so they get past the shape check and fail only in the comparison
// with item 7.
it.each([{ entity: { type: 'item', id: '8' } }, { entity: { type: 'customer', id: 7 } }])(
  'refuses another record: %j',
  change => {
    expect(() => normalizeRecordPerformance({ ...answer, ...change }, expected)).toThrow(
      'belongs to a different record',
    )
  },
)

const document = { id: 1, resource: 'invoices', reference: '', date: '2024-03-01', total: '1', status: 'Paid' }
// In the row without metrics the series counts in units other than money, so the document's total
// alone makes the empty currency code wrong. Null notes fail because a default replaces only
// undefined.
it.each([
  { entity: null },
  { entity: { type: 'item', id: 1.5 } },
  { currency: { code: 'eur', scale: 2 } },
  { currency: { code: '', scale: 2 } },
  { currency: { code: '', scale: 2 }, metrics: [], recent_documents: [document] },
  { period: { ...answer.period, from: '2023-02-29' } },
  { metrics: [{ ...metric, value: '01.5' }] },
  { metrics: [{ ...metric, value: '1.1234567890123' }] },
  { metrics: [{ ...metric, as_of: 'soon' }] },
  { metrics: Array(41).fill(metric) },
  { series: [{ ...answer.series[0], points: [{ date: '2024-13', value: '1' }] }] },
  { notes: null },
])('refuses half an answer: %j', change => {
  expect(() => normalizeRecordPerformance({ ...answer, ...change }, expected)).toThrow('incomplete performance data')
})
