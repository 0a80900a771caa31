/*
 * Checks the keyboard commands from key press to handler: which keys name a command, who receives
 * it, and when a repeat or unsaved text holds it back. The dispatcher keeps its last command and
 * its registrations at module level, so they outlive a single test. That is why the tests work
 * with a clock of their own and unmount what they render. The last test covers new chat requests,
 * which wait for a page instead of being dropped.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SelectField, useUnsaved } from '../../kit/index.ts'
import { requestNewVynAiChat, useNewVynAiChatRequests } from '../assistant-requests.ts'
import { scriptBridge } from '../bridge.fixture.ts'
import { dispatchShortcut, shortcutFromKey, useSaveShortcut, useShortcut, useShortcutSources } from './shortcuts.ts'

let now = 0
// Every real millisecond counts as 1000 seconds here, so a command left over from an earlier test
// falls far outside the 250 ms window.
beforeEach(() => {
  // Each test begins long after the last one's commands.
  now = Date.now() + 1e6 * Math.ceil(performance.now())
})
afterEach(cleanup)

/**
 * Replaces the whole body. Empty markup gives null, which stands for a key press without an
 * element as its target.
 */
const place = (html: string) => {
  document.body.innerHTML = html
  return document.querySelector('[data-here]')
}
const field = '<input data-here>'
/**
 * The marked element is inside the editable one, so the check has to look at ancestors too.
 */
const note = '<div contenteditable="plaintext-only"><b data-here>x</b></div>'
const fixed = '<div contenteditable="false"><b data-here>x</b></div>'

// The modifier has to be the platform's own and the only one held: Ctrl+S saves elsewhere but does
// nothing on macOS. Letters match in either case, so "ctrl shift S" fails because of Shift, not
// because of the capital.
it.each([
  ['ctrl s', false, '', 'save'],
  ['meta s', true, '', 'save'],
  ['ctrl s', true, '', null],
  ['ctrl shift S', false, '', null],
  ['ctrl alt s', false, '', null],
  ['ctrl meta s', false, '', null],
  ['ctrl k', false, field, 'new'],
  ['ctrl N', false, field, 'new'],
  ['ctrl a', false, '', 'vyn-ai'],
  ['ctrl a', false, field, null],
  ['ctrl a', false, note, null],
  ['ctrl a', false, fixed, 'vyn-ai'],
  ['ctrl Escape', false, '', null],
])('takes %s (macOS: %s) in %j for %s', (keys, darwin, html, command) => {
  const held = keys.split(' ')
  const press = {
    key: held.at(-1) ?? '',
    ctrlKey: held.includes('ctrl'),
    metaKey: held.includes('meta'),
    altKey: held.includes('alt'),
    shiftKey: held.includes('shift'),
    target: place(html),
  }
  expect(shortcutFromKey(press, darwin)).toBe(command)
})

const Form = ({ save }: { save: () => void }) => {
  useSaveShortcut(save)
  return null
}
const Finder = ({ find }: { find: () => void }) => {
  useShortcut('find', find)
  return null
}
const Sources = () => {
  useShortcutSources()
  return null
}
const Chat = ({ start }: { start: () => void }) => {
  useNewVynAiChatRequests(start)
  return null
}

it('delivers a command once within 250 ms, counted from the last delivery', () => {
  const find = vi.fn()
  const save = vi.fn()
  render(
    <>
      <Finder find={find} />
      <Form save={save} />
    </>,
  )
  // Then the computer's clock is set back.
  const delivered = [0, 200, 300, -60_000].map(after => dispatchShortcut('find', now + after))
  // The press at 200 is dropped and doesn't move the mark, so the one at 300 is measured from 0
  // and passes. Measured from 200 it would be only 100 ms late. The set-back clock is 60,300 ms
  // away in absolute terms, so that press passes as well.
  expect(delivered).toEqual([true, false, true, true])
  dispatchShortcut('save', now + 1000)
  dispatchShortcut('find', now + 1050)
  dispatchShortcut('save', now + 1100)
  // Only the latest command is remembered. The two saves are 100 ms apart, but the find between
  // them took the mark, so both arrive. Find counts three deliveries from above and this one.
  expect([find.mock.calls.length, save.mock.calls.length]).toEqual([4, 2])
})

it('saves the newest form on screen, with its latest handler', () => {
  const [first, second, later] = [vi.fn(), vi.fn(), vi.fn()]
  // With no form on screen nobody receives the command, yet it is still noted as the last one. The
  // next saves are therefore a second apart.
  expect(dispatchShortcut('save', now)).toBe(false)
  const { rerender } = render([<Form key="1" save={first} />])
  rerender([<Form key="1" save={first} />, <Form key="2" save={second} />])
  dispatchShortcut('save', now + 1000)
  // Removing the second form makes the first one the newest again. It registered only once, at
  // mount, and must still call the handler of its latest render.
  rerender([<Form key="1" save={later} />])
  dispatchShortcut('save', now + 2000)
  expect([first, second, later].map(({ mock }) => mock.calls.length)).toEqual([0, 1, 1])
})

it('hears keys and the application menu, until it is removed', async () => {
  const main = scriptBridge()
  const find = vi.fn()
  // Only Date is faked: the dispatcher's clock stands still until it is set, while promises and
  // real timers go on.
  vi.useFakeTimers({ now, toFake: ['Date'] })
  const { unmount } = render(
    <>
      <Sources />
      <Finder find={find} />
    </>,
  )
  const press = (init: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true, cancelable: true, ...init })
    act(() => void document.body.dispatchEvent(event))
    return event.defaultPrevented
  }
  // A held key repeats its keydown. The repeat is ignored before its default is prevented, hence
  // the false.
  expect([press(), press({ repeat: true })]).toEqual([true, false])
  // The clock hasn't moved since the key press, so the menu's copy of the command is dropped as a
  // duplicate.
  await main.tell('shortcut', 'find')
  expect(find).toHaveBeenCalledTimes(1)
  vi.setSystemTime(now + 300)
  await main.tell('shortcut', 'find')
  expect(find).toHaveBeenCalledTimes(2)
  unmount()
  expect([press(), main.listening()]).toEqual([false, 0])
  vi.useRealTimers()
})

const Writing = ({ text }: { text: string }) => {
  useUnsaved(() => text !== '')
  return <SelectField label="Company" value="a" choices={[{ value: 'a', label: 'Acme' }]} onChange={() => undefined} />
}

it('leaves no page on which something is written, and none from a select', () => {
  scriptBridge()
  const open = vi.fn()
  const Assistant = () => {
    useShortcut('vyn-ai', open)
    return <Sources />
  }
  vi.useFakeTimers({ now, toFake: ['Date'] })
  const press = (target: Element) => {
    // A second passes before each press, so a count that stays the same can't be due to the
    // duplicate window.
    vi.setSystemTime(Date.now() + 1000)
    // Whatever becomes of it, the browser doesn't select the whole page.
    expect(fireEvent.keyDown(target, { key: 'a', ctrlKey: true })).toBe(false)
    return open.mock.calls.length
  }
  const { rerender } = render([<Assistant key="1" />, <Writing key="2" text="" />])
  // The counts add up over the test: the select opens nothing, the body opens the first.
  expect([press(screen.getByRole('combobox')), press(document.body)]).toEqual([0, 1])
  rerender([<Assistant key="1" />, <Writing key="2" text="Ferry" />])
  // With "Ferry" unsaved the key is still recognised and its default prevented, but the command
  // isn't dispatched.
  expect(press(document.body)).toBe(1)
  rerender([<Assistant key="1" />])
  expect(press(document.body)).toBe(2)
  vi.useRealTimers()
})

it('keeps one request for a new chat until the chat page is there', () => {
  const start = vi.fn()
  requestNewVynAiChat()
  // Two requests before the page is there leave one waiting, not a queue.
  requestNewVynAiChat()
  const { unmount } = render(<Chat start={start} />)
  expect(start).toHaveBeenCalledTimes(1)
  requestNewVynAiChat()
  unmount()
  render(<Chat start={start} />)
  // One call for the two early requests and one for the third. The page mounted last must not hear
  // the third again.
  expect(start).toHaveBeenCalledTimes(2)
})
