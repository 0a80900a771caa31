/*
 * Feeds short made-up chats to `transcriptRows` and checks which messages become rows and what
 * each row knows of its neighbours. The cases turn on messages that are in the list but not drawn:
 * internal ones and superseded ones still affect times, repeats and the place of the toggle. The
 * last test checks only the wording of elapsed times.
 */
import { expect, it } from 'vitest'
import { normalizeVynAiQuestion, type VynAiMessage, type VynAiMessageFailure } from '../../../shared/assistant/index.ts'
import { elapsedLabel } from '../times.ts'
import { startsGroup, transcriptRows } from './transcript-rows.ts'

const start = Date.UTC(2026, 2, 12, 14)
const at = (milliseconds: number) => new Date(start + milliseconds).toISOString()
const message = (id: number, role: VynAiMessage['role'], given: Partial<VynAiMessage> = {}): VynAiMessage => ({
  id,
  role,
  body: `${role} ${id}`,
  requires_owner_action: false,
  created_at: at(0),
  ...given,
})
const failure = { public_reason: 'No.' } as VynAiMessageFailure
const superseded = { superseded_at: at(5_000) }

it('stands messages of ten minutes under one time, and counts those that nobody sees', () => {
  // Gives the id of each drawn message and whether a time stands above it. Message 2 comes exactly
  // 600,000 ms after the first and gets none; message 3 comes 600,001 ms after that and does.
  // Message 4 is not drawn but still counts as the one before message 5, which makes that gap
  // 500,000 ms instead of 999,999. Message 7 follows one without a time, so its gap is unknown and
  // its own time is shown.
  const grouped = (messages: VynAiMessage[]) =>
    transcriptRows(messages, false).rows.map(row => [row.message.id, startsGroup(row)])
  expect(
    grouped([
      message(1, 'owner'),
      message(2, 'vyn', { created_at: at(600_000) }),
      message(3, 'owner', { created_at: at(1_200_001) }),
      message(4, 'system', { internal: true, created_at: at(1_700_000) }),
      message(5, 'vyn', { created_at: at(2_200_000) }),
      message(6, 'owner', { created_at: null }),
      message(7, 'vyn', { created_at: at(2_200_000) }),
    ]),
  ).toEqual([
    [1, true],
    [2, false],
    [3, true],
    [5, false],
    [6, false],
    [7, true],
  ])
})

it.each([
  ['the next message', message(4, 'vyn'), 1],
  ['a notice', message(4, 'system'), 1],
  ['nobody, behind a message that is never shown', message(4, 'system', { internal: true }), null],
])('lets an earlier attempt be shown above %s', (_, next, toggleAt) => {
  // With the two attempts hidden, the rows are messages 1 and 4, so the toggle belongs at 1;
  // shown, they push it to 3. An internal last message has no row to stand above, which gives null
  // both times.
  const messages = [message(1, 'owner'), message(2, 'vyn', superseded), message(3, 'vyn', superseded), next]
  expect(transcriptRows(messages, false)).toMatchObject({ superseded: 2, toggleAt })
  expect(transcriptRows(messages, true).toggleAt).toBe(toggleAt && toggleAt + 2)
})

it('knows a reply that fails with the words of the one before', () => {
  // The internal message 3 is not counted, so the two before message 4 are the failed reply and
  // the owner's request, as the comparison needs.
  const messages = (body: string) => [
    message(1, 'vyn', { failure, body: 'I could not.' }),
    message(2, 'owner'),
    message(3, 'system', { internal: true }),
    message(4, 'vyn', { failure, body }),
  ]
  const repeats = (body: string) => transcriptRows(messages(body), false).rows.at(-1)?.repeatsResult
  expect([repeats('I could not.'), repeats('I still could not.')]).toEqual([true, false])
})

it('takes what the owner wrote after a question for its answers', () => {
  const question = normalizeVynAiQuestion({ prompt: 'Who?', options: [{ label: 'Ada' }] }) ?? undefined
  const messages = [message(1, 'vyn', { question }), message(2, 'owner', { body: 'Ada' }), message(3, 'vyn')]
  expect(transcriptRows(messages, false).rows.map(({ answers }) => answers)).toEqual([['Ada'], [], []])
})

it('tells times as short as they can be', () => {
  // Rounding comes before the split into minutes: 59,600 ms is 60 seconds and therefore 1m 00s.
  expect([59_400, 59_600, 185_000, -1].map(time => elapsedLabel(0, time))).toEqual(['59s', '1m 00s', '3m 05s', '0s'])
})
