/*
 * Describes how a browser must behave, as tests that run against whatever stage is passed in. One
 * stage serves the whole suite, while each test gets a new surface with its own browser and closes
 * it at the end. Pages come from a scheme served by the test itself, and the page's side is driven
 * by expressions sent as text, which use the bridge. Windows, messages and keys act with a delay,
 * so most results are polled for and not expected at once.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Browser, BrowserContext } from './browser.ts'
import type { AppWindow, ScreenResponse, Sender, WindowOptions } from './index.ts'

/** A browser, and what its user and its pages do. */
interface Surface {
  browser: Browser
  /** Runs an expression in the page; `orvanta` is the bridge below. Answers what it resolves to, as text. */
  run(window: AppWindow, expression: string): Promise<string>
  /** Resolves once the page's first picture is there. */
  drawn(window: AppWindow): Promise<unknown>
  /**
   * Takes one key or a combination such as "Control+S".
   */
  press(window: AppWindow, keys: string): Promise<void>
  /** The user clicks somewhere in the page. */
  click(window: AppWindow): Promise<void>
  goTo(window: AppWindow, url: string): Promise<void>
  /** The page opens a window; `clicked`: because the user has clicked somewhere. */
  openWindow(window: AppWindow, url: string, clicked: boolean): Promise<void>
  /**
   * Ends the page but not the browser: the window stays and can load again, unlike after kill().
   */
  crash(window: AppWindow): Promise<void>
  /** The user clicks on the strip at the top of the screen, in its middle. */
  clickStrip(): Promise<void>
  /** Kills the browser itself. */
  kill(): Promise<void>
  /**
   * Handed to a window as its bridgeScript option; a failure names the script by this same value.
   */
  bridgeScript: string
  /** A bridge that fails with "broken". */
  brokenBridgeScript: string
}

/**
 * Made once by the caller of the suite and removed after the last test.
 */
interface Stage {
  open(context: Omit<BrowserContext, 'facts'>): Promise<Surface>
  remove(): Promise<void>
}

/** The bridge of these tests, as the source of a function of the page's shell. */
export const testBridge = `shell => {
  const heard = []
  shell.listen('event', (...payload) => heard.push(payload))
  shell.expose('orvanta', { heard: () => heard, inner: { list: [1] }, ...shell })
}`

/** Tells apart what JSON doesn't. Runs in the page too, so it stands alone. */
function describeValue(value: unknown): string {
  // Arrays and typed arrays must come before the general case, as they are objects too. The text
  // of { a: undefined } is {a:undefined}, where JSON would lose the member.
  if (Array.isArray(value)) return `[${value.map(describeValue).join()}]`
  if (ArrayBuffer.isView(value)) return `${value.constructor.name}(${(value as Uint8Array).join()})`
  if (typeof value === 'object' && value !== null)
    return `{${Object.entries(value).map(([key, member]) => `${key}:${describeValue(member)}`)}}`
  // Quotes keep the string "1" apart from the number 1. Negative zero needs its own case, because
  // String(-0) gives "0".
  return typeof value === 'string' ? JSON.stringify(value) : Object.is(value, -0) ? '-0' : String(value)
}

/**
 * Kept as source text, so that the page and the test can each build the value for themselves.
 * Among them are a lone surrogate, which is no valid character, and an object with an own member
 * called __proto__, which a plain literal would not create.
 */
const values = [
  '[null, undefined, { a: undefined }, {}, [], [undefined]]',
  '[NaN, Infinity, -Infinity, -0, 0.1, 9007199254740991]',
  '[new Uint8Array([0, 255]), new Float32Array([1.5, -0])]',
  `({ $: 'x', n: { $: undefined }, t: '\\ud800 "$" ж' })`,
  `JSON.parse('{"__proto__":{"a":1}}')`,
]

const ADDRESS = 'app://bundle/index.html'

export const describeBrowser = (name: string, create: () => Promise<Stage>): void => {
  describe(name, () => {
    let stage: Stage
    let surface: Surface
    let windowsClosed: number
    let requested: string[]
    // What the served scheme answers. A test may replace it to make a page fail; the next test
    // starts with the working one again.
    let respond: (url: string) => ScreenResponse
    const quit = vi.fn()
    beforeAll(async () => {
      stage = await create()
    })
    afterAll(() => stage.remove())
    beforeEach(async () => {
      windowsClosed = 0
      requested = []
      respond = () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body: '<h1>Orvanta</h1>' })
      surface = await stage.open({
        // Whatever the browser logs counts as a failure, so a test also proves that nothing was
        // reported.
        log: message => expect.fail(message),
        onWindowsClosed: () => {
          windowsClosed++
        },
        quit,
      })
      surface.browser.screens.registerScheme('app')
      surface.browser.screens.serve('app', async ({ url }) => {
        // Browsers ask for this icon on their own. Left out, the list holds just what the tests
        // cause, and can be compared exactly.
        if (!url.endsWith('favicon.ico')) requested.push(url)
        return respond(url)
      })
    })
    afterEach(() => surface.browser.close())

    // The defaults refuse navigation and ignore new windows. The given options come last and so
    // replace them.
    const open = (options: Partial<WindowOptions> = {}) =>
      surface.browser.windows.open({
        title: 'Orvanta',
        size: { width: 1200, height: 800 },
        titleBar: 'hidden',
        bridgeScript: surface.bridgeScript,
        onOpenWindow: () => undefined,
        mayNavigate: () => false,
        ...options,
      })

    // Answers the list of values without the channel: a request with 1 gets [1], which reads "1"
    // as text.
    const echo = (window: AppWindow) => window.messages.onRequest(async (_, __, ...value) => value)

    /** Keys and clicks that come before the first picture are lost. */
    const loadAndDraw = async (window: AppWindow) => {
      await window.load(ADDRESS)
      await surface.drawn(window)
    }

    it('loads a screen in a hidden window, shows it, and tells of each step', async () => {
      const window = open()
      const seen: string[] = []
      // Listens before the load begins, so the first events can't be missed.
      for (const event of ['ready', 'show', 'focus', 'minimize', 'restore', 'hide', 'closed'] as const)
        window.on(event, () => seen.push(event))
      window.on('navigated', url => seen.push(url))
      await window.load(ADDRESS)
      // The address is told before the page is ready, and neither makes the window visible.
      await vi.waitFor(() => expect(seen).toEqual([ADDRESS, 'ready']))
      expect(requested).toEqual([ADDRESS])
      expect(window).toMatchObject({ url: ADDRESS, destroyed: false, state: { visible: false, focused: false } })

      window.show()
      // Skips the two entries from loading.
      await vi.waitFor(() => expect(seen.slice(2)).toEqual(['show', 'focus']))
      expect(window.state).toEqual({ visible: true, focused: true, minimized: false, maximized: false })
      window.minimize()
      await vi.waitFor(() => expect(window.state).toMatchObject({ focused: false, minimized: true }))
      window.restore()
      await vi.waitFor(() => expect(window.state).toMatchObject({ focused: true, minimized: false }))
      window.maximize()
      await vi.waitFor(() => expect(window.state.maximized).toBe(true))
      // The same call that undoes minimizing also undoes maximizing.
      window.restore()
      await vi.waitFor(() => expect(window.state.maximized).toBe(false))
      window.hide()
      await vi.waitFor(() => expect(window.state).toMatchObject({ visible: false, focused: false }))
      window.show()
      await vi.waitFor(() => expect(window.state).toMatchObject({ visible: true, focused: true }))
      window.close()
      await vi.waitFor(() => expect(seen.at(-1)).toBe('closed'))
      // Checks just that these events came. Their order and number are left open.
      expect(seen).toEqual(expect.arrayContaining(['minimize', 'restore', 'hide']))
      expect(window).toMatchObject({ destroyed: true, state: { visible: false } })
      expect(windowsClosed).toBe(1)
    })

    it('opens a window again after the last one was closed, also at once', async () => {
      const first = open()
      await first.load(ADDRESS)
      first.close()
      await vi.waitFor(() => expect(first.destroyed).toBe(true))
      // Opened as soon as the first window is gone, while the browser may still be busy with
      // having none.
      const second = open()
      echo(second)
      await second.load(ADDRESS)
      expect(await surface.run(second, `orvanta.request('a', 1)`)).toBe('1')
      // Calls on a window that is already closed must neither throw nor bring it back.
      first.show()
      first.close()
      expect(first.state.visible).toBe(false)
    })

    it('copies values to the application and back as they are', async () => {
      const window = open()
      const received: unknown[][] = []
      window.messages.onRequest(async (_, channel, ...value) => {
        received.push([channel, ...value])
        return value[0]
      })
      await window.load(ADDRESS)
      for (const value of values) {
        // biome-ignore lint/security/noGlobalEval: the same expression, here and in the page
        const expected = globalThis.eval(value)
        // The function is put into the expression as its own source, so the page describes the
        // answer before it is turned into text.
        const answer = await surface.run(window, `orvanta.request('echo', ${value}).then(${describeValue})`)
        expect(answer).toBe(describeValue(expected))
        // Taken out again, so the list is empty for the next value. The strict comparison also
        // notices a member that is undefined on one side and absent on the other.
        expect(received.pop()).toStrictEqual(['echo', expected])
      }
      await surface.run(window, `orvanta.request('none')`)
      await surface.run(window, `orvanta.request('null', null)`)
      // A request without a value must arrive without one: nothing is added in its place, and null
      // stays null.
      expect(received).toStrictEqual([['none'], ['null', null]])
    })

    it('answers failures with their message, and refuses what is no data', async () => {
      const window = open()
      window.messages.onRequest(async (_, channel) => {
        if (channel === 'function') return () => 1
        // Has more than a message: the kind must reach the page, but the status must not.
        throw Object.assign(new TypeError('Your session has expired.'), { kind: 'refused', status: 401 })
      })
      await window.load(ADDRESS)
      const fail = (call: string) =>
        surface.run(window, `${call}.catch(e => [e.kind ?? 'Error', e.message, e.status].join(': '))`)
      // The text ends with a colon and a space because the status is undefined in the page, and
      // join() writes that as nothing.
      expect(await fail(`orvanta.request('x')`)).toBe('refused: Your session has expired.: ')
      expect(await fail(`orvanta.request('function')`)).toMatch('Error: A function cannot be sent')
      expect(await fail(`orvanta.request('x', { f() {} })`)).toMatch('A function cannot be sent')
      // In this direction the failure comes at once, from the call itself.
      expect(() => window.messages.send('event', () => 1)).toThrow('A function cannot be sent')
    })

    it('keeps the order of messages in both directions, however large they are', async () => {
      const window = open()
      const received: unknown[] = []
      window.messages.onSignal((_, channel, value) => received.push([channel, (value as Uint8Array).length]))
      echo(window)
      await window.load(ADDRESS)
      // Small messages stand right behind large ones. If large ones took a slower way, the 2 would
      // overtake the 3000000 and the order would show it.
      const sizes = [1, 3_000_000, 2, 100_000, 3]
      await surface.run(window, `[${sizes}].forEach(n => orvanta.signal('s', new Uint8Array(n)))`)
      await vi.waitFor(() => expect(received).toEqual(sizes.map(size => ['s', size])))
      for (const size of sizes) window.messages.send('event', 'x'.repeat(size))
      window.messages.send('event')
      window.messages.send('event', null)
      // Gives the length of each payload, or "nothing" for one without values. The last step turns
      // null into text, which join() would otherwise leave empty.
      const heard = `orvanta.heard().map(p => p.length ? p[0]?.length ?? p[0] : 'nothing').map(String).join()`
      await vi.waitFor(async () => expect(await surface.run(window, heard)).toBe(`${sizes},nothing,null`))
    })

    it('lets no document answer or hear for the one that replaced it', async () => {
      const window = open()
      const senders: Sender[] = []
      // Holds the answers back, so that the test decides when the old and the new request are
      // answered.
      const waiting: ((value: unknown) => void)[] = []
      window.messages.onRequest(from => {
        senders.push(from)
        return new Promise(resolve => waiting.push(resolve))
      })
      await window.load(ADDRESS)
      // With void the expression has no result to wait for. This request gets no answer as long as
      // its page is there.
      await surface.run(window, `void orvanta.request('old')`)
      await vi.waitFor(() => expect(waiting).toHaveLength(1))
      window.messages.send('event', 'old')
      await window.reload()
      const answer = surface.run(window, `orvanta.request('new')`)
      await vi.waitFor(() => expect(waiting).toHaveLength(2))
      // The old request is answered first, after its page is gone. If it were matched to the new
      // page, that would read "old".
      waiting[0]?.('old')
      waiting[1]?.('new')
      expect(await answer).toBe('new')
      expect(await surface.run(window, 'orvanta.heard().length')).toBe('0')
      expect(senders[0]).toMatchObject({ window, mainFrame: true })
      // The window is the same for both requests; the document is what tells a page from the one
      // that replaced it.
      expect(senders[1]?.document).not.toBe(senders[0]?.document)
    })

    it('gives the page a bridge that it cannot change', async () => {
      const window = open()
      await window.load(ADDRESS)
      const attempts = ['orvanta = 1', 'delete globalThis.orvanta', 'orvanta.os = 1', 'orvanta.inner.list.push(2)']
      // An attempt may throw or be ignored, depending on how the bridge is protected. Both are
      // fine, so the error is swallowed and the result is judged afterwards.
      for (const attempt of attempts) await surface.run(window, `(() => { try { ${attempt} } catch {} })()`)
      // The members still have their first values: the pushed 2 isn't in the list, which reads
      // "1". The system is expected to be Linux.
      expect(await surface.run(window, '[orvanta.os, orvanta.storeBuild, orvanta.inner.list]')).toBe('linux,false,1')
    })

    it('asks the application about every way out of the page', async () => {
      const opened: string[] = []
      const asked: string[][] = []
      const window = open({
        onOpenWindow: url => opened.push(url),
        mayNavigate: (...urls) => {
          asked.push(urls)
          // Gets the target and the present address, so this allows a page to go to itself and
          // nowhere else.
          return urls[0] === urls[1]
        },
      })
      echo(window)
      await loadAndDraw(window)
      // Loading by the application itself is not a way out of the page and isn't asked about.
      expect(asked).toEqual([])
      // Without a click the page may not open a window, so this address must be missing from the
      // list below.
      await surface.openWindow(window, 'https://example.test/unasked', false)
      await surface.openWindow(window, 'https://example.test/a', true)
      await vi.waitFor(() => expect(opened).toEqual(['https://example.test/a']))
      await surface.goTo(window, 'https://example.test/b')
      // One that begins sooner would take the place of the first.
      await vi.waitFor(() => expect(asked).toHaveLength(1))
      await surface.goTo(window, 'app://bundle/other.html')
      await vi.waitFor(() => expect(asked).toHaveLength(2))
      expect(asked).toEqual([
        ['https://example.test/b', ADDRESS],
        ['app://bundle/other.html', ADDRESS],
      ])
      // After both refusals the old page still runs and still has its bridge.
      expect(await surface.run(window, `orvanta.request('still here', 1)`)).toBe('1')
      expect(window.url).toBe(ADDRESS)
      expect(requested).toEqual([ADDRESS])
    })

    it('tells of each click and of the keys that can set something off', async () => {
      const window = open()
      await loadAndDraw(window)
      window.show()
      // Keys go to the focused window, so the test waits for the focus before it presses any.
      await vi.waitFor(() => expect(window.state.focused).toBe(true))
      const pressed = vi.fn()
      window.on('pressed', pressed)
      // The number is the total so far. The click makes 1, Enter 2 and the letter 3; the arrow key
      // leaves it at 3, and the last click brings it to 4.
      for (const [times, act] of [
        [1, () => surface.click(window)],
        [2, () => surface.press(window, 'Enter')],
        [3, () => surface.press(window, 'a')],
        [3, () => surface.press(window, 'Left')],
        [4, () => surface.click(window)],
      ] as const) {
        await act()
        await vi.waitFor(() => expect(pressed).toHaveBeenCalledTimes(times))
      }
    })

    it('runs the commands of the menu by their keys', async () => {
      const save = vi.fn()
      const { menu } = surface.browser
      menu.install([
        {
          label: 'File',
          submenu: [
            { label: 'Save', accelerator: 'Control+S', click: save },
            { type: 'separator' },
            { role: 'quit' },
            { role: 'close' },
          ],
        },
      ])
      const window = open()
      await loadAndDraw(window)
      window.show()
      await vi.waitFor(() => expect(window.state.focused).toBe(true))
      await surface.press(window, 'Control+S')
      await vi.waitFor(() => expect(save).toHaveBeenCalledOnce())
      // No item has this key, and pressing it must not disturb the ones that follow.
      await surface.press(window, 'Control+N')
      // The quit handler is a mock, so the window survives this and can still be closed by its own
      // key.
      await surface.press(window, 'Control+Q')
      await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
      await surface.press(window, 'Control+W')
      await vi.waitFor(() => expect(window.destroyed).toBe(true))
    })

    it('tells of a screen that fails to load', async () => {
      const window = open()
      const failed = vi.fn()
      window.on('loadFailed', failed)
      respond = () => {
        throw new Error('No such screen')
      }
      // Resolves even though the screen fails. The failure is told by the event, which must have
      // come by then, and once.
      await window.load(ADDRESS)
      const failure = { code: -2, description: 'Failed', url: ADDRESS, mainFrame: true }
      expect(failed.mock.calls).toEqual([[failure]])
    })

    it('tells of a bridge that fails, and loads the page without it', async () => {
      const window = open({ bridgeScript: surface.brokenBridgeScript })
      const failures: { path: string; message: string }[] = []
      window.on('bridgeFailed', failure => failures.push(failure))
      // The load succeeds in spite of the bridge; the event carries the script and the message of
      // the error.
      await window.load(ADDRESS)
      await vi.waitFor(() => expect(failures).toHaveLength(1))
      expect(failures[0]?.path).toBe(surface.brokenBridgeScript)
      expect(failures[0]?.message).toContain('broken')
      expect(window.url).toBe(ADDRESS)
    })

    it('tells of a crash, and a reload brings the page back', async () => {
      const window = open()
      const crashed = vi.fn()
      window.on('crashed', crashed)
      // Set once, and still in force after both crashes, since it belongs to the window and not to
      // the page.
      echo(window)
      await window.load(ADDRESS)
      await surface.crash(window)
      await vi.waitFor(() => expect(crashed).toHaveBeenCalledOnce())
      // Nobody is there to hear this. It must be lost without throwing.
      window.messages.send('event', 'lost')
      await window.reload()
      expect(await surface.run(window, `orvanta.request('a', 'back')`)).toBe('back')
      await surface.crash(window)
      await vi.waitFor(() => expect(crashed).toHaveBeenCalledTimes(2))
      // After the second crash another address is loaded instead of a reload, which has to revive
      // the window as well.
      await window.load('app://bundle/other.html')
      expect(await surface.run(window, `orvanta.request('a', 'elsewhere')`)).toBe('elsewhere')
    })

    it('tells of a browser that dies, and then opens a window in a new one', async () => {
      const window = open()
      const seen: unknown[] = []
      // Notes whether the window already counts as destroyed while the crash is told. It must,
      // because there is no browser left to reload it in.
      window.on('crashed', () => seen.push(['crashed', window.destroyed]))
      window.on('closed', () => seen.push('closed'))
      await window.load(ADDRESS)
      await surface.kill()
      await vi.waitFor(() => expect(seen).toEqual([['crashed', true], 'closed']))
      expect(windowsClosed).toBe(1)
      // The same browser object goes on: it has to start a new process for this window.
      const next = open()
      echo(next)
      await next.load(ADDRESS)
      expect(await surface.run(next, `orvanta.request('a', 'back')`)).toBe('back')
    })

    it('tells which link was chosen in the strip above all windows, and leaves the focus where it is', async () => {
      const window = open()
      await window.load(ADDRESS)
      window.show()
      await vi.waitFor(() => expect(window.state.focused).toBe(true))
      const chosen: string[] = []
      const strip = surface.browser.windows.strip({
        title: 'Strip',
        background: '#1f5f1a',
        onLink: url => chosen.push(url),
      })
      // The link fills the strip, so a click in its middle hits it. The name in the address tells
      // which content was there, and %2F must come back undecoded.
      const show = (name: string) =>
        strip.show(
          `<!doctype html><meta charset="utf-8"><a href="orvanta-test:${name}/%2F" style="position: fixed; inset: 0">ä</a>`,
          48,
        )
      /** Clicks until it counts: what is shown may take a moment to be there. */
      const choose = async (name: string) => {
        await show(name)
        const choosing = async () => {
          await surface.clickStrip()
          // Looks at the last choice alone, as several clicks may have counted by the time this
          // holds.
          await vi.waitFor(() => expect(chosen.at(-1)).toBe(`orvanta-test:${name}/%2F`), 1000)
        }
        await vi.waitFor(choosing)
      }
      await choose('one')
      await choose('two')
      // The strip was shown and clicked several times, and the window below must have kept the
      // focus all along.
      expect(window.state.focused).toBe(true)
      // What stands there already is only put in its place again, and must not come back by that.
      const again = show('two')
      // Hides the strip before the second show has finished. Hiding was asked for last and must
      // win.
      strip.hide()
      await again
      const before = chosen.length
      await surface.clickStrip()
      // Proves that the strip works again, and gives a wrong choice of "two" the time to arrive
      // before the list is checked.
      await choose('three')
      expect(chosen.slice(before)).not.toContain('orvanta-test:two/%2F')
      strip.close()
      window.close()
      // One report for the window and none for the strip: the strip is not counted as a window.
      await vi.waitFor(() => expect(windowsClosed).toBe(1))
    })

    it('shows a document in a window of its own, which goes with its owner', async () => {
      const owner = open()
      await owner.load(ADDRESS)
      // The title has a space and a letter beyond ASCII. The bytes are hardly more than the
      // beginning and the end of a PDF, enough for a window to open.
      const pdf = { title: 'Invoice ä 1.pdf', bytes: new TextEncoder().encode('%PDF-1.4\n%%EOF\n') }
      const first = await surface.browser.windows.showPdf(pdf, owner)
      const second = await surface.browser.windows.showPdf(pdf, owner)
      const closed = vi.fn()
      first.onClosed(closed)
      expect(first.destroyed).toBe(false)
      first.close()
      await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
      // Closing one document leaves the other open, though both show the same bytes. The owner is
      // still there, so the last window hasn't been closed.
      expect([first.destroyed, second.destroyed, windowsClosed]).toEqual([true, false, 0])
      owner.close()
      await vi.waitFor(() => expect(second.destroyed).toBe(true))
      // The owner and its remaining document close together, and that is reported once.
      expect(windowsClosed).toBe(1)
    })
  })
}
