/*
 * Runs `useSaving` in a rendered hook over a scripted bridge whose requests fail, and reads the
 * outcome from `failedSaves` in the app store or from the hook's own `failure`. What was asked
 * decides the wording: a read that fails leaves no doubt by itself, a write without an answer
 * does, and a new draft sends its reader to the list. Leaving the page is played by unmounting or
 * by navigating while the save still runs, because the frame is told only about a page that is no
 * longer open.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { KnownFailure } from '../../shared/failures.ts'
import { useAppStore } from './app-store.ts'
import { scriptBridge } from './bridge.fixture.ts'
import { readBusiness, UnconfirmedChange, writeBusiness } from './business-request.ts'
import { navigate, pathname } from './hash-router.tsx'
import { queryClient } from './query-client.ts'
import { useSaving } from './saving.ts'
import { vynSession } from './sessions.fixture.ts'

// With `true` the initial state replaces the whole state instead of being merged into it, so no
// session or failed save of one test reaches the next.
beforeEach(() => useAppStore.setState(useAppStore.getInitialState(), true))
afterEach(cleanup)

const read = () => readBusiness('product_options', {})
/**
 * Sent without a form key, so a missing answer leaves a doubt but names no draft to look for.
 */
const write = () => writeBusiness('create_product_brand', { name: 'Halvik' })
const formKey = '3f1c9a52-7d0e-4b68-9a1f-5c2e8d7b6a40'
const claim = { company: 'Acme', employee: 'Ada', postingDate: '2026-03-31' }
const expenses = [{ expenseDate: '2026-03-31', expenseType: 'Travel', amount: 5 }]
/**
 * The form key and `submit: 0` go along here, and the tests expect the failure to count as that of
 * a new draft.
 */
const writeDraft = () => writeBusiness('create_expense_claim', { payload: { ...claim, expenses }, submit: 0 }, formKey)
const inTheList = 'Before you enter it again, see in the list whether the draft is there.'
const unconfirmed = 'Orvanta could not confirm this change. Check your connection, then try again.'

// The third and fifth rows fail last in a read, yet still say "may not have been saved": the
// unconfirmed change of the first try is held in the hook and outlives the second.
it.each([
  ['before anything went out', [read], 'The lamp was not saved. No network.'],
  ['without an answer', [write], `The lamp may not have been saved. ${unconfirmed}`],
  ['before it went out again', [write, read], 'The lamp may not have been saved. No network.'],
  ['without an answer to a new draft', [writeDraft], `The lamp may not have been saved. ${inTheList}`],
  ['before a new draft went out again', [writeDraft, read], `The lamp may not have been saved. ${inTheList}`],
])('tells whoever has left the page how a save ended that failed %s', async (_, tries, told) => {
  const { bridge } = scriptBridge()
  bridge.api.mockRejectedValue(new KnownFailure('unavailable', 'No network.'))
  act(() => useAppStore.getState().setSession(vynSession()))
  const { result, unmount } = renderHook(() => useSaving('The lamp', 'It failed.'))
  // Each try is awaited in its own `act`, so one save has ended before the next is asked for. The
  // hook runs only one at a time.
  for (const [index, ask] of tries.entries())
    await act(async () => {
      result.current.save(async () => {
        await ask()
        return '/'
      })
      // Unmounting comes after the last `save` was called and before its failure is caught, so the
      // hook finds the page gone. The earlier tries fail with the page still open and tell the
      // frame nothing, which is why one message is expected and not two.
      if (index === tries.length - 1) unmount()
    })
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toEqual([told])
})

it('names the draft that was sent, whatever the form holds since', async () => {
  const { bridge } = scriptBridge()
  bridge.api.mockRejectedValue(new KnownFailure('unavailable', 'No network.'))
  act(() => useAppStore.getState().setSession(vynSession()))
  const { result, rerender, unmount } = renderHook(draft => useSaving('The claim', 'It failed.', draft), {
    initialProps: claim,
  })
  // This try fails while the page is open. It adds no message, but the hook now holds "The claim
  // (Acme, Mar 31, 2026)" as what may have been saved.
  await act(async () => result.current.save(async () => `${await writeDraft()}`))
  // The form moves on to April 1. The label was composed when the draft failed, so the message
  // below must still say March 31.
  rerender({ ...claim, postingDate: '2026-04-01' })
  await act(async () => {
    result.current.save(async () => `${await read()}`)
    unmount()
  })
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toEqual([
    `The claim (Acme, Mar 31, 2026) may not have been saved. ${inTheList}`,
  ])
})

it('says in the form of a new draft that saving it again is safe, until the form is another one', async () => {
  const { bridge } = scriptBridge()
  bridge.api.mockRejectedValue(new KnownFailure('unavailable', 'No network.'))
  const { result } = renderHook(() => useSaving('The lamp', 'It failed.'))
  // Reads `failure` after `act` has let the save end and the hook draw again; read earlier, it
  // would be that of the try before.
  const failureOf = async (ask: () => Promise<unknown>) => {
    await act(async () => {
      result.current.save(async () => `${await ask()}`)
    })
    return result.current.failure
  }
  const { formKey: first } = result.current
  const safe =
    /^Orvanta could not confirm that this draft was saved. Check your connection, then press “Save to drafts” again: that is safe/
  // The same read is asked three times. It shows its own message at first, the draft's message
  // once a draft is in doubt, and its own again after `beginAnew` has cleared that doubt.
  expect(await failureOf(read)).toBe('No network.')
  expect(await failureOf(writeDraft)).toMatch(safe)
  expect(await failureOf(read)).toMatch(safe)
  // The key must stay the same over all tries of one form, or saving again could make a second
  // draft.
  expect(result.current.formKey).toBe(first)
  act(() => result.current.beginAnew())
  expect(result.current.failure).toBe('')
  expect(await failureOf(read)).toBe('No network.')
  expect(result.current.formKey).not.toBe(first)
})

it('has the list read again that tells whether a draft is there', async () => {
  const { bridge } = scriptBridge()
  bridge.api.mockRejectedValue(new KnownFailure('unavailable', 'No network.'))
  const list = ['module', 'expenses', { page: 1 }]
  // A list just put into the cache is not invalidated, so the flag checked below can only come
  // from the write.
  queryClient.setQueryData(list, [])
  // No hook is rendered here: the write itself has the list marked as out of date.
  await expect(writeDraft()).rejects.toThrow(UnconfirmedChange)
  expect(queryClient.getQueryState(list)?.isInvalidated).toBe(true)
})

it('moves nobody who has left, though the next page is still to be drawn', async () => {
  act(() => useAppStore.getState().setSession(vynSession()))
  navigate('/sales/new')
  const { result } = renderHook(() => useSaving('The lamp', 'It failed.'))
  // One save succeeds with a path and one fails; neither may take the user away from the page
  // opened since.
  const outcomes = [async () => '/sales/7', () => Promise.reject(new Error('No.'))]
  for (const outcome of outcomes) {
    navigate('/sales/new')
    await act(async () => {
      result.current.save(outcome)
      // The hook stays mounted on purpose. Only the comparison of the current path with the one at
      // the time of saving can tell that the page was left.
      navigate('/expenses')
    })
    expect(pathname()).toBe('/expenses')
  }
  // The successful save leaves no message, so the list holds the failure alone.
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toEqual(['The lamp was not saved. No.'])
})

const refused = new KnownFailure('refused', 'You may not do this.')

// A session that became null while the save ran explains a refusal, so its end is told instead of
// the refusal's own text. In the second row the session is replaced by another record of the same
// account and is never null, so the refusal speaks for itself.
it.each([
  ['that ended meanwhile', null, refused, 'The lamp was not saved. Your Orvanta session had ended.'],
  ['that goes on', vynSession(), refused, 'The lamp was not saved. You may not do this.'],
  [
    'that ended before the answer',
    null,
    new UnconfirmedChange(undefined),
    'The lamp may not have been saved. Your Orvanta session had ended.',
  ],
])('tells whoever had a session %s why a save failed', async (_, next, failure, told) => {
  act(() => useAppStore.getState().setSession(vynSession()))
  const { result, unmount } = renderHook(() => useSaving('The lamp', 'It failed.'))
  await act(async () => {
    result.current.save(async () => {
      // The session changes inside the write, after `save` has noted the author and begun to
      // watch. A change before that would not count as an end.
      useAppStore.getState().setSession(next)
      throw failure
    })
    unmount()
  })
  // The same account signs in again before the messages are read, and the failure must be there
  // for it.
  act(() => useAppStore.getState().setSession(vynSession()))
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toEqual([told])
})
