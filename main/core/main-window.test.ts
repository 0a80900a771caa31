/*
 * Tests MainWindow against an in-memory platform and a clock moved by hand, so that ten seconds or
 * a minute of waiting take no real time. `prepare` wires the platform, a request registry and the
 * window together. A test then calls `open`, steers the page through `platform.browser`, and reads
 * the window's state, the log mock or the calls the platform recorded. Loading and events run
 * through promises, so a test awaits `quiet` or `clock.pass` before it looks at what they led to.
 */
import { describe, expect, it, vi } from 'vitest'
import { start as startBridge } from '../../bridge/index.ts'
import type { Facts } from '../../platform/index.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import { MainWindow } from './main-window.ts'
import { ManualClock, quiet } from './manual-clock.ts'
import { RequestRegistry, sendEvent } from './requests.ts'
import { registerWindowControls } from './window-controls.ts'

const prepare = (facts: Partial<Facts> = {}, respond = async () => ({ status: 200, headers: {}, body: '' })) => {
  const log = vi.fn()
  const clock = new ManualClock()
  const platform = createMemoryPlatform({ facts, log })
  platform.browser.bridge = startBridge
  platform.screens.registerScheme('app')
  platform.screens.serve('app', respond)
  // `main` is declared by the next statement. The function reads it when it is called, not here; a
  // call before that declaration had run would throw.
  const requests: RequestRegistry = new RequestRegistry(() => main.live())
  const main = new MainWindow({
    facts: platform.facts,
    windows: platform.windows,
    opener: platform.opener,
    clock,
    log,
    bridgeScript: '/bridge.js',
    icon: '/nowhere/icon.png',
    mayListen: () => true,
    connect: window => requests.attach(window),
    fail: reason => platform.life.fail(reason),
  })
  const open = () => {
    // `allow(true)` opens the window synchronously, so `live` returns it at once, while its page
    // is still loading.
    main.allow(true)
    const window = main.live()
    if (!window) throw new Error('There is no window')
    return { window, page: platform.browser.page(window) }
  }
  return { log, clock, platform, requests, main, open }
}

describe('the main window', () => {
  it('shows itself when its page is there, and leaves no timer', async () => {
    const { clock, open } = prepare()
    const { window } = open()
    expect(window.state.visible).toBe(false)
    expect(clock.waits).toEqual([10_000])
    await quiet()
    expect(window.state.visible).toBe(true)
    expect(window.url).toBe('app://bundle/index.html')
    expect(clock.waits).toEqual([])
    // The first reveal is also the last: `revealed` stays set, so a page that becomes ready again
    // doesn't bring up a window that was hidden since.
    window.hide()
    await window.reload()
    expect(window.state.visible).toBe(false)
  })

  it('shows itself after ten seconds when the page never comes', async () => {
    const { clock, open } = prepare({}, () => new Promise(() => {}))
    const { window } = open()
    await clock.pass(9_999)
    expect(window.state.visible).toBe(false)
    await clock.pass(1)
    expect(window.state.visible).toBe(true)
  })

  it('shows itself and tells the log when the page cannot be loaded', async () => {
    const { log, open } = prepare({}, () => Promise.reject(new Error('no')))
    const { window } = open()
    // The clock stands still here, so it is the failed load that reveals the window, not the
    // timer.
    await quiet()
    expect(window.state.visible).toBe(true)
    expect(log).toHaveBeenCalledWith('error', 'Orvanta renderer failed to load', {
      errorNumber: expect.any(Number),
      errorDescription: expect.any(String),
      validatedURL: 'app://bundle/index.html',
    })
  })

  it('comes back from minimised, and anew once it was closed', async () => {
    // The page never answers, so the reveal timer is still running when the window closes. The
    // empty `waits` further down shows that closing stops it.
    const { clock, main, open } = prepare({}, () => new Promise(() => {}))
    const { window } = open()
    window.show()
    window.minimize()
    main.show()
    expect(window.state).toMatchObject({ minimized: false, focused: true })
    window.close()
    await quiet()
    expect(main.live()).toBeNull()
    expect(clock.waits).toEqual([])
    main.show()
    expect(main.live()).not.toBe(window)
  })

  it('keeps the page where it is and hands only web, mail and telephone links to the system', async () => {
    const { platform, open } = prepare()
    const { window, page } = open()
    await quiet()
    await page.goTo('https://elsewhere.test/')
    expect(window.url).toBe('app://bundle/index.html')
    const allowed = ['https://help.test/', 'mailto:help@vyn.test', 'tel:+49301']
    // The last four must be refused: plain http, two other schemes, and one that merely contains
    // `mailto:`, which would pass if the pattern weren't anchored at the start.
    for (const url of [...allowed, 'http://help.test/', 'file:///etc/passwd', 'ssh://help.test', 'x-mailto:a'])
      page.openWindow(url)
    await quiet()
    expect(platform.calls.openUrl).toEqual(allowed)
    expect(platform.browser.opened).toHaveLength(1)
  })

  it('loads a page that ends once more, then one that asks, and then gives up', async () => {
    const { clock, platform, open } = prepare()
    const { window, page } = open()
    const stopped = vi.fn()
    // This listener is added after the one in MainWindow, whose `recover` has then already begun.
    // It still sees the old address because `recover` awaits once before it loads anything.
    window.on('crashed', () => stopped(window.url))
    const loaded: string[] = []
    window.on('navigated', url => loaded.push(url))
    const crash = async () => {
      await quiet()
      page.crash('crashed', 5)
      // Nothing is loaded before everyone has heard of the end.
      expect(stopped).toHaveBeenLastCalledWith(loaded.at(-1))
      await quiet()
    }
    const [entry, ended] = ['app://bundle/index.html', 'app://bundle/ended.html']
    // The first end has no predecessor, so the entry is loaded again. The second comes exactly
    // 60_000 ms later, which is not less than AT_ONCE_MS, and so counts as a first one too. The
    // third follows with no time passed and leads to the page that asks. With the initial load
    // that makes three entries and then `ended`.
    await crash()
    await clock.pass(60_000)
    await crash()
    await crash()
    expect(loaded).toEqual([entry, entry, entry, ended])
    // From the page that asks, `mayNavigate` lets through the `index.html` beside it but no other
    // page, so just the second of these two is recorded.
    await page.goTo('app://bundle/other.html')
    await page.goTo(entry)
    expect(loaded.slice(4)).toEqual([entry])
    // No time has passed since the last end, so this one leads straight to the page that asks. The
    // next finds the window on that page, and `recover` calls `fail` instead of loading.
    await crash()
    await crash()
    expect(loaded.slice(5)).toEqual([ended])
    await platform.ended
    expect(platform.calls.fail).toEqual([expect.stringContaining('again and again')])
  })

  it('comes back as it was in a new browser when the old one has died', async () => {
    const { main, platform, open } = prepare()
    const { window } = open()
    await quiet()
    window.maximize()
    const returning = vi.fn()
    // `returning` has to be read while the window closes: it is true just between the death of the
    // browser and the opening of the next window.
    window.on('closed', () => returning(main.returning))
    platform.browser.die('SIGKILL')
    await quiet()
    expect(returning).toHaveBeenCalledWith(true)
    expect([main.returning, main.live() === window]).toEqual([false, false])
    expect(main.live()).toMatchObject({ url: 'app://bundle/index.html', state: { visible: true, maximized: true } })
  })

  it.each([
    [false, 'http://localhost:5173/'],
    [true, 'app://bundle/index.html'],
  ])('packaged %s takes its page from %s', async (packaged, url) => {
    const { open } = prepare({ packaged, environment: { ORVANTA_SCREENS_URL: 'http://localhost:5173/' } })
    const { window } = open()
    await quiet()
    expect(window.url).toBe(url)
  })
})

it('speaks with its page: requests, failures and events', async () => {
  const { main, requests, open } = prepare()
  // By the end of the test this callback has run and thrown, and the window has closed all the
  // same.
  let waiting = true
  registerWindowControls(requests, main.live, async () => {
    waiting = false
    throw new Error('no network')
  })
  // The handler answers with what reached it, so the reply tells whether null crossed the bridge
  // as null and not as undefined.
  requests.handle(
    'apiRequest',
    value => value,
    value => [value === null, value],
  )
  const { window, page } = open()
  await quiet()
  const bridge = page.globals.orvanta as import('../../bridge/index.ts').OrvantaBridge
  expect(await bridge.api(null as never)).toEqual([true, null])
  await expect(bridge.app.updateState()).rejects.toThrow('This request is not available.')

  const heard = vi.fn()
  bridge.app.onShortcut(heard)
  sendEvent(main.live, 'appShortcut', 'find')
  await quiet()
  expect(heard.mock.calls).toEqual([['find']])

  // The same request works both ways: it maximizes a normal window and restores a maximized one.
  await bridge.app.maximize()
  expect(window.state.maximized).toBe(true)
  await bridge.app.maximize()
  expect(window.state.maximized).toBe(false)
  // The answer has no page left to reach.
  void bridge.app.close()
  await quiet()
  expect([waiting, window.destroyed]).toEqual([false, true])
})
