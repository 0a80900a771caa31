/*
 * Tests the panel's words, its way in and out of the full window and the scrolling of its
 * transcript. The function talk renders the panel over a small store in place of a real
 * conversation, and changes to that store or to the attention key drive it. Full screen is
 * simulated through isFull and enterFullscreen, so a test decides when, and whether, a request is
 * granted. Each test has to leave the shared fullscreenLayer empty.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { SILENT_VOICE_ACTIVITY } from '../../../audio/index.ts'
import type { LiveConversationState } from '../conversation-state.ts'
import type { LiveConversation } from '../live-conversation.ts'
import { defaultLiveVoiceSettings, type LiveVoiceSettings } from '../live-voice-settings.ts'
import { VynAiLiveListening } from './live-listening.tsx'
import { metricValue, panelWords } from './panel-words.ts'
import { fullscreenLayer } from './use-full-window.ts'

// Connecting and error leave the microphone out of the status even when it is muted.
it.each([
  [{ phase: 'connecting', muted: true }, 'Connecting', 'Getting ready…'],
  [{ phase: 'listening', muted: true }, 'Paused · Microphone muted', 'Take your time'],
  [{ phase: 'checking', muted: false }, 'Connected', 'Live voice'],
  [{ phase: 'error', muted: true }, 'Disconnected', 'Let’s reconnect'],
] as const)('says how it stands: %j', (state, status, title) => {
  expect(panelWords({ error: '', ...state })).toMatchObject({ status, title })
})

it('writes what was measured', () => {
  expect(metricValue('connection_ms', 12.5)).toBe('13 ms')
  expect(metricValue('ai_calls', 3)).toBe('3')
  expect(metricValue('tool_ms', undefined)).toBe('Not measured')
})

/**
 * Set by requestFullscreen; calling it grants the request that is waiting.
 */
let enterFullscreen: () => void
let isFull: boolean
const change = (full: boolean) => {
  isFull = full
  document.dispatchEvent(new Event('fullscreenchange'))
}

beforeEach(() => {
  isFull = false
  window.matchMedia = () => ({ matches: true, addEventListener() {}, removeEventListener() {} }) as never
  // Without a recent user action the hook doesn't ask for the screen and opens the panel at once.
  Object.defineProperty(navigator, 'userActivation', { configurable: true, value: { isActive: true } })
  Object.defineProperty(document, 'fullscreenElement', {
    configurable: true,
    get: () => (isFull ? document.documentElement : null),
  })
  document.documentElement.requestFullscreen = () =>
    new Promise(resolve => {
      // The event is sent before the promise settles, so the hook meets the two signs in this
      // order.
      enterFullscreen = () => {
        change(true)
        resolve()
      }
    })
  document.exitFullscreen = vi.fn(async () => change(false))
})
afterEach(() => {
  cleanup()
  // The layer is one object for the whole module: a pending request or an expansion left behind
  // would reach into the next test. Unmounting clears the expansion, so it has to come first.
  expect(fullscreenLayer).toEqual({ request: null, expansion: null })
})

const talk = (settings: Partial<LiveVoiceSettings> = {}) => {
  const store = createStore<Partial<LiveConversationState>>(() => ({
    settings: { ...defaultLiveVoiceSettings, ...settings },
    catalog: null,
    phase: 'listening',
    avatarState: 'idle',
    avatarStream: null,
    notice: '',
    error: '',
    metrics: {},
  }))
  // Here changeSettings merges the patch into the store, so a pressed button really changes the
  // view.
  const live = {
    get: store.getState,
    subscribe: store.subscribe,
    changeSettings: vi.fn((patch: Partial<LiveVoiceSettings>) =>
      store.setState(({ settings }) => ({ settings: { ...defaultLiveVoiceSettings, ...settings, ...patch } })),
    ),
    offersAvatar: () => true,
    readActivity: () => SILENT_VOICE_ACTIVITY,
    stop: vi.fn(),
  }
  const panel = (attentionKey: number | null) => (
    <VynAiLiveListening live={live as unknown as LiveConversation} attentionKey={attentionKey} onRetry={vi.fn()} />
  )
  const view = render(panel(null))
  return { live, store, view, demand: (key: number | null) => view.rerender(panel(key)) }
}
const isExpanded = () => screen.queryByRole('dialog') !== null
const press = (name: string) => userEvent.click(screen.getByRole('button', { name }))

it('covers the window and comes back, with the focus where it was', async () => {
  const { live } = talk()
  await press('Expand live voice')
  expect(screen.getByRole('dialog', { name: 'I’m listening' })).toBeTruthy()
  await userEvent.keyboard('{Escape}')
  expect(isExpanded()).toBe(false)
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Expand live voice' }))
  expect(live.stop).not.toHaveBeenCalled()
})

it('makes room for what waits for the user', async () => {
  const { demand, live } = talk()
  await press('Expand live voice')
  demand(4)
  expect(isExpanded()).toBe(false)
  // While the key is still 4, choosing the avatar changes the setting but doesn't expand the
  // panel.
  await press('Live avatar')
  expect(live.changeSettings).toHaveBeenCalledWith({ visualMode: 'avatar' })
  expect(isExpanded()).toBe(false)
})

it('takes the whole screen for the avatar, and gives it back', async () => {
  talk({ visualMode: 'avatar' })
  // The panel wants to expand at once, but the dialog waits until the request for the screen is
  // settled.
  expect(isExpanded()).toBe(false)
  await act(async () => enterFullscreen())
  expect(isExpanded()).toBe(true)
  await press('Circular pulses')
  expect(document.exitFullscreen).toHaveBeenCalledOnce()
  expect(isExpanded()).toBe(true)
})

it('doesn’t keep a screen that it gets after it was closed', async () => {
  const { view } = talk({ visualMode: 'avatar' })
  // The request is still pending here; its late grant finds no expansion left and is undone.
  view.unmount()
  await act(async () => enterFullscreen())
  expect(document.exitFullscreen).toHaveBeenCalledOnce()
  expect(isFull).toBe(false)
})

it('follows the user who leaves the full screen', async () => {
  talk({ visualMode: 'avatar' })
  await act(async () => enterFullscreen())
  act(() => change(false))
  expect(isExpanded()).toBe(false)
})

it('keeps the newest words in view, unless the user reads earlier ones', () => {
  const { store } = talk()
  const say = (words: Partial<LiveConversationState>) => act(() => store.setState(words))
  // Both rows have to exist before they can be measured, and without any words no transcript is
  // rendered.
  say({ userText: 'Who owes us?', assistantText: 'Eight' })
  // An area of 80 pixels: what the user said takes 20 of them, the answer below it 30 for each word.
  const area = screen.getByRole('region', { name: 'Live conversation transcript' })
  const height = () => 20 + 30 * (store.getState().assistantText?.split(' ').length ?? 0)
  const bottomAt = (element: Element, bottom: () => number) => {
    element.getBoundingClientRect = () => ({ bottom: bottom() }) as DOMRect
  }
  Object.defineProperties(area, { clientHeight: { value: 80 }, scrollHeight: { get: height } })
  bottomAt(area, () => 80)
  bottomAt(screen.getByRole('figure', { name: 'Your live transcript' }), () => 20 - area.scrollTop)
  bottomAt(screen.getByRole('figure', { name: 'Vyn AI live transcript' }), () => height() - area.scrollTop)
  say({ assistantText: 'Eight customers are' })
  // Three words make 20 + 90 = 110 pixels, so the end lies 30 below an area of 80.
  expect(area.scrollTop).toBe(30)
  area.scrollTop = 10
  say({ assistantText: 'Eight customers are past' })
  // 10 lies above the 30 where the panel last put it, so the user is taken to be reading.
  expect(area.scrollTop).toBe(10)
  say({ userText: 'And who is first?' })
  // The user's row ends at 20 - 10 = 10, and 10 + 10 - 80 gives -60. A browser would stop at 0,
  // and either passes.
  expect(area.scrollTop).toBeLessThanOrEqual(0)
  say({ assistantText: 'Brass Compass Interiors with 4000' })
  // Five words make 170 pixels, and 170 - 80 = 90 shows their end. The user's new words had moved
  // the remembered position, so nobody counts as reading any more.
  expect(area.scrollTop).toBe(90)
})
