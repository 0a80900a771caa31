/*
 * Runs useEarlierRows through the life of a long chat: opening, reading back, new messages while
 * away from the end, and the return to it. The list-end fixture plays the part of the scrolling
 * that asks for more rows.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { scriptListEnd } from '../../kit/list-end.fixture.ts'
import { useEarlierRows } from './earlier-rows.ts'

afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

it('draws what is read back for as long as the reader is there, not with each later message', () => {
  const seeTop = scriptListEnd()
  const scroller = { current: document.createElement('div') }
  const top = document.body.appendChild(document.createElement('div'))
  const { result, rerender } = renderHook(({ count, showJump }) => useEarlierRows(count, { scroller, showJump }), {
    initialProps: { count: 500, showJump: false },
  })
  // 500 rows less the 12 that are drawn first.
  expect(result.current.start).toBe(488)
  // 40 more rows each time: 488, 448, 408.
  for (const start of [448, 408]) {
    const stop = result.current.sentinel(top)
    act(() => void seeTop())
    stop?.()
    expect(result.current.start).toBe(start)
  }
  rerender({ count: 501, showJump: true })
  expect(result.current.start).toBe(408)
  // Being back at the end changes nothing yet. The rows are let go with the next change of
  // `count`: 502 − 12 = 490.
  rerender({ count: 501, showJump: false })
  rerender({ count: 502, showJump: false })
  expect(result.current.start).toBe(490)

  // A chat that stays open grows too.
  for (let count = 503; count <= 700; count++) rerender({ count, showJump: false })
  // 12 + 40 rows are the most that stay drawn at the end.
  expect(700 - result.current.start).toBeLessThanOrEqual(52)
})
