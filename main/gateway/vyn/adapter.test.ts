/*
 * Drives the adapter against a scripted POS service that records in `sent` what reaches it.
 * Requests are first checked for being refused without traffic, then for what they carry, then for
 * how failures come back as typed errors. The last group follows a list from cursor to cursor, up
 * to the size where it is refused. The answers are made up in each test, so the number of recorded
 * requests is as much a result here as the returned value.
 */
import { describe, expect, it } from 'vitest'
import { DESKTOP_API_PREFIX, DESKTOP_MOBILE_PREFIX } from '../../../shared/endpoint-policy.ts'
import { NoAnswerError } from '../../core/index.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { VynCapabilityError } from '../errors.ts'
import { type PosAnswer, pagesOf, scriptedPos } from './scripted-pos.ts'

const list = { domain: 'projects', page: 1, page_size: 25 }
/**
 * Builds the expected text with the error class itself, so a new wording there needs no change in
 * the table below.
 */
const refusal = (operation: string, reason: string) => new VynCapabilityError(operation, reason).message

describe('the routing table', () => {
  // `constructor` is in the table because a plain object inherits a property of that name: a bare
  // lookup among the endpoints would find a function. `delete_product` comes by GET and still gets
  // its own reason rather than a complaint about the method.
  it.each<[string, 'GET' | 'POST', string]>([
    [
      `${DESKTOP_MOBILE_PREFIX}capabilities`,
      'GET',
      refusal('this API route', 'it is not part of the Vyn desktop mapping'),
    ],
    [
      `${DESKTOP_API_PREFIX}products_sold`,
      'GET',
      refusal('products_sold', 'there is no native Vyn mapping for this desktop operation'),
    ],
    [
      `${DESKTOP_API_PREFIX}constructor`,
      'GET',
      refusal('constructor', 'there is no native Vyn mapping for this desktop operation'),
    ],
    [`${DESKTOP_API_PREFIX}list_records`, 'POST', refusal('list_records', 'Vyn requires GET for this operation')],
    [
      `${DESKTOP_API_PREFIX}delete_product`,
      'GET',
      refusal('product deletion', 'Vyn archives products instead of deleting them'),
    ],
  ])('refuses %s by %s before anything is sent', async (path, method, message) => {
    // The service would answer anything, so the empty `sent` below proves that the refusal came
    // before the transport.
    const { adapter, sent } = scriptedPos(() => ({ data: {} }))
    await expect(adapter.request({ path, method })).rejects.toMatchObject({ name: 'VynCapabilityError', message })
    expect(sent).toEqual([])
  })
})

describe('a request to the POS service', () => {
  it('carries the credential', async () => {
    const { ask, sent } = scriptedPos(pagesOf([]))
    await ask('list_records', { ...list, search: ' lamp & co ' })
    // The desktop's page of 25 never reaches the service: the list is fetched from cursor 0 in
    // pages of 100 and cut afterwards. The search text arrives trimmed, as `q`.
    expect(sent).toEqual([
      {
        method: 'GET',
        path: '/projects',
        query: { q: 'lamp & co', cursor: '0', limit: '100' },
        headers: {
          Authorization: 'Bearer access',
          'X-Mobile-Session-ID': 'session',
          'X-Device-ID': 'device',
          Accept: 'application/json',
        },
        body: undefined,
      },
    ])
  })

  const failed = (error: unknown) => ({ ok: false, error })
  // A 401 ends the session when its body is JSON, with or without the envelope; with an HTML body
  // it is just a failed request, so a proxy can't sign anybody out. For a 422 the first usable
  // text among the details wins over the general message: null and the blank are passed over,
  // which leaves "must be positive".
  it.each<[string, PosAnswer | Error, object]>([
    ['no data', { body: { ok: true } }, { message: 'Vyn returned an invalid response.' }],
    ['no envelope', { body: [] }, { message: 'Vyn returned an invalid response.' }],
    ['no answer', new NoAnswerError('timeout'), { kind: 'unavailable', status: undefined }],
    [
      'a refusal in a success',
      { body: failed({ code: 'BUSY', message: ' Later ' }) },
      { message: 'Later', code: 'BUSY', kind: 'declined' },
    ],
    ['an ended session', { status: 401, body: failed({}) }, { name: 'SessionExpiredError' }],
    ['an ended session, in plain JSON', { status: 401, body: { message: 'No' } }, { name: 'SessionExpiredError' }],
    ['a firewall', { status: 401, body: '<html>' }, { name: 'VynRequestError', status: 401 }],
    [
      'a refused right',
      { status: 403, body: '' },
      { name: 'PermissionDeniedError', message: 'Vyn could not complete this request (returned 403).' },
    ],
    [
      'faults of the fields',
      { status: 422, body: failed({ message: 'Invalid', details: { name: null, price: [' ', 'must be positive'] } }) },
      { message: 'must be positive', status: 422, kind: 'declined' },
    ],
    [
      'a crash',
      { status: 502, body: 'x' },
      { message: 'Vyn could not complete this request (returned 502).', kind: 'unavailable' },
    ],
  ])('reports %s', async (_name, answer, failure) => {
    // Compares just the properties that a row names, so each row states what matters for its case.
    await expect(scriptedPos(() => answer).ask('list_records', list)).rejects.toMatchObject(failure)
  })

  it('lets neither an answer nor a failure outlive the session', async () => {
    // The first answer promises another page and the second is a failure. Both must give way to
    // the error of the session check.
    for (const answer of [{ data: { page: { has_more: true, next_cursor: '100' } } }, { status: 500 }]) {
      let active = true
      const { ask, sent } = scriptedPos(
        () => {
          // The session ends while the answer is under way: the check before the request still
          // passes, the one after it throws.
          active = false
          return answer
        },
        posSession,
        () => {
          if (!active) throw new Error('changed')
        },
      )
      await expect(ask('list_records', list)).rejects.toThrow('changed')
      // One request, though the first answer has more to give: no further page is read for a
      // session that is over.
      expect(sent).toHaveLength(1)
    }
  })
})

describe('a list read through its cursors', () => {
  const projects = (count: number) => Array.from({ length: count }, (_, index) => ({ id: String(index + 1) }))

  it('is paged on the desktop', async () => {
    const { ask, sent } = scriptedPos(pagesOf(projects(160), 'KWD'))
    // Page 7 of 25 begins after 150 records, so 10 of the 160 are left for it. The total still
    // counts them all.
    const answer = await ask('list_records', { ...list, page: 7 })
    expect(answer).toMatchObject({ total: 160, page: 7, pageSize: 25 })
    expect(answer.records.map((one: { id: string }) => one.id)).toEqual(
      projects(160)
        .slice(150)
        .map(one => one.id),
    )
    // 160 records take two pages of the service, whichever page the desktop asks for.
    expect(sent.map(one => one.query.cursor)).toEqual(['0', '100'])
  })

  it('is refused when it is too long to be whole', async () => {
    // Exactly 10,000 is still allowed: the hundredth page of 100 says that nothing follows.
    expect((await scriptedPos(pagesOf(projects(10_000))).ask('list_records', list)).total).toBe(10_000)
    // Pages of 101 reach the limit by records: 99 of them hold 9,999, the hundredth makes it
    // 10,100.
    const large = scriptedPos(({ query }) => ({
      data: { items: projects(101), page: { next_cursor: String(Number(query.cursor) + 101), has_more: true } },
    }))
    await expect(large.ask('list_records', list)).rejects.toThrow(
      'More than 10,000 records match, too many to be listed. Search for a name.',
    )
    // With a period in the request, the advice is to shorten it instead of searching for a name.
    const year = { ...list, domain: 'sales', from: '2026-01-01', to: '2026-12-31' }
    await expect(large.ask('list_records', year)).rejects.toThrow('listed. Choose a shorter period.')
    // With pages of 100 the limit by pages applies instead: after a hundred pages there are 10,000
    // records and one more to come.
    let count = 10_001
    const long = scriptedPos(request => pagesOf(projects(count))(request))
    const ask = () => long.ask('list_records', list)
    await expect(ask()).rejects.toThrow('More than 10,000 records')
    await expect(ask()).rejects.toThrow('More than 10,000 records')
    // A hundred requests for the first refusal and a single one for the second: a list known to be
    // too long isn't read all over again.
    expect(long.sent).toHaveLength(101)
    // One record fewer and the list fits. The earlier refusal must not stick.
    count--
    expect((await ask()).total).toBe(count)
  })

  it.each<[string, unknown[], string]>([
    ['a number', [100], 'invalid pagination cursor'],
    ['the same again', ['0'], 'invalid pagination cursor'],
    ['an earlier one', ['100', '0'], 'repeated pagination cursor'],
  ])('stops when the next cursor is %s', async (_name, cursors, message) => {
    // Each request uses up one cursor. With "100" and then "0" the second page leads back to the
    // start, which was already read; a lone "0" points at the very page it came with.
    const { ask } = scriptedPos(() => ({ data: { page: { next_cursor: cursors.shift(), has_more: true } } }))
    await expect(ask('list_records', list)).rejects.toThrow(message)
    // Nothing is left over, so the chain stopped at the last cursor and not before it.
    expect(cursors).toEqual([])
  })
})
