/*
 * Leads one conversation page through eighty random turns and then checks that it shows what the
 * scripted service holds. A run begins in disorder, with answers and events that come late, twice
 * or not at all. Then everything pending is let through, and at last the page's state is compared
 * with the service's own records. The choices made here draw on one sequence that starts from the
 * seed.
 */
import { expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import { randomFrom, runRandomly } from '../../../main/core/scripted-random.ts'
import { message, openPage, ScriptedAssistant } from './scripted-assistant.ts'

const CHATS = [1, 2, 3]

/** A user in a hurry, a busy service and a bad connection, whose answers come in any order. */
const run = async (seed: number) => {
  const random = randomFrom(seed)
  const below = (count: number) => Math.floor(random() * count)
  const assistant = new ScriptedAssistant()
  for (const id of CHATS) assistant.addChat(id, [message(id), message(id + 10, { role: 'vyn' })])
  const { conversation, clock, stop } = await openPage(assistant, 1 + below(3))

  let isOnline = true
  const waiting: (() => void)[] = []
  assistant.delay = () => new Promise<void>(resolve => waiting.push(resolve))
  assistant.loses = event => {
    // Offline the fate is 0, so the event is lost and no late copy waits. Online, 0.1 loses it,
    // 0.5 tells it once, 0.9 tells it only later, and 0.97 tells it now and once more later.
    const fate = isOnline ? random() : 0
    // Some come late, and some twice.
    if (fate > 0.85) waiting.push(() => assistant.tell(event))
    return fate < 0.2 || (fate > 0.85 && fate < 0.95)
  }
  const someone = () => [...assistant.chats.keys()][below(assistant.chats.size)] ?? 1
  let written = 0
  const steps: (() => unknown)[] = [
    () => conversation.openChat(someone()),
    () => conversation.startNewChat(),
    () => conversation.change({ draft: `Text ${++written}` }),
    () => conversation.send(),
    () => conversation.send(),
    () => conversation.stopGenerating(),
    () => conversation.sendAgain(),
    () => conversation.checkStatus(),
    () => {
      const reply = conversation.get().messages.findLast(({ role }) => role === 'vyn')
      return reply && conversation.retryMessage(reply)
    },
    () => assistant.happen(someone(), 'progress'),
    () => assistant.happen(someone(), 'claimed'),
    () => {
      const id = someone()
      assistant.write(id, 'vyn', { body: `Reply ${++written}` })
      assistant.happen(id, 'completed')
    },
    () => {
      isOnline = !isOnline
      conversation.setConnection(isOnline ? 'live' : 'reconnecting')
    },
    () => isOnline && assistant.reconcile(),
    () => assistant.instead.set('send', [() => ({ error: 'Not now.', retry_same_token: random() < 0.5 })]),
    () => assistant.instead.set('events', [() => new Error('Gone')]),
    () => clock.pass(below(400)),
  ]
  // Lets one pending answer or late event through, picked from anywhere in the list. With nothing
  // pending it does nothing.
  const answer = () => waiting.splice(below(waiting.length), 1)[0]?.()
  for (let at = 0; at < 80; at++) {
    if (random() < 0.5) answer()
    else void steps[below(steps.length)]?.()
    // Without this pause in some turns, the next step meets work that has not yet gone on.
    if (random() < 0.7) await quiet()
  }

  // Everything ends, the connection holds, and the page catches up.
  assistant.instead.clear()
  assistant.loses = () => false
  assistant.delay = async () => undefined
  const settle = async () => {
    // This ends because answers no longer wait and events are no longer put off, so nothing joins
    // the list again.
    while (waiting.length > 0) answer()
    for (let at = 0; at < 5; at++) await clock.pass(300)
  }
  await settle()
  for (const id of assistant.chats.keys()) assistant.happen(id, 'completed')
  await settle()
  assistant.reconcile()
  await settle()

  const { chatId, messages, chats, ...state } = conversation.get()
  const known = chatId === null ? [] : assistant.chat(chatId).messages
  expect(messages.map(({ id }) => id)).toEqual(known.map(({ id }) => id))
  expect(state).toMatchObject({ chatLoading: false, retrying: null, historyLoading: false, historyError: '' })
  expect([state.sendingKeys.size, state.stoppingChats.size, state.activityByChat.size]).toEqual([0, 0, 0])
  expect(chats.map(({ id, status }) => `${id} ${status}`)).toEqual(
    assistant.rows().map(({ id, status }) => `${id} ${status}`),
  )
  // A page at rest asks for nothing more, however long the clock runs, and once stopped it leaves
  // no timer behind.
  const asked = assistant.calls.length
  await clock.pass(100_000)
  expect(assistant.calls.length).toBe(asked)
  stop()
  expect(clock.waits).toEqual([])
}

it('shows what the service has, whatever happened before and in whatever order', () => runRandomly(run))
