/*
 * Renders the guidance line for a scripted chat whose turn has ended, and checks the sentence and
 * the buttons that come out. Each case seeds the messages, plays the ending event, opens the page
 * and lets it settle before rendering, so the component first sees a finished turn.
 */
import { cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiMessage, VynAiRealtimeEvent } from '../../../shared/assistant/index.ts'
import { ConversationContext } from '../engine/index.ts'
import { message, openPage, ScriptedAssistant } from '../engine/scripted-assistant.ts'
import { TurnGuidance } from './turn-guidance.tsx'

afterEach(cleanup)

const stopped: Partial<VynAiMessage> = {
  role: 'system',
  body: 'You stopped this answer.',
  recovery: { code: 'stopped', detail: undefined, occurred_at: null },
}
const idle = 'Vyn AI can make mistakes. Check important figures against your records.'

it.each<[string, VynAiRealtimeEvent['type'], Partial<VynAiMessage> | null, string, string[]]>([
  ['a stop that a notice tells of', 'cancelled', stopped, idle, []],
  [
    'a stop without a notice',
    'cancelled',
    null,
    'Stopped. If a record change was running, check it before asking again.',
    ['Send again'],
  ],
  ['a blocked reply', 'failed', { role: 'vyn', body: 'I could not finish.' }, idle, []],
  ['a failure that the transcript tells by itself', 'failed', null, idle, []],
])('says after %s what the transcript doesn’t', async (_, ending, reply, text, buttons) => {
  const assistant = new ScriptedAssistant()
  // With a null reply the chat holds message 10 alone; otherwise message 11 follows it and is the
  // last row.
  assistant.addChat(1, [message(10), ...(reply ? [message(11, reply)] : [])])
  assistant.happen(1, ending)
  const { conversation } = await openPage(assistant, 1)
  await quiet()
  render(
    <ConversationContext value={conversation}>
      <TurnGuidance />
    </ConversationContext>,
  )
  expect(screen.getByText(text)).toBeDefined()
  // queryAllByRole gives an empty list when there is no button, where getAllByRole would throw, so
  // the cases that expect [] can pass.
  expect(screen.queryAllByRole('button').map(button => button.textContent)).toEqual(buttons)
})
