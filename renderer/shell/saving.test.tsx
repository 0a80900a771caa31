import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { KnownFailure } from '../../shared/failures.ts'
import { useAppStore } from './app-store.ts'
import { scriptBridge } from './bridge.fixture.ts'
import { readBusiness, writeBusiness } from './business-request.ts'
import { useSaving } from './saving.ts'
import { vynSession } from './sessions.fixture.ts'

beforeEach(() => useAppStore.setState(useAppStore.getInitialState(), true))
afterEach(cleanup)

const lost = 'Check your connection.'
it.each([
  ['before anything went out', () => readBusiness('product_options', {}), `The lamp was not saved. ${lost}`],
  [
    'without an answer',
    () => writeBusiness('create_product_brand', { name: 'Halvik' }),
    `The lamp may not have been saved. Orvanta could not confirm this change. ${lost.slice(0, -1)}, then try again.`,
  ],
])('tells whoever has left the page how a save ended that failed %s', async (_, ask, told) => {
  const { bridge } = scriptBridge()
  bridge.api.mockRejectedValue(new KnownFailure('unavailable', lost))
  act(() => useAppStore.getState().setSession(vynSession()))
  const { result, unmount } = renderHook(() => useSaving('The lamp', 'It failed.'))
  await act(async () => {
    result.current.save(async () => {
      await ask()
      return '/'
    })
    unmount()
  })
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toEqual([told])
})
