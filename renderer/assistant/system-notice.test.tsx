/*
 * Renders the notice for made-up system messages and checks its text, its buttons and what a click
 * reports. `notice` gives a bare message with an empty body, to which each test adds what it
 * needs, and `exhausted` builds on it for a used-up daily allowance. `draw` renders the message
 * with a spy in place of the handler.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import type { VynAiMessage } from '../../shared/assistant/index.ts'
import { VynAiSystemNotice } from './system-notice.tsx'

afterEach(cleanup)

const notice = (more: Partial<VynAiMessage>): VynAiMessage => ({
  id: 5,
  role: 'system',
  body: '',
  requires_owner_action: false,
  created_at: null,
  ...more,
})
const exhausted = (retry_at: string, terminal = true) =>
  notice({ body: 'Used up.', admission: { code: 'allowance_exhausted_daily', category: 'x', terminal, retry_at } })
const draw = (message: VynAiMessage) => {
  const onAction = vi.fn<() => void>()
  const { container } = render(<VynAiSystemNotice message={message} onAction={onAction} />)
  return { onAction, container }
}

it('offers to try again once the allowance is back', () => {
  draw(exhausted(new Date(Date.now() + 60_000).toISOString()))
  // The retry time lies a minute ahead, so the button names it but can't be pressed yet.
  expect(screen.getByRole('button', { name: /^Try again after \d/ }).hasAttribute('disabled')).toBe(true)
  const past = exhausted('2026-01-01T10:00:00Z')
  const { onAction } = draw(past)
  // The first notice is still mounted, as cleanup runs only after the test, so the second button
  // belongs to the past one.
  fireEvent.click(screen.getAllByRole('button')[1] as HTMLElement)
  expect(onAction).toHaveBeenCalledWith('try_again_after', past)
})

// Each row holds a name, the message, the text it must contain and the exact labels of its
// buttons. A deferral, which is not terminal, offers none.
it.each([
  ['a deferral', exhausted('2026-01-01T10:00:00Z', false), 'Used up.', []],
  [
    'an unknown user',
    notice({ body: 'Who?', admission: { code: 'identity_missing', category: 'x', terminal: true } }),
    'Who?',
    ['Copy request for admin'],
  ],
  [
    'lost access',
    notice({ recovery: { code: 'access_revoked', detail: undefined, occurred_at: null } }),
    'Your Vyn AI access changed while this reply was running, so it stopped.',
    ['Reconnect'],
  ],
])('tells of %s', (_, message, text, actions) => {
  draw(message)
  expect(screen.getByRole('note', { name: 'Vyn AI notice' }).textContent).toContain(text)
  expect(screen.queryAllByRole('button').map(button => button.textContent)).toEqual(actions)
})

it('no longer offers to send again what isn’t the last message any more', () => {
  const stopped = notice({ recovery: { code: 'missing_terminal_message', occurred_at: null } })
  const { rerender } = render(<VynAiSystemNotice message={stopped} onAction={vi.fn()} />)
  screen.getByRole('button', { name: 'Send again' })
  rerender(<VynAiSystemNotice message={stopped} isPast onAction={vi.fn()} />)
  expect(screen.queryByRole('button')).toBeNull()
})

it('draws nothing when there is nothing to say', () => {
  expect(draw(notice({})).container.innerHTML).toBe('')
})
