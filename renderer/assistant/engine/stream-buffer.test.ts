/*
 * Feeds hand-made frames to a StreamBuffer and checks which text, flags and steps it then holds.
 * Each test takes its own clock, buffer and scope from start(), then plays frames in order,
 * between calls such as authority, recover or confirmSend that tell the buffer how the turn
 * stands. What the buffer has learned carries over between the steps of a test, so their order
 * matters.
 */
import { expect, it } from 'vitest'
import { ManualClock } from '../../../main/core/manual-clock.ts'
import type { VynAiObservedActivity, VynAiStreamEvent } from '../../../shared/assistant/index.ts'
import { streamFrame, uuid } from './scripted-assistant.ts'
import { StreamBuffer, type StreamScope } from './stream-buffer.ts'

const start = () => {
  const clock = new ManualClock()
  const buffer = new StreamBuffer(() => clock.now())
  // accept passes this very object on, so a test that changes it changes what later frames are
  // measured against. Version 5 is the floor for a new stream: anchor 4 is refused.
  const scope: StreamScope = { chatId: 1, ownerMessageId: 10, admissionVersion: 5, working: true }
  const frame = (sequence: number, kind?: VynAiStreamEvent['kind'], text?: string, more?: Partial<VynAiStreamEvent>) =>
    streamFrame(clock, sequence, kind, text, more)
  const accept = (...frames: VynAiStreamEvent[]) => {
    for (const one of frames) buffer.accept(one, scope)
    // Undefined means that there is no preview at all, while an empty string means that a stream
    // has begun without text.
    return buffer.preview?.answer
  }
  return { clock, buffer, scope, frame, accept }
}

it('shows a reply as it grows, and ignores what it knows already', () => {
  const { buffer, frame, accept } = start()
  expect(accept(frame(1, 'reset'), frame(2), frame(3), frame(3), frame(2))).toBe('23')
  accept(frame(4, 'process_summary_delta', 'Reading'))
  expect(buffer.preview).toMatchObject({ answer: '23', progress: 'Reading', settled: false })
  expect(accept(frame(5, 'reset'), frame(6))).toBe('6')
  accept(frame(7, 'end'), frame(8))
  expect(buffer.preview).toMatchObject({ answer: '6', settled: true })
})

it.each([
  ['a gap', [4]],
  ['another claim', [3, 'answer_delta', 'x', { claimed_at: '2026-03-02T07:00:00Z' }]],
  ['an older anchor', [3, 'answer_delta', 'x', { anchor_version: 4 }]],
] as const)('drops the reply for good after %s', (_, [sequence, kind, text, more]) => {
  const { frame, accept } = start()
  accept(frame(1, 'reset'), frame(2))
  expect(accept(frame(sequence, kind, text, more))).toBeUndefined()
  // The dropped stream's id is remembered as closed, so even a fresh reset at sequence 1 can't
  // revive it. Another id can.
  expect(accept(frame(3), frame(1, 'reset'))).toBeUndefined()
  expect(accept(frame(1, 'reset', '', { stream_id: uuid(2) }))).toBe('')
})

it.each([
  ['of another chat', { chat_id: 2 }],
  ['for another message', { owner_message_id: 9 }],
  ['of a turn before', { anchor_version: 4 }],
])('never shows a stream %s', (_, more) => {
  const { frame, accept } = start()
  expect(accept(frame(1, 'reset', '', more), frame(2, 'answer_delta', 'x', more))).toBeUndefined()
})

it('never shows a stream whose beginning it missed', () => {
  const { frame, accept } = start()
  // A first frame that isn't a reset closes its stream at once, so the reset that follows comes
  // too late.
  expect(accept(frame(2), frame(1, 'reset'), frame(2))).toBeUndefined()
})

it('keeps a finished text for a while, but not that of a turn that failed or of one before', () => {
  const { buffer, frame, accept, clock } = start()
  accept(frame(1, 'reset'), frame(2))
  buffer.authority(1, 6, false, false, true)
  expect(buffer.preview?.settled).toBe(true)
  buffer.sync({ chatId: 1, ownerMessageId: 10, admissionVersion: 6, working: false })
  expect(buffer.preview).not.toBeNull()
  void clock.pass(10_000)
  buffer.expire()
  expect(buffer.preview).toBeNull()
  // The next turn has been taken up at version 7: nothing of the last one may come back.
  buffer.authority(1, 7, true, true)
  // The scope still says 5. It is the floor of 7, learned from authority, that refuses anchor 6.
  expect(accept(frame(1, 'reset', '', { stream_id: uuid(2), anchor_version: 6 }))).toBeUndefined()
  accept(
    frame(1, 'reset', '', { stream_id: uuid(3), anchor_version: 7 }),
    frame(2, 'answer_delta', 'x', { stream_id: uuid(3), anchor_version: 7 }),
  )
  buffer.authority(1, 8, false)
  expect(buffer.preview).toBeNull()
})

it('goes on after a lost connection only from the stream’s next reset', async () => {
  const { buffer, frame, accept, clock } = start()
  const late = frame(5, 'reset')
  accept(frame(1, 'reset'), frame(2))
  buffer.recover()
  expect(buffer.preview).toBeNull()
  // Sequence 3 is no reset and merely waits, without closing the stream. The reset at 2 isn't
  // beyond the last sequence seen, which was 2.
  expect(accept(frame(3), frame(2, 'reset'))).toBeUndefined()
  expect(accept(frame(4, 'reset'), frame(5))).toBe('5')
  // Clocks may differ by a minute, not more.
  await clock.pass(60_001)
  buffer.recover()
  expect(
    accept({ ...late, sequence: 6, expires_at: new Date(Date.parse(late.occurred_at) + 15_000).toISOString() }),
  ).toBeUndefined()
})

it('holds what comes before the receipt, and shows only what belongs to the message', async () => {
  const { buffer, frame, accept, scope, clock } = start()
  Object.assign(scope, { chatId: null, ownerMessageId: null, working: false })
  buffer.beginSend(null)
  const other = { chat_id: 2, stream_id: uuid(2) }
  accept(frame(1, 'reset'), frame(1, 'reset', '', other), frame(2))
  // Three frames are held already, so 61 of these 70 fit under the limit of 64: sequences 3 to 63.
  // The frame of chat 2 takes a place too, and is dropped on confirmation.
  accept(...Array.from({ length: 70 }, (_, at) => frame(at + 3, 'answer_delta', 'x')))
  await clock.pass(9_000)
  buffer.confirmSend(1, 10, 5)
  expect(buffer.preview?.answer).toBe(`2${'x'.repeat(61)}`)
  // The scope passed here still has no chat. The frame is measured against the one approved by
  // confirmSend, and 64 follows 63 without a gap.
  expect(accept(frame(64, 'answer_delta', 'y'))).toBe(`2${'x'.repeat(61)}y`)
})

it.each([
  [30_000, ''],
  [30_001, undefined],
])('approves a message within %d ms', async (milliseconds, answer) => {
  const { buffer, frame, accept, clock, scope } = start()
  buffer.beginSend(1)
  await clock.pass(milliseconds)
  const first = frame(1, 'reset')
  // At 30,001 ms accept would first drop the window and then show the frame by the ordinary scope,
  // which would hide what confirmSend does when late.
  if (answer === '') accept(first)
  buffer.confirmSend(1, 10, 5)
  expect(buffer.preview?.answer).toBe(answer)
  expect(scope.working).toBe(true)
})

it('shows nothing of a chat that was stopped until its next turn is taken up', () => {
  const { buffer, frame, accept } = start()
  accept(frame(1, 'reset'), frame(2))
  buffer.interrupt(1, 5)
  const next = { stream_id: uuid(2), anchor_version: 6 }
  expect(accept(frame(3), frame(1, 'reset', '', next))).toBeUndefined()
  // The stop was noted at version 5, and a turn must be newer than that to lift it. Frames turned
  // away meanwhile don't close their stream, so the same reset works at version 6.
  buffer.authority(1, 5, true, true)
  expect(accept(frame(1, 'reset', '', next))).toBeUndefined()
  buffer.authority(1, 6, true, true)
  expect(accept(frame(1, 'reset', '', next))).toBe('')
})

it('is bounded whatever comes', () => {
  const { buffer, frame, accept } = start()
  const piece = (sequence: number, length = 4_000) => frame(sequence, 'answer_delta', 'x'.repeat(length))
  expect(accept(frame(1, 'reset'), ...[2, 3, 4, 5, 6].map(at => piece(at)))).toHaveLength(20_000)
  expect(buffer.preview?.answerCut).toBe(false)
  // Five pieces of 4,000 fill the limit exactly, uncut. One more character cuts the reply, and
  // later pieces are then left out.
  expect(accept(piece(7, 1), piece(8))).toHaveLength(20_000)
  expect(buffer.preview?.answerCut).toBe(true)
  // 1,999 and 4 characters make 2,003, of which the last 2,000 stay: progress loses its beginning,
  // the answer its end.
  accept(frame(9, 'process_summary_delta', 'x'.repeat(1_999)), frame(10, 'process_summary_delta', 'Last'))
  expect(buffer.preview?.progress).toMatch(/^x{1996}Last$/)
  // Sequence 12 after 10 is a gap and closes the first stream, making it the oldest of the 129.
  accept(frame(12))
  // Of 129 closed streams the oldest is forgotten.
  for (let at = 2; at < 130; at++) accept(frame(2, 'answer_delta', 'x', { stream_id: uuid(at) }))
  expect(accept(frame(1, 'reset'))).toBe('')
  expect(accept(frame(1, 'reset', '', { stream_id: uuid(129) }))).toBe('')
  expect(buffer.preview?.streamId).toBe(uuid(1))
})

it('gathers the steps of the turn, whose words are then not repeated', () => {
  const { buffer, frame, accept, clock } = start()
  const activity: VynAiObservedActivity = {
    id: 'a',
    kind: 'records',
    status: 'started',
    label: 'Read invoices',
    facts: [],
    occurred_at: clock.in(0),
  }
  accept(frame(1, 'reset'), frame(2, 'process_summary_delta', 'Read invoices', { activity }))
  expect(buffer.preview?.progress).toBe('')
  expect(buffer.activity?.snapshot.entries).toEqual([activity])
  // A claimed turn at a version above the known floor begins with no steps.
  buffer.authority(1, 6, true, true)
  expect(buffer.activity).toBeNull()
})
