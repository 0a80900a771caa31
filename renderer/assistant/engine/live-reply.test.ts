/*
 * Drives an opened page with scripted events and stream frames, and reads the preview from the
 * conversation's state. Streamed text is brought into the state by clock.draw(), while timers move
 * with clock.pass(), so a test decides what falls between two drawings.
 */
import { expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiStreamEvent } from '../../../shared/assistant/index.ts'
import { message, openPage, ScriptedAssistant, streamFrame } from './scripted-assistant.ts'

const open = async () => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1, [message(10)])
  const opened = await openPage(assistant, 1)
  // The chat has to count as working before any frame comes: otherwise the preview would stay
  // hidden.
  assistant.happen(1, 'claimed')
  await quiet()
  // A delta made this way carries its sequence number as its text: 2 to 9 read as '23456789'.
  const stream = (sequence: number, kind: VynAiStreamEvent['kind'] = 'answer_delta', more = {}) =>
    assistant.stream(streamFrame(opened.clock, sequence, kind, undefined, { anchor_version: 1, ...more }))
  const answer = () => opened.conversation.get().preview?.answer
  return { ...opened, stream, answer }
}

it('draws what has come since the last frame at once, until the saved reply takes its place', async () => {
  const { assistant, conversation, clock, stream, answer } = await open()
  let drawn = 0
  conversation.subscribe(() => drawn++)
  stream(1, 'reset')
  for (let at = 2; at < 10; at++) stream(at)
  expect(drawn).toBe(0)
  clock.draw()
  expect([drawn, answer()]).toEqual([1, '23456789'])
  // No drawing follows the end frame: the settled preview must be in the state once the completed
  // event has come.
  stream(10, 'end')
  assistant.happen(1, 'completed')
  expect(conversation.get().preview).toMatchObject({ answer: '23456789', settled: true })
  assistant.write(1, 'vyn')
  conversation.checkStatus()
  await quiet()
  expect(answer()).toBeUndefined()
})

it('forgets a reply that stands still, and one that the user has stopped or left', async () => {
  const { assistant, conversation, clock, stream, answer } = await open()
  stream(1, 'reset')
  clock.draw()
  // The delta at 9,999 ms prolongs the life of the preview by 10,000 ms. It is therefore still
  // there at 19,998 ms and gone at 19,999 ms.
  await clock.pass(9_999)
  stream(2)
  clock.draw()
  await clock.pass(9_999)
  expect(answer()).toBe('2')
  await clock.pass(1)
  expect(answer()).toBeUndefined()

  // Another stream id lets the sequence begin at 1 again. A reset alone shows an empty answer,
  // which is not the same as no preview.
  const next = { stream_id: '00000000-0000-4000-8000-000000000002' }
  stream(1, 'reset', next)
  clock.draw()
  expect(answer()).toBe('')
  // This promise never resolves, so the preview has to go without waiting for an answer to the
  // stop, and a late delta must not bring it back.
  assistant.delay = () => new Promise(() => undefined)
  void conversation.stopGenerating()
  stream(2, 'answer_delta', next)
  clock.draw()
  expect(answer()).toBeUndefined()
})

it('shows the reply to a message that was queued while another one was being answered', async () => {
  const { assistant, conversation, stream, clock, answer } = await open()
  await conversation.send('And now?')
  // These steps belong to message 10. The stream that follows names message 101, and its reply has
  // to show although the earlier turn's steps were saved last.
  const steps = { schema_version: 1 as const, claimed_at: '2026-03-02T07:59:59Z', entries: [], truncated: false }
  assistant.write(1, 'vyn', { activity_snapshot: { ...steps, owner_message_id: 10 } })
  assistant.happen(1, 'claimed')
  conversation.checkStatus()
  await quiet()
  const next = { owner_message_id: 101, anchor_version: 3 }
  stream(1, 'reset', next)
  stream(2, 'answer_delta', next)
  clock.draw()
  expect([answer(), conversation.turn().responseInProgress]).toEqual(['2', true])
})

it('moves the page’s clock while the open chat works, and only then', async () => {
  const { assistant, conversation, clock } = await open()
  // 75 seconds read as 1:15. After the completed event another minute must leave `now` unchanged.
  await clock.pass(75_000)
  expect(conversation.turn().signal.pill).toBe('Working · 1:15')
  assistant.write(1, 'vyn')
  assistant.happen(1, 'completed')
  await quiet()
  const { now } = conversation.get()
  await clock.pass(60_000)
  expect(conversation.get().now).toBe(now)
})
