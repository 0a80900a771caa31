/*
 * Drives a real Chromium on an X11 display and checks what page, window and desktop make of the
 * same action. Before each test a browser is started with one window on a page served from memory,
 * and the shared `browser`, `window` and `page` are replaced; afterwards it is closed and the log
 * has to be empty. Puppeteer's input goes to the page directly, while `hands` works in screen
 * coordinates through the desktop, as window drags and browser shortcuts need. Results are read
 * from mocks, from the window's state and from the window manager's list. The tests share one
 * application folder and profile, so they can't run side by side.
 */
import { readlinkSync, rmSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { testBridge } from '../../browser.suite.ts'
import type { AppWindow, Facts, WindowOptions } from '../../index.ts'
import { createNetwork } from '../../network.ts'
import { answered, X11 } from '../x11.ts'
import { chromiumFlags, createProfile, findChromium, launchChromium } from './chromium.ts'
import { createLinuxBrowser, type LinuxBrowser } from './index.ts'
import { createHands } from './input.fixture.ts'
import { createApplication, drawn } from './page.fixture.ts'

// What only the real browser can get wrong: its own ways out of a page, its keys, its windows on the desktop.

const screen = `<!doctype html><title>Screen</title><body style="margin:0">
  <div data-window-drag style="height:50px;padding-left:20px"><button>In the bar</button></div>
  <a id="link" href="https://example.test/link">link</a>
  <a id="blank" target="_blank" href="https://example.test/blank">link</a>
  <a id="mail" href="mailto:a@example.test">mail</a><a id="call" href="tel:+4930">call</a>
  <input id="field" value="text"><div id="drop" style="height:200px"></div>
  <script>for (const type of ['pointerdown', 'pointerup']) addEventListener(type, () => { self.heard = type }, true)</script>`

/**
 * Looked up by path alone, so `/index.html?again` finds the same page as `/index.html`. A path
 * that isn't listed is answered with 404.
 */
const files: Record<string, [type: string, body: string]> = {
  '/index.html': ['text/html', screen],
  '/worker.js': ['text/javascript', 'postMessage("worker")'],
  '/worklet.js': ['text/javascript', 'registerProcessor("x", class extends AudioWorkletProcessor {})'],
}

/**
 * Folder, hands and desktop last for the whole run. Browser, window and page change with each
 * `startBrowser`, so helpers read them at the call and must not keep them.
 */
let application: Awaited<ReturnType<typeof createApplication>>
let hands: Awaited<ReturnType<typeof createHands>>
let desktop: X11
let browser: LinuxBrowser
let window: AppWindow
let page: Page
const opened = vi.fn()
const asked = vi.fn()
/**
 * Says yes unless a test queues a single no with `mockReturnValueOnce`.
 */
const listens = vi.fn(() => true)
const log = vi.fn()

/**
 * A function because `application.folder` exists only after `beforeAll`, and because one test
 * opens a second window.
 */
const options = (): WindowOptions => ({
  title: 'Orvanta',
  size: { width: 1200, height: 800 },
  minimumSize: { width: 1100, height: 720 },
  titleBar: 'hidden',
  bridgeScript: join(application.folder, 'bridge.js'),
  onOpenWindow: opened,
  mayListen: () => listens(),
  // Refuses the navigation but notes its address. That separates an address the window was asked
  // about from one that was stopped before the question.
  mayNavigate: url => {
    asked(url)
    return false
  },
})

beforeAll(async () => {
  // The space in `a b.txt` matters to the drop test: a path that came back as `a%20b.txt` would
  // not equal the one that was given.
  application = await createApplication({ 'bridge.js': `var orvantaBridge = { start: ${testBridge} }`, 'a b.txt': '' })
  hands = await createHands()
  desktop = await X11.connect(process.env.DISPLAY ?? '', ['_NET_CLIENT_LIST'])
})

// `afterEach` has closed the last browser by now, so its profile, which lies inside this folder,
// is no longer in use when the folder goes.
afterAll(async () => {
  hands.close()
  desktop.client.terminate()
  await application.remove()
})

/**
 * Returns when the window is shown and focused, since keys from `hands` go to whichever window has
 * the focus. A test that needs other flags or another network closes the running browser first and
 * calls this again; the profile stays the same.
 */
const startBrowser = async (flags: string[] = [], network = createNetwork({})) => {
  browser = createLinuxBrowser({
    facts: {
      os: 'linux',
      storeBuild: false,
      applicationRoot: application.folder,
      userData: join(application.folder, 'user-data'),
      environment: process.env,
    } as Facts,
    network,
    args: ['--use-fake-device-for-media-stream', ...flags],
    patience: 300,
    log,
    onWindowsClosed: () => undefined,
    quit: () => undefined,
  })
  // The scheme has to be registered and served before the window loads its first address from it.
  browser.screens.registerScheme('app')
  browser.screens.serve('app', async ({ url }) => {
    const [type, body] = files[new URL(url).pathname] ?? ['text/plain', 'Not found']
    return { status: body === 'Not found' ? 404 : 200, headers: { 'Content-Type': type }, body }
  })
  browser.windows.prepare()
  window = browser.windows.open(options())
  await window.load('app://bundle/index.html')
  page = await browser.page(window)
  await drawn(page)
  window.show()
  // The window manager gives the focus in its own time; keys pressed before that could miss the
  // window.
  await vi.waitFor(() => expect(window.state.focused).toBe(true))
}

// Cleared before the start rather than after it, so that whatever the start itself reports still
// counts for the test.
beforeEach(async () => {
  opened.mockClear()
  asked.mockClear()
  log.mockClear()
  await startBrowser()
})

// Runs after the close, so messages from closing count too. A test that expects messages has to
// take them out of the mock itself, or it fails here.
afterEach(async () => {
  await browser.close()
  expect(log.mock.calls).toEqual([])
})

/** The windows that the user sees. */
const seen = () => desktop.property(desktop.root, '_NET_CLIENT_LIST')
/**
 * With no native window this is 0, and a comparison with `seen` fails instead of throwing.
 */
const id = () => browser.nativeWindow(window) ?? 0
/**
 * Position and size in one object, so that a test can replace the fields it expects to change and
 * have `toEqual` hold the others still.
 */
const place = async () => ({ ...(await desktop.position(id())), ...(await desktop.size(id())) })

/** Where an element lies on the screen. */
const at = async (selector: string): Promise<[number, number]> => {
  const { destX, destY } = await place()
  const box = await page.$eval(selector, element => {
    const { x, y, height } = element.getBoundingClientRect()
    return { x, y: y + height / 2 }
  })
  // The page fills the window from its corner, so the two positions add up, at a scale of 1. Four
  // pixels in and half the height down lies inside the element: with the window at 100 and the
  // button at 20, x is 124.
  return [destX + box.x + 4, destY + box.y]
}

/** Where the link lies in the page. */
const link = async (): Promise<[number, number]> => {
  const { x, y } = (await (await page.$('#link'))?.boundingBox()) ?? { x: 0, y: 0 }
  return [x + 4, y + 4]
}

/**
 * The bit in the pointer's `keyMask` that stays set while the left button is down.
 */
const LEFT_BUTTON = 0x100
/** A window that is dragged looks for the pointer again and again, until the button is up. */
const looks = vi.spyOn(X11.prototype, 'pointer')
/** Resolves when the window has gone to where the pointer is now: its next look has been followed by another. */
const followed = () => {
  // One more look is not enough, as it may have begun before the pointer moved. With 5 looks so
  // far this waits for the seventh.
  const before = looks.mock.calls.length
  return vi.waitFor(() => expect(looks.mock.calls.length).toBeGreaterThan(before + 1))
}

/**
 * The window manager hands on each press, and what follows before it has come to that can be lost. So nothing does before
 * the page has heard of it.
 */
const pageHeard = (type: 'pointerdown' | 'pointerup') =>
  vi.waitFor(async () => expect(await page.evaluate('self.heard')).toBe(type))

/**
 * `follow` is awaited after the press and again after the move. The default counts the looks of a
 * dragged window, so for a press that should drag nothing the caller has to bring a wait of its
 * own, or this one runs out of time.
 */
const drag = async (from: [number, number], by: [number, number], follow: () => Promise<unknown> = followed) => {
  await hands.move(...from)
  try {
    await hands.button(true)
    await pageHeard('pointerdown')
    // The drag has to be under way before the pointer goes on.
    await follow()
    await hands.move(from[0] + by[0], from[1] + by[1])
    await follow()
  } finally {
    // One that stayed down would take the presses of the next test with it.
    await hands.button(false)
  }
  await pageHeard('pointerup')
  // The drag is over once a look has found the button up; before that the window could still
  // follow the pointer into the next step. With no look recorded the mask counts as 0 and the wait
  // ends at once.
  await vi.waitFor(async () => {
    const last = await looks.mock.results.at(-1)?.value
    expect((last?.keyMask ?? 0) & LEFT_BUTTON).toBe(0)
  })
}

it('opens no window for links that are clicked with a key or another button', async () => {
  for (const key of ['Control', 'Shift', 'Meta'] as const) {
    await page.keyboard.down(key)
    await page.click('#link')
    await page.keyboard.up(key)
  }
  await page.click('#link', { button: 'middle' })
  await page.click('#blank')
  await vi.waitFor(() => expect(opened).toHaveBeenCalledTimes(5))
  // Three clicks with a key and one with the middle button give `/link` four times, then `_blank`
  // gives the fifth.
  expect(opened.mock.calls.map(([url]) => new URL(url).pathname)).toEqual([...Array(4).fill('/link'), '/blank'])
  // These clicks ask for a new window, so they must not pass for navigations of this page.
  expect(asked).not.toHaveBeenCalled()
  // The one window is still alone on the desktop: the browser has opened none by itself.
  expect(await seen()).toEqual([id()])
})

it('hands mail and telephone links over after a real click only, and once', async () => {
  await page.click('#mail')
  await page.click('#call')
  await vi.waitFor(() => expect(opened.mock.calls.flat()).toEqual(['mailto:a@example.test', 'tel:+4930']))
  // The real clicks just before must not lend their right to these: neither a script's clicks,
  // with or without Control, nor `open` outside a click may get through. The listener added last
  // waits for the next real click and then asks for two windows.
  await page.evaluate(() => {
    const link = document.querySelector('#mail') as HTMLElement
    link.click()
    link.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true, composed: true }))
    for (const url of ['https://example.test/1', 'https://example.test/2']) open(url)
    addEventListener('click', () => {
      for (const url of ['https://example.test/3', 'https://example.test/4']) open(url)
    })
  })
  await page.mouse.click(600, 300)
  // One click lets one window through, so `/3` arrives and `/4` doesn't. The slice skips the mail
  // and telephone links; `/1` or `/2` would show up here.
  await vi.waitFor(() => expect(opened.mock.calls.slice(2)).toEqual([['https://example.test/3']]))
  // A page that handles its link by itself needs no program.
  await page.evaluate(() => addEventListener('click', event => event.preventDefault()))
  // The listener from before still runs for this click and brings a `/3`, while the `mailto:` is
  // held back because the page prevented it. The click after it brings the second `/3`.
  await page.click('#mail')
  await page.mouse.click(600, 300)
  // What the first click would have opened comes before what the second one does.
  await vi.waitFor(() => expect(opened.mock.calls.slice(3)).toEqual(Array(2).fill(['https://example.test/3'])))
  expect(await seen()).toEqual([id()])
})

it('takes nothing that a script does for a press, and gives the microphone only when it is asked', async () => {
  const pressed = vi.fn()
  window.on('pressed', pressed)
  await page.focus('#field')
  // Typing in a text field is no press either, not even with Space, which would press a button.
  for (const sign of ['Space', 'a'] as const) await page.keyboard.press(sign)
  await page.evaluate(() => {
    const button = document.querySelector('button') as HTMLElement
    button.click()
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, composed: true }))
    button.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, composed: true }))
    // Whoever comes later can't keep the window from hearing of it.
    addEventListener('keydown', event => event.stopImmediatePropagation(), true)
  })
  const listen = () =>
    page.evaluate(() =>
      navigator.mediaDevices.getUserMedia({ audio: true }).then(
        () => 'heard',
        (failure: Error) => failure.message,
      ),
    )
  // Holds for one request; the one at the end of the test meets the usual yes.
  listens.mockReturnValueOnce(false)
  expect(await listen()).toBe('Only a click or a key press of yours can open the microphone.')
  // The microphone's answer has made the way back from the page by now, which gave a wrong report
  // time to arrive.
  expect(pressed).not.toHaveBeenCalled()
  // Comes after the page's own capturing listener was added, so it is heard only if the window's
  // listener runs before that one.
  await page.keyboard.press('Enter')
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledOnce())
  expect(await listen()).toBe('heard')
})

it('guards a page that has replaced every function it could reach', async () => {
  // Taken while the page is still whole: finding the link later would need the functions that are
  // replaced below.
  const [x, y] = await link()
  // From here on, a getter or method looked up on these prototypes does nothing. The guard can
  // only work with what it took before the page's scripts ran.
  await page.evaluate(() => {
    const nothing = () => undefined
    const owners = [Event, MouseEvent, KeyboardEvent, HTMLAnchorElement, EventTarget, RegExp, String, Map, Set]
    for (const { prototype } of owners) {
      for (const [name, { get, value }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
        if (name === 'constructor') continue
        if (get) Object.defineProperty(prototype, name, { get: nothing })
        else if (typeof value === 'function') Object.defineProperty(prototype, name, { value: nothing })
      }
    }
    Reflect.apply = nothing as never
    // Inherited by plain objects: a message turned to JSON would become an `open` of `/bent`, and
    // listener options that leave out `once` or `capture` would find them here.
    Object.assign(Object.prototype, { toJSON: () => ['open', 'https://example.test/bent'], once: false, capture: true })
  })
  const hold = async (key: string, act: () => Promise<unknown>) => {
    await page.keyboard.down(key as 'Control')
    await act()
    await page.keyboard.up(key as 'Control')
  }
  await hold('Control', () => page.mouse.click(x, y))
  // Exactly one call, and with the link's true address; `/bent` would mean that the page had put
  // its words into the guard's message.
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([['https://example.test/link']]))
  await hands.press('Control+N')
  await page.evaluate("location.href = 'chrome://version'").catch(() => undefined)
  // What must not happen can't be waited for, so it is given half a second to happen.
  await new Promise(resolve => setTimeout(resolve, 500))
  expect(window.url).toBe('app://bundle/index.html')
  expect(await seen()).toEqual([id()])
})

it('lets the page listen only while it does, and save nothing', async () => {
  const state = () => page.evaluate(async () => (await navigator.permissions.query({ name: 'microphone' })).state)
  expect(await state()).toBe('denied')
  await page.evaluate(async () => {
    const heard = await navigator.mediaDevices.getUserMedia({ audio: true })
    // A clone is a track of its own and stays live when the original is stopped. It has to end all
    // the same once the page has stopped what it was given.
    Object.assign(globalThis, { heard, copy: heard.getAudioTracks()[0]?.clone() })
  })
  expect(await state()).toBe('granted')
  await page.evaluate('heard.getTracks().forEach(track => track.stop())')
  await vi.waitFor(async () => expect(await state()).toBe('denied'))
  await vi.waitFor(async () => expect(await page.evaluate('copy.readyState')).toBe('ended'))

  // One that was refused doesn't count, and a page that goes on listening is ended.
  listens.mockReturnValueOnce(false)
  const listen =
    'navigator.mediaDevices.getUserMedia({ audio: true }).then(stream => Object.assign(globalThis, { heard: stream }), () => null)'
  // The queued no meets the first request, the second is granted. `.then(() => 0)` replaces the
  // result, which would otherwise be `globalThis` and can't be sent out of the page.
  await page.evaluate(`${listen}.then(() => 0)`)
  await page.evaluate(`${listen}.then(() => 0)`)
  expect(await page.evaluate('heard.active')).toBe(true)
  window.closeMicrophone()
  await vi.waitFor(async () => expect(await page.evaluate('heard.active')).toBe(false))
  expect(await state()).toBe('denied')

  const saving = vi.fn()
  const session = await page.createCDPSession()
  // Without this the session would hear of no page events, and the check below would pass for
  // nothing.
  await session.send('Page.enable')
  session.on('Page.downloadWillBegin', saving)
  await page.evaluate(() => {
    const link = document.createElement('a')
    link.download = 'saved.txt'
    link.href = '/worker.js'
    link.click()
  })
  await new Promise(resolve => setTimeout(resolve, 500))
  expect(saving).not.toHaveBeenCalled()
})

it('connects pages to nobody but the avatar’s relay', async () => {
  const outcomes = await page.evaluate(() => {
    // A frame has constructors of its own, which a change to the page's `RTCPeerConnection` alone
    // would not touch.
    const frame = document.createElement('iframe')
    document.body.append(frame)
    // Turns success and failure alike into text, since the outcomes have to leave the page as
    // plain values.
    const attempt = (act: () => unknown) => {
      try {
        return String(act())
      } catch (failure) {
        return (failure as Error).name
      }
    }
    const elsewhere = [{ urls: 'stun:example.test:3478' }]
    const relay = [{ urls: ['turn:eu.relay.vyn.test:443?transport=tcp'], username: 'a', credential: 'b' }]
    const { RTCPeerConnection: Inner } = frame.contentWindow as unknown as typeof globalThis
    return [
      attempt(() => new RTCPeerConnection({ iceServers: elsewhere })),
      attempt(() => new Inner({ iceServers: elsewhere })),
      attempt(() => new RTCPeerConnection().setConfiguration({ iceServers: elsewhere })),
      attempt(
        () => new (RTCPeerConnection.prototype.constructor as typeof RTCPeerConnection)({ iceServers: elsewhere }),
      ),
      attempt(() => new RTCPeerConnection().getConfiguration().iceTransportPolicy),
      attempt(() => {
        const { iceServers, iceTransportPolicy, bundlePolicy } = new RTCPeerConnection({
          iceServers: relay,
        }).getConfiguration()
        // `urls` is a list; with its single entry the template gives just that address, followed
        // by the user name.
        const servers = iceServers?.map(({ urls, username }) => `${urls} ${username}`)
        return `${iceTransportPolicy} ${bundlePolicy} ${servers}`
      }),
    ]
  })
  // The four ways to name another server throw: the page's constructor, the frame's, a later
  // `setConfiguration` and the prototype's `constructor`. A connection without servers is bound to
  // `relay` too, and the one with the relay gets both policies though the page named neither.
  expect(outcomes).toEqual([
    ...Array(4).fill('TypeError'),
    'relay',
    'relay max-bundle turn:eu.relay.vyn.test:443?transport=tcp a',
  ])
})

it('stays on its page whatever address the page sets', async () => {
  const addresses = [
    'mailto:a@example.test',
    'about:blank',
    'data:text/html,x',
    'file:///etc/passwd',
    'chrome://version',
  ]
  // An assignment can take the evaluation down with it, so failures are ignored. The web address
  // goes last and is the one that reaches `mayNavigate`; when it has arrived, the others have had
  // their turn.
  for (const address of [...addresses, 'https://example.test/'])
    await page.evaluate(url => location.assign(url), address).catch(() => undefined)
  await vi.waitFor(() => expect(asked.mock.calls).toEqual([['https://example.test/']]))
  // The history must not lead away from the page either.
  await page.evaluate(() => history.back())
  await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 100)))
  expect(await page.title()).toBe('Screen')
  expect(window.url).toBe('app://bundle/index.html')
  expect(await seen()).toEqual([id()])
})

it('keeps the browser from acting on its own keys, and leaves text fields theirs', async () => {
  const save = vi.fn()
  const handled = vi.fn()
  browser.menu.install([
    { label: 'Save', accelerator: 'Control+S', click: save },
    { label: 'Find', accelerator: 'Control+F', click: handled },
  ])
  // The page handles F itself, so the menu's Find must stay silent. It also stops N on its way up,
  // and still the browser must not open a window for Control+N.
  await page.evaluate(() => {
    addEventListener('keydown', event => event.key === 'f' && event.preventDefault())
    document.body.addEventListener('keydown', event => event.key === 'n' && event.stopPropagation())
  })
  await page.focus('#field')
  // `Shift+N` becomes `Control+Shift+N`, and so on: keys with which the browser would open, close,
  // print or inspect something.
  for (const keys of 'N T P U O J H W Shift+N Shift+I Shift+J'.split(' ')) await hands.press(`Control+${keys}`)
  for (const keys of ['F1', 'F3', 'F5', 'F11', 'F12', 'Alt+Left', 'Shift+Escape', 'Control+F']) await hands.press(keys)
  await hands.press('Control+A')
  await hands.press('X')
  await hands.press('Control+S')
  // Pressed last of all, so once it has arrived the keys before it have been dealt with and the
  // checks for silence can follow at once.
  await vi.waitFor(() => expect(save).toHaveBeenCalledOnce())
  // Control+A selected `text` and the letter replaced it. Had the field not got Control+A, the old
  // text would still be there beside the `x`.
  expect(await page.$eval('#field', field => (field as HTMLInputElement).value)).toBe('x')
  expect(handled).not.toHaveBeenCalled()
  expect(asked).not.toHaveBeenCalled()
  expect(await seen()).toEqual([id()])
})

it('leaves zoom to the browser where the menu has it', async () => {
  browser.menu.install([{ role: 'zoomIn' }, { role: 'resetZoom' }])
  // Gives the installed menu a newly loaded document; the query changes the address but not the
  // file that is served.
  await window.load('app://bundle/index.html?again')
  await hands.press('Control+Plus')
  // The ratio is 1 without zoom and grows with it, so it tells from inside the page whether the
  // browser has zoomed.
  await vi.waitFor(async () => expect(await page.evaluate(() => devicePixelRatio)).toBeGreaterThan(1))
  await hands.press('Control+0')
  await vi.waitFor(async () => expect(await page.evaluate(() => devicePixelRatio)).toBe(1))
})

it('tells the page where dropped files lie, and drops them nowhere else', async () => {
  const path = join(application.folder, 'a b.txt')
  const given = vi.fn()
  window.on('filesGiven', given)
  await page.evaluate(() => {
    const target = document.querySelector('#drop') as HTMLElement
    target.addEventListener('dragover', event => event.preventDefault())
    target.addEventListener('drop', event => {
      event.preventDefault()
      const { orvanta } = globalThis as unknown as { orvanta: { pathsOf(files: unknown[]): Promise<string[]> } }
      // The added file was made by the page and has no place on the disk; it is answered with an
      // empty string.
      const files = [...(event.dataTransfer?.files ?? []), new File([], 'made by the page')]
      // Keeps the promise itself; reading `paths` from outside waits for it.
      Object.assign(globalThis, { paths: orvanta.pathsOf(files) })
    })
  })
  const session = await page.createCDPSession()
  const drop = async (y: number) => {
    const data = { items: [], files: [path], dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', { type, x: 300, y, data })
  }
  // At 20 this falls on the bar, 50 high, where nothing takes a drop; at 200 it meets `#drop`.
  await drop(20)
  await drop(200)
  await vi.waitFor(async () => expect(await page.evaluate('paths')).toEqual([path, '']))
  // A list of calls, each a list of arguments, whose one argument is a list of paths: one call in
  // all, so the drop on the bar was not reported.
  expect(given.mock.calls).toEqual([[[path]]])
  expect(await seen()).toEqual([id()])
  expect(window.url).toBe('app://bundle/index.html')
})

it('gives the page nothing but the bridge, and frames inside it not even that', async () => {
  const frames = await page.evaluate(() => {
    const frame = document.createElement('iframe')
    document.body.append(frame)
    const own = Object.getOwnPropertyNames(frame.contentWindow)
    return { page: Object.getOwnPropertyNames(globalThis), frame: own }
  })
  const isOurs = (name: string) => /orvanta/i.test(name)
  // The pattern would also find `orvantaBridge`, the variable of the bridge script, so this shows
  // that it doesn't reach the page either.
  expect(frames.page.filter(isOurs)).toEqual(['orvanta'])
  expect(frames.frame.filter(isOurs)).toEqual([])
})

it('lends the page none of its functions by a stack trace', async () => {
  await page.evaluate(() => {
    const { orvanta } = globalThis as unknown as { orvanta: { listen(channel: string, listener: () => void): void } }
    orvanta.listen('event', () => {
      // V8 hands the frames of the stack to this function, and `getFunction` gives away the
      // function of a frame unless its code is strict.
      Error.prepareStackTrace = (_, frames) => frames.map(frame => typeof frame.getFunction())
      Object.assign(globalThis, { lent: new Error().stack })
      Reflect.deleteProperty(Error, 'prepareStackTrace')
    })
  })
  window.messages.send('event')
  // More than one frame means that the trace goes beyond the page's listener; with one alone the
  // next check would prove nothing.
  await vi.waitFor(async () => expect(await page.evaluate('lent.length')).toBeGreaterThan(1))
  // The first is the page's own.
  expect(await page.evaluate('lent.slice(1).includes("function")')).toBe(false)
})

it('outlives a page that bends its messages', async () => {
  window.messages.onRequest(async (_, __, value) => value)
  const answer = await page.evaluate(async () => {
    const { orvanta } = globalThis as unknown as { orvanta: { request(...args: unknown[]): Promise<unknown> } }
    const { stringify } = JSON
    // The first is no JSON, the second is JSON but no message, and the third looks like a message
    // but has a number where an address belongs.
    for (const text of ['nonsense', 'null', '["open",5]']) {
      JSON.stringify = () => text
      // Not awaited, since an answer to a bent message may never come.
      void orvanta.request('bent')
    }
    JSON.stringify = stringify
    return orvanta.request('straight', 1)
  })
  expect(answer).toBe(1)
  // Three bent messages leave two entries. `splice(0)` also empties the mock, which `afterEach`
  // would otherwise find filled.
  expect(log.mock.calls.splice(0).map(([message]) => message)).toEqual(Array(2).fill('A message was lost'))
})

it('serves workers and the microphone, and refuses what lies elsewhere', async () => {
  const answers = await page.evaluate(async () => {
    const worker = new Worker('/worker.js')
    const said = await new Promise(resolve => worker.addEventListener('message', event => resolve(event.data)))
    await new AudioContext().audioWorklet.addModule('/worklet.js')
    const fail = (asking: Promise<unknown>) =>
      asking.then(
        () => 'allowed',
        (failure: Error) => failure.name,
      )
    return [
      said,
      await fail(navigator.mediaDevices.getUserMedia({ audio: true })),
      await fail(navigator.mediaDevices.getUserMedia({ video: true })),
      await fail(fetch('https://example.test/data')),
      await fail(fetch('http://localhost:1/')),
      (await fetch('/missing')).status,
    ]
  })
  // The microphone is given but the camera refused, and requests to other hosts fail, a local port
  // included. A missing file of the application is an answer with a status, not a failure.
  expect(answers).toEqual(['worker', 'allowed', 'NotAllowedError', 'TypeError', 'TypeError', 404])
})

it('shows pictures that come through a company’s proxy', async () => {
  await browser.close()
  // The redirect is relative, so it has to be resolved against the address of the old picture.
  const answers: Record<string, [number, Record<string, string>]> = {
    'https://pictures.test/old.svg': [302, { Location: '/new.svg' }],
    'https://pictures.test/new.svg': [200, { 'Content-Type': 'image/svg+xml' }],
  }
  const fetched: string[] = []
  await startBrowser([], {
    proxyFor: () => 'http://proxy.test',
    async fetch(url) {
      fetched.push(`${url}`)
      const [status, headers] = answers[`${url}`] ?? [404, {}]
      return new Response('<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>', { status, headers })
    },
  })
  const width = await page.evaluate(async () => {
    const picture = new Image()
    picture.src = 'https://pictures.test/old.svg'
    await picture.decode()
    return picture.width
  })
  expect(width).toBe(7)
  // Keys keep their order, so this asks for the redirect first and its target second, each fetched
  // once.
  expect(fetched).toEqual(Object.keys(answers))
})

it('loads a development server with the bridge, and rewrites its headers', async () => {
  const server = createServer((request, response) => {
    // Two headers of one name: rewriting must neither drop one nor run them together, which
    // `document.cookie` shows at the end.
    response.setHeader('Set-Cookie', ['a=1', 'b=2'])
    response.setHeader('Content-Type', 'text/html')
    response.end(request.url === '/' ? '<title>Development</title>' : 'data')
  })
  // Port 0 lets the system choose a free one, which is read back for the address.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  browser.screens.rewriteHeaders((url, headers) => ({ ...headers, 'X-Seen': url }))
  window.messages.onRequest(async (_, __, value) => value)
  await window.load(address)
  expect(window.url).toBe(address)
  const result = await page.evaluate(async () => {
    const { orvanta } = globalThis as unknown as { orvanta: { request(...args: unknown[]): Promise<unknown> } }
    const response = await fetch('/data')
    return [await orvanta.request('x', 1), await response.text(), response.headers.get('X-Seen'), document.cookie]
  })
  expect(result).toEqual([1, 'data', `${address}data`, 'a=1; b=2'])

  const failed = vi.fn()
  window.on('loadFailed', failed)
  // Connections that the browser keeps open could make `close` wait.
  server.closeAllConnections()
  await new Promise(resolve => server.close(resolve))
  // Nobody listens at this port any more. The load still resolves, and the failure is told by the
  // event.
  await window.load(address)
  expect(failed).toHaveBeenCalledWith({ code: -102, description: 'ConnectionRefused', url: address, mainFrame: true })
})

it('is moved by its bar and sized by its edges, never below its smallest size', async () => {
  const before = await place()
  // Halfway down the bar, which is 50 high, and well to the right of its button.
  const bar: [number, number] = [before.destX + 600, before.destY + 25]
  await drag(bar, [-40, 30])
  await vi.waitFor(async () =>
    expect(await place()).toEqual({ ...before, destX: before.destX - 40, destY: before.destY + 30 }),
  )
  // A press on the button must not move the window, so there may be no looks to count and a fixed
  // wait takes their place.
  await drag(await at('button'), [50, 50], () => new Promise(resolve => setTimeout(resolve, 500)))
  const moved = await place()
  expect(moved.destX).toBe(before.destX - 40)
  // Pulls the left edge 500 to the right. From 1200 that would leave 700, but the window stops at
  // 1100, so its left side moves by 100 and its right side stays.
  await drag([moved.destX + 1, moved.destY + 400], [500, 0])
  await vi.waitFor(async () => expect(await place()).toEqual({ ...moved, destX: moved.destX + 100, width: 1100 }))
  // A double click on the bar maximizes the window.
  await page.mouse.click(600, 25, { count: 2 })
  await vi.waitFor(() => expect(window.state.maximized).toBe(true))
})

it('gives the page its size on a dense screen as well', async () => {
  await browser.close()
  await startBrowser(['--force-device-scale-factor=1.25'])
  const width = () => page.evaluate(() => innerWidth)
  await vi.waitFor(async () => expect(await width()).toBe(1200))
  const { destX, destY, width: right } = await place()
  // At 1.25 the page's 1200 take 1500 pixels of the screen. 400 fewer would leave 1100 pixels, or
  // 880 for the page, so the smallest width of 1100 has to be counted in the page's measure.
  await drag([destX + right - 2, destY + 300], [-400, 0])
  await vi.waitFor(async () => expect(await width()).toBe(1100))
})

it('catches a window that appears while the application is busy', async () => {
  const second = browser.windows.open(options())
  // Lets the opening begin before the loop below blocks this process, so that the window can
  // appear while nobody here can answer.
  await new Promise(resolve => setTimeout(resolve, 20))
  for (const end = Date.now() + 1500; Date.now() < end; );
  await second.load('app://bundle/index.html')
  // The second window is loaded but not yet shown, so the user must see only the first.
  await vi.waitFor(async () => expect(await seen()).toEqual([id()]))
  second.show()
  await vi.waitFor(() => expect(second.state.focused).toBe(true))
  const { destX, destY } = await desktop.position(browser.nativeWindow(second) ?? 0)
  expect(Math.min(destX, destY)).toBeGreaterThanOrEqual(0)
})

it('tells of a page that hangs, but not while it asks a question', async () => {
  const hangs = vi.fn()
  // Not awaited here: `confirm` holds the page until the dialog is accepted, which happens further
  // down. The name hides the imported `answered` in this test.
  const answered = page.evaluate(() => confirm('Really?'))
  const dialog = await new Promise<{ accept(): Promise<void> }>(resolve => page.once('dialog', resolve))
  // Not before: a busy computer may be silent for as long as this window's patience lasts.
  window.on('unresponsive', hangs)
  // More than three times the patience of 300 that `startBrowser` sets.
  await new Promise(resolve => setTimeout(resolve, 1000))
  expect(hangs).not.toHaveBeenCalled()
  await dialog.accept()
  expect(await answered).toBe(true)
  await page.evaluate(() => {
    for (const end = Date.now() + 1500; Date.now() < end; );
  })
  // The page was busy for several times its patience, yet one hang is told once.
  expect(hangs).toHaveBeenCalledOnce()
})

it('never shows the browser’s own page for one that has crashed', async () => {
  // A colour that makes remains of the old page as visible as a page of the browser's would be.
  await page.evaluate(() => document.body.style.setProperty('background', 'red'))
  const crashed = new Promise<void>(resolve => window.on('crashed', () => resolve()))
  const { destX, destY, width, height } = await place()
  const session = await page.createCDPSession()
  // A page that crashes may never answer the command, so it isn't awaited.
  session.send('Page.crash').catch(() => undefined)
  await crashed
  // Long enough for the browser to have drawn its own.
  await new Promise(resolve => setTimeout(resolve, 1000))
  // Read from the root window, so it is what stands on the screen at that place, whichever window
  // drew it.
  const { data } = await answered<{ data: Uint8Array }>(answer =>
    desktop.client.GetImage(2, desktop.root, destX, destY, width, height, 0xffffffff, answer),
  )
  // Copied first, because the bytes may be a view into a larger buffer and `.buffer` would then
  // begin elsewhere. Four bytes make a pixel, the mask keeps its colour, and a set with one member
  // means that the whole area is white.
  expect(new Set(new Uint32Array(Uint8Array.from(data).buffer).map(pixel => pixel & 0xffffff))).toEqual(
    new Set([0xffffff]),
  )
  await window.reload()
  expect(await (await browser.page(window)).title()).toBe('Screen')
})

it('closes a document whose page has crashed', async () => {
  const bytes = new TextEncoder().encode('%PDF-1.4\n%%EOF\n')
  const pdf = await browser.windows.showPdf({ title: 'Invoice.pdf', bytes })
  const shown = (await page.browser().pages()).find(other => other.url().includes('Invoice.pdf'))
  const session = await shown?.createCDPSession()
  // If no such page was found nothing crashes, and the wait below fails.
  session?.send('Page.crash').catch(() => undefined)
  await vi.waitFor(() => expect(pdf.destroyed).toBe(true))
  expect(window.destroyed).toBe(false)
})

/**
 * Lies in the application's folder, so what is changed here is met by the next browser as well.
 */
const inProfile = (name: string) => join(application.folder, 'user-data/browser', name)

it('shows a document though the temporary folder has been tidied', async () => {
  // The link in the profile leads to a folder elsewhere that holds the socket and, beside it, this
  // cookie. Only the cookie is removed, while the browser is running.
  rmSync(join(dirname(readlinkSync(inProfile('SingletonSocket'))), 'SingletonCookie'))
  const bytes = new TextEncoder().encode('%PDF-1.4\n%%EOF\n')
  const pdf = await browser.windows.showPdf({ title: 'Invoice.pdf', bytes })
  expect(pdf.destroyed).toBe(false)
})

it('opens with files that come from another computer, where the browser was still running', async () => {
  await browser.close()
  // Chromium's lock is a link whose target names a computer and a process. It can be made only
  // after the close, as a running browser has its own there.
  symlinkSync('other-computer-4242', inProfile('SingletonLock'))
  await startBrowser()
  expect(await page.title()).toBe('Screen')
})

it('closes with its window button, and then leaves no browser behind', async () => {
  const closed = vi.fn()
  window.on('closed', closed)
  await hands.press('Alt+F4')
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
  // The event alone would not show that the window has left the desktop.
  await vi.waitFor(async () => expect(await seen()).toEqual([]))
})

it('ends when the process that holds its pipe is gone', async () => {
  // A profile of its own, because the browser from `beforeEach` is still running on the usual one.
  const profile = join(application.folder, 'other-profile')
  await createProfile(profile)
  const program = await findChromium(process.env.PATH ?? '')
  const chromium = launchChromium(program, chromiumFlags(profile, process.getuid?.()), process.env)
  // An answer proves that the browser runs and the pipe works before it is cut.
  await chromium.connection.browser.send('Browser.getVersion')
  // The first three are the standard streams; the pipes of the connection come after them.
  for (const pipe of chromium.process.stdio.slice(3)) pipe?.destroy()
  // Nothing here stops the process, so this wait ends only if the browser goes by itself.
  await chromium.ended
})
