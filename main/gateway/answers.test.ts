import { expect, it, vi } from 'vitest'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { readAnswer } from './answers.ts'

const customer = { id: 'C-1', kind: 'customer', name: 'Ada', balance: 7.5, currency: 'EUR', disabled: false }
const page = (...records: unknown[]) => ({ records, total: 1, page: 1, pageSize: 20 })
const sentence = 'Orvanta could not load this data'

it.each<[string, unknown, unknown]>([
  ['as described', page(customer), page(customer)],
  [
    'in other words',
    page({ ...customer, id: 7, balance: '7.50', disabled: 0, email: null }),
    page({ ...customer, id: '7' }),
  ],
  ['with more than is known', { ...page({ ...customer, age: [7] }) }, page({ ...customer, age: [7] })],
  ['a row that is none', page(null), sentence],
  ['a list in place of a text', page({ ...customer, name: ['private'] }), sentence],
  ['a text that is no number', page({ ...customer, balance: 'private' }), sentence],
  ['no name', page({ ...customer, id: null }), sentence],
  ['rows that are no list', { ...page(), records: { private: 1 } }, sentence],
  ['a page of the site', '<html>private</html>', sentence],
])('reads an answer %s', (_, answer, read) => {
  const log = vi.fn()
  const ask = () => readAnswer(desktopApiPath('contact_list'), answer, log)
  if (read !== sentence) return expect(ask()).toMatchObject({ currency: '', ...(read as object) })
  expect(ask).toThrow(sentence)
  expect(JSON.stringify(log.mock.calls)).toContain('rule')
  expect(JSON.stringify(log.mock.calls)).not.toContain('private')
})

it('leaves the answers of other methods to those who ask them', () => {
  expect(readAnswer('/api/method/orvanta.desktop_api.approval_inbox', 7, () => {})).toBe(7)
})
