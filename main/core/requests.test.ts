/*
 * These tests drive RequestRegistry and sendEvent against a fake window that only remembers the
 * callbacks it is given. Attaching the registry hands over its two message callbacks, and the
 * tests then play the page by calling them with a channel, a value and a sender. The registry
 * looks its handlers up when a message arrives, so a handler may be registered after the window is
 * attached, replaced or stopped between two requests.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { describe, expect, it, vi } from 'vitest'
import type { AppWindow, PageMessages, Sender } from '../../platform/index.ts'
import { noInput, RequestRegistry, sendEvent } from './requests.ts'

/**
 * The two callbacks start as placeholders and are replaced by `attach`. `ask` and `signal` read
 * the variables at each call, so they reach the registry only after that; before it, `ask` would
 * just resolve to undefined.
 */
const createWindow = () => {
  let request: Parameters<PageMessages['onRequest']>[0] = async () => undefined
  let signal: Parameters<PageMessages['onSignal']>[0] = () => {}
  const messages = {
    onRequest(answer: typeof request) {
      request = answer
      return () => {}
    },
    onSignal(listener: typeof signal) {
      signal = listener
      return () => {}
    },
    send: vi.fn(),
  }
  const window = { destroyed: false, messages, on: () => () => {} } as unknown as AppWindow & { destroyed: boolean }
  // An omitted `mainFrame` arrives here as undefined and becomes true, so a test has to pass false
  // to speak for an inner frame.
  const from = (mainFrame = true): Sender => ({ window, frame: 'f', document: 'd', mainFrame })
  return {
    window,
    messages,
    ask: (channel: string, value?: unknown, mainFrame?: boolean) => request(from(mainFrame), channel, value),
    signal: (channel: string, value: unknown, mainFrame?: boolean) => signal(from(mainFrame), channel, value),
  }
}

describe('requests', () => {
  it.each<[failure: () => unknown, sentence: string]>([
    [() => writeFileSync('/dev/null/export.csv', ''), 'A file of this computer could not be used.'],
    [() => readFileSync('/nowhere/secret'), 'That file or folder is no longer there.'],
    [() => Promise.reject(new Error('Choose a file.')), 'Choose a file.'],
  ])('%s fails with a sentence, not with the words of the system', async (act, sentence) => {
    const page = createWindow()
    const registry = new RequestRegistry(() => page.window)
    registry.attach(page.window)
    registry.handle('voiceSpeakCancel', noInput, act)
    // An Error as the expectation compares the whole message. A plain string would also match a
    // sentence with the system's words still attached.
    await expect(page.ask('orvanta:voice:speak:cancel')).rejects.toThrow(new Error(sentence))
  })

  it('checks the sender before it reads the input', async () => {
    const page = createWindow()
    const registry = new RequestRegistry(() => page.window)
    registry.attach(page.window)
    const read = vi.fn((value: unknown) => Number(value))
    const stop = registry.handle('voiceSpeakCancel', read, level => level + 1, { mainFrameOnly: 'Not from here.' })
    const channel = 'orvanta:voice:speak:cancel'
    await expect(page.ask(channel, 1, false)).rejects.toThrow('Not from here.')
    expect(read).not.toHaveBeenCalled()
    expect(await page.ask(channel, 1)).toBe(2)
    expect(() => registry.handle('voiceSpeakCancel', read, () => 0)).toThrow('has a handler already')
    // Stopping removes a handler only while it is still the registered one. The second `stop()`
    // therefore leaves the handler that answers 'new' in place.
    stop()
    await expect(page.ask(channel, 1)).rejects.toThrow('not available')
    registry.handle('voiceSpeakCancel', noInput, () => 'new')
    stop()
    expect(await page.ask(channel)).toBe('new')
  })

  it('refuses everyone once the main window is gone', async () => {
    const page = createWindow()
    // The sender still claims the top frame, but with no live window there is nothing to compare
    // it with, so it is refused.
    const registry = new RequestRegistry(() => null)
    registry.attach(page.window)
    registry.handle('voiceSpeakCancel', noInput, () => 1, { mainFrameOnly: 'Not from here.' })
    await expect(page.ask('orvanta:voice:speak:cancel')).rejects.toThrow('Not from here.')
  })
})

it('drops audio from other frames, and audio that its listener refuses', () => {
  const page = createWindow()
  const registry = new RequestRegistry(() => page.window)
  registry.attach(page.window)
  const heard: unknown[] = []
  registry.listen('voiceListenAudio', value => {
    if (value === 'bad') throw new Error('no audio')
    heard.push(value)
  })
  const channel = 'orvanta:voice:listen:audio'
  // The first signal fails the frame check, the second makes the listener throw and is swallowed,
  // and the third shows that the listener still works afterwards.
  page.signal(channel, 'frame', false)
  page.signal(channel, 'bad')
  page.signal(channel, 'good')
  expect(heard).toEqual(['good'])
})

it('sends events only while there is a window, without payload where there is none', () => {
  const page = createWindow()
  sendEvent(() => null, 'appShowShortcuts')
  sendEvent(() => page.window, 'appShowShortcuts')
  sendEvent(() => page.window, 'appShortcut', 'new')
  page.window.destroyed = true
  sendEvent(() => page.window, 'appShortcut', 'find')
  // The first call must have one argument: an event without payload sends no trailing undefined.
  // 'find' is missing because the window was destroyed by then.
  expect(page.messages.send.mock.calls).toEqual([['orvanta:help:shortcuts'], ['orvanta:app:shortcut', 'new']])
})
