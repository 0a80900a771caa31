/*
 * Checks how answers that could not be sent reach the message field of their chats.
 * useUnsentAnswers hears of them from the bridge's status and its later events, and puts each into
 * the shared store of unsaved texts, which the tests read with of and empty with take, as an
 * opened chat does. The store outlives a single test, so each test uses chats of its own.
 */
import { renderHook, waitFor } from '@testing-library/react'
import { expect, it } from 'vitest'
import { unsavedTexts } from '../assistant/unsaved-texts.ts'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { useAppStore } from '../shell/index.ts'
import { vynSession } from '../shell/sessions.fixture.ts'
import { useUnsentAnswers } from './unsent-answers.ts'

// Loaded now, so that no test waits for it.
import '../assistant/index.ts'

// Covers a repeated status, a second answer for the same chat, and the withdrawal of a text once
// its answer is no longer listed.
it('leaves an answer in the message field of its chat once, until its question is settled', async () => {
  const { bridge, tell } = scriptBridge()
  const session = vynSession()
  useAppStore.setState({ session })
  const unsentAnswers = [{ id: 'a', chatId: 3, text: 'Riverside' }]
  bridge.backgroundAi.status.mockResolvedValue({ unsentAnswers })
  const hook = renderHook(props => useUnsentAnswers(bridge.backgroundAi as never, props), { initialProps: session })
  const messages = unsavedTexts<{ draft: string }>('message')
  await waitFor(() => expect(messages.of(3)?.draft).toBe('Riverside'))

  // The chat was opened. What the user does with the text there is theirs.
  messages.take(3)
  // A copy of the session is a new object with the same content, as after a renewal. Neither it
  // nor the repeated status may bring the taken text back.
  hook.rerender({ ...session })
  await tell('background status', { unsentAnswers })
  expect(messages.of(3)).toBeUndefined()

  const next = { id: 'b', chatId: 3, text: 'Halden' }
  // Answer a is listed again but was delivered before, so only b reaches chat 3.
  await tell('background status', { unsentAnswers: [...unsentAnswers, next] })
  await waitFor(() => expect(messages.of(3)?.draft).toBe('Halden'))
  await tell('background status', { unsentAnswers: [] })
  await waitFor(() => expect(messages.of(3)).toBeUndefined())
})

// Two chats show both sides: the text for chat 5 is taken by the user, the one for chat 6 still
// lies there untouched.
it('brings an answer back after a renewal that knew of none for a while, unless the user has it', async () => {
  const { bridge, tell } = scriptBridge()
  const session = vynSession()
  useAppStore.setState({ session })
  const unsentAnswers = [
    { id: 'a', chatId: 5, text: 'Riverside' },
    { id: 'b', chatId: 6, text: 'Halden' },
  ]
  bridge.backgroundAi.status.mockResolvedValue({ unsentAnswers })
  renderHook(() => useUnsentAnswers(bridge.backgroundAi as never, session))
  const messages = unsavedTexts<{ draft: string }>('message')
  await waitFor(() => expect(messages.of(6)?.draft).toBe('Halden'))
  messages.take(5)
  // An empty status withdraws the text for chat 6, but must not make the hook forget that a was
  // taken.
  await tell('background status', { unsentAnswers: [] })
  await waitFor(() => expect(messages.of(6)).toBeUndefined())
  await tell('background status', { unsentAnswers })
  await waitFor(() => expect(messages.of(6)?.draft).toBe('Halden'))
  // Both answers were listed again, yet only the untouched one came back.
  expect(messages.of(5)).toBeUndefined()
})

it('leaves an answer there once for an account that signs in again after another one', async () => {
  const { bridge } = scriptBridge()
  const ada = vynSession()
  // Only the user's id differs, which is enough for another account.
  const bea = vynSession({ user: { ...ada.user, id: 'bea' } })
  const answers = [{ id: 'a', chatId: 7, text: 'Riverside' }]
  const hook = renderHook((session: typeof ada) => useUnsentAnswers(bridge.backgroundAi as never, session), {
    initialProps: ada,
  })
  // Expects 'Riverside' for ada, nothing for bea, and 'Riverside' again once ada is back.
  for (const [session, unsentAnswers] of [
    [ada, answers],
    [bea, []],
    [ada, answers],
  ] as const) {
    useAppStore.setState({ session })
    bridge.backgroundAi.status.mockResolvedValue({ unsentAnswers })
    hook.rerender({ ...session })
    // Lets the promises already under way settle first. Without it, the check for undefined could
    // pass before the status had been handled.
    await new Promise(resolve => setTimeout(resolve))
    const expected = session === ada ? 'Riverside' : undefined
    await waitFor(() => expect(unsavedTexts<{ draft: string }>('message').of(7)?.draft).toBe(expected))
  }
})
