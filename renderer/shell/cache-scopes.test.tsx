/*
 * Checks which cached queries are read again while no events arrive, how often, and whether the
 * request then asks for a new answer. Real query clients with mounted observers are used, since
 * only active queries are read.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query'
import { expect, it, onTestFinished, vi } from 'vitest'
import { scriptBridge } from './bridge.fixture.ts'
import { businessQuery } from './business-request.ts'
import { untoldReadings } from './cache-scopes.ts'

it.each([
  ['what one would tell of, and no form, report or open record', null, ['module']],
  ['records and files that couldn’t be read as well', new Error('Away'), ['module', 'record-detail', 'files']],
])('reads without a live connection %s', (_, error, expected) => {
  const client = new QueryClient()
  const read: string[] = []
  for (const name of ['module', 'report', 'sales-invoice-draft', 'record-detail', 'files']) {
    const queryKey = [name, 'sales', {}]
    // Dated 1970 and with no reading followed, so age and spacing hold nothing back: what stays
    // unread is left out by its key or by `readOnce`.
    client.setQueryData(queryKey, 1, { updatedAt: 0 })
    client.getQueryCache().find({ queryKey })?.setState({ error })
    // `refetchOnMount: false` keeps mounting from reading, so `read` lists only what the call
    // below sets off.
    const queryFn = () => read.push(name)
    onTestFinished(new QueryObserver(client, { queryKey, queryFn, refetchOnMount: false }).subscribe(() => {}))
  }
  untoldReadings(client).read()
  expect(read).toEqual(expected)
})

// The mount reads once, then each minute may read again. 400 ms times 300 is 120 s: at minute 2
// the answer is 119.6 s old, so minutes 3, 6 and 9 read, 4 in all. 8 s would give 40 minutes, is
// capped at 5, and reads at minute 6 only. Failures and stored figures are due every minute.
it.each([
  { takes: 100, readings: 11 },
  { takes: 400, readings: 4 },
  { takes: 8_000, readings: 2 },
  { takes: 8_000, fails: true, readings: 11 },
  { takes: 8_000, gives: { source: 'cache' }, readings: 11 },
])('reads less often without a live connection what takes long: %j', async ({ takes, fails, gives = '', readings }) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  const queryFn = vi.fn<() => Promise<unknown>>(async () => {
    await new Promise(done => setTimeout(done, takes))
    if (fails) throw new Error('Away')
    return gives
  })
  // Followed before the observer mounts; otherwise the start of the first reading is missed and it
  // counts as having taken no time.
  const untold = untoldReadings(client)
  onTestFinished(untold.follow())
  onTestFinished(new QueryObserver(client, { queryKey: ['module', 'purchases'], queryFn }).subscribe(() => {}))
  for (let minute = 0; minute < 10; minute++) {
    await vi.advanceTimersByTimeAsync(60_000)
    untold.read()
  }
  expect(queryFn).toHaveBeenCalledTimes(readings)
})

it('asks for a list anew where something may have changed, and not because time has passed', async () => {
  const { bridge } = scriptBridge()
  const client = new QueryClient()
  const query = businessQuery(['module', 'inventory'], 'list_records', { domain: 'inventory', page: 2, page_size: 20 })
  onTestFinished(new QueryObserver(client, query).subscribe(() => {}))
  const settled = () => vi.waitFor(() => expect(client.isFetching()).toBe(0))
  await settled()
  await client.refetchQueries()
  await client.invalidateQueries()
  untoldReadings(client).read()
  await settled()
  // In order: the mount, the plain refetch, the invalidation and `read`, which invalidates too. A
  // successful answer clears the mark, so each `true` has its own cause.
  expect(bridge.api.mock.calls.map(([request]) => 'anew' in request && request.anew)).toEqual([
    undefined,
    undefined,
    true,
    true,
  ])
})
