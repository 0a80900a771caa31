/*
 * Drives the question card with simulated clicks, typing and keys, and checks both what it reports
 * and what it then shows. The tests draw the card through one helper, which gives back the
 * recorded answers and a way to draw the same card again with answers filled in. That second
 * drawing plays the part of the surrounding page: sending alone does not close the card, only
 * answers handed in do.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { VynAiQuestion } from '../../shared/assistant/index.ts'
import { VynAiQuestionCard } from './question-card.tsx'

afterEach(cleanup)

/**
 * The defaults make a single choice of A, B and C without own words, where only A has a
 * description. Whatever `more` holds wins, because it is spread last.
 */
const ask = (more: Partial<VynAiQuestion> = {}, answers: string[] = [], disabled = false) => {
  const onAnswer = vi.fn<(text: string) => void>()
  const question: VynAiQuestion = {
    prompt: 'Which one?',
    options: ['A', 'B', 'C'].map(label => ({ label, description: label === 'A' ? 'the first' : undefined })),
    allow_custom: false,
    multi_select: false,
    custom_placeholder: undefined,
    ...more,
  }
  const card = (answers: string[]) => (
    <VynAiQuestionCard question={question} answers={answers} disabled={disabled} onAnswer={onAnswer} />
  )
  const { rerender } = render(card(answers))
  return { onAnswer, user: userEvent.setup(), answer: (...answers: string[]) => rerender(card(answers)) }
}
/**
 * Works for radios and checkboxes alike, and gives the labels in the order in which they stand on
 * the page.
 */
const checked = () =>
  [...document.querySelectorAll('[aria-checked=true]')].map(element => element.getAttribute('aria-label'))

it('sends a single choice at once, and nothing once any answer has come', async () => {
  const { onAnswer, user, answer } = ask()
  expect(screen.queryByRole('textbox')).toBeNull()
  await user.click(screen.getByRole('radio', { name: 'B', description: '' }))
  expect(onAnswer.mock.calls).toEqual([['B']])
  answer('B')
  expect(checked()).toEqual(['B'])
  expect(screen.getByText('Answered')).toBeDefined()
  await user.click(screen.getByRole('radio', { name: 'A' }))
  expect(onAnswer).toHaveBeenCalledTimes(1)
})

it('joins several choices in the order of the options, the own words last', async () => {
  const { onAnswer, user, answer } = ask({ multi_select: true, allow_custom: true })
  const send = screen.getByRole('button', { name: 'Send answer' })
  expect(send.hasAttribute('disabled')).toBe(true)
  // B is ticked and then unticked, which leaves C and A, ticked in that order. The answer must
  // still name A before C.
  for (const name of ['C', 'B', 'A', 'B']) await user.click(screen.getByRole('checkbox', { name }))
  expect(send.textContent).toBe('Send answer (2)')
  // The blanks around the word are trimmed, and Enter submits the same form as the button does.
  await user.type(screen.getByRole('textbox', { name: 'Your own answer' }), ' mine {Enter}')
  expect(onAnswer.mock.calls).toEqual([['A, C, mine']])
  answer('A, C, mine')
  expect(checked()).toEqual(['A', 'C'])
  expect(screen.queryByRole('textbox')).toBeNull()
})

it('sends own words, but never blanks', async () => {
  const { onAnswer, user } = ask({ allow_custom: true, custom_placeholder: 'Who else?' })
  const field = screen.getByPlaceholderText('Who else?')
  await user.type(field, '  {Enter}')
  expect(onAnswer).not.toHaveBeenCalled()
  // The two blanks from before are still in the field, so this also shows that the words are
  // trimmed.
  await user.type(field, 'D')
  await user.click(screen.getByRole('button', { name: 'Send your answer' }))
  expect(onAnswer.mock.calls).toEqual([['D']])
})

it('moves through the options by keys without choosing any', async () => {
  const { onAnswer, user } = ask()
  await user.tab()
  // Each step starts where the last one ended: from A, up wraps round to C, and right wraps back
  // to A.
  for (const [key, name] of [
    ['ArrowUp', 'C'],
    ['ArrowRight', 'A'],
    ['ArrowDown', 'B'],
    ['End', 'C'],
    ['Home', 'A'],
  ]) {
    await user.keyboard(`{${key}}`)
    expect(document.activeElement?.getAttribute('aria-label')).toBe(name)
  }
  expect(onAnswer).not.toHaveBeenCalled()
})

it('does nothing while the page is busy', async () => {
  const { onAnswer, user } = ask({ allow_custom: true }, [], true)
  await user.click(screen.getByRole('radio', { name: 'A' }))
  expect(onAnswer).not.toHaveBeenCalled()
  expect(screen.getByText('Question')).toBeDefined()
})
