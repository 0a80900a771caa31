/*
 * Runs the hook against a made-up scrolling element and checks when new content pulls the view to
 * the end. `scroll` moves the reader and `grow` makes the transcript taller and then calls
 * `follow`. `asked` gathers the behaviour of each scroll the hook requests, so an empty list means
 * the reader was left alone.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { useTranscriptEnd } from './transcript-end.ts'

afterEach(cleanup)

/** A window of 500 px on a transcript that grows; scrolling takes as long as the test wants. */
const reader = () => {
  const { result } = renderHook(useTranscriptEnd)
  const asked: (string | undefined)[] = []
  const area = Object.assign(document.createElement('div'), {
    // Records the request without moving `scrollTop`, so a smooth scroll stays under way until the
    // test calls `scroll`.
    scrollTo: ({ behavior }: ScrollToOptions) => void asked.push(behavior),
  })
  let height = 1_000
  Object.defineProperties(area, { scrollHeight: { get: () => height }, clientHeight: { value: 500 } })
  result.current.scroller.current = area
  return {
    asked,
    scroll: (top: number) =>
      act(() => {
        area.scrollTop = top
        result.current.onScroll()
      }),
    grow: (by: number, how?: { instant: boolean }) =>
      act(() => {
        height += by
        result.current.follow(how)
      }),
    end: () => result.current,
  }
}

it('follows what comes for as long as the reader is within 72 px of the end', () => {
  const { scroll, grow, asked, end } = reader()
  scroll(500)
  scroll(428)
  expect(end().showJump).toBe(false)
  grow(100)
  expect(asked).toEqual(['smooth'])
  // Growth has put the end at 600, so 427 is 173 px away and also above the last position. Either
  // one alone would still count as being at the end.
  scroll(427)
  expect(end().showJump).toBe(true)
  grow(100)
  expect(asked).toEqual(['smooth'])
  act(() => end().jumpToLatest())
  expect([end().showJump, asked]).toEqual([false, ['smooth', 'smooth']])
})

it('is still on its way to the end when more comes', () => {
  const { scroll, grow, asked, end } = reader()
  scroll(500)
  grow(400)
  // 300 px short of the end, but further down than 500, so the reader has not left it.
  scroll(600)
  grow(400)
  expect([end().showJump, asked.length]).toEqual([false, 2])
})

it('lets go of a slow hand while words come one by one', () => {
  const { scroll, grow, asked, end } = reader()
  const word = { instant: true }
  scroll(500)
  scroll(490)
  // The distance becomes 50 px, still near, yet nothing scrolls because the last movement was
  // upwards. The next word makes it 90 px and lets go.
  grow(40, word)
  expect([asked, end().showJump]).toEqual([[], false])
  grow(40, word)
  expect([asked, end().showJump]).toEqual([[], true])
  scroll(570)
  grow(40, word)
  expect([asked, end().showJump]).toEqual([['instant'], false])
})

it('gets to the end of another chat at once', () => {
  const { grow, asked, end } = reader()
  act(() => end().showEnd({ instant: true }))
  grow(100)
  grow(100)
  // 11,200 px from the top of the view is more than three windows of 500 px, so the jump is
  // instant although the request for that was used up by the first growth.
  grow(10_000)
  expect(asked).toEqual(['instant', 'smooth', 'instant'])
})
