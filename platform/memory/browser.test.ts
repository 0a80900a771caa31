/*
 * Runs the shared browser suite against the browser in memory. Each step of the suite becomes a
 * call on the page of a window, and the bridge is a function that is handed the page's shell.
 */
import { describeBrowser, testBridge } from '../browser.suite.ts'
import type { Facts } from '../index.ts'
import { createMemoryBrowser } from './browser.ts'

// biome-ignore lint/security/noGlobalEval: the bridge of the tests is one text for both browsers
const bridge = globalThis.eval(testBridge)

describeBrowser('The browser in memory', async () => ({
  async open(context) {
    // The cast lets two facts do for all, as the memory browser reads no others.
    const browser = createMemoryBrowser({ ...context, facts: { os: 'linux', storeBuild: false } as Facts })
    browser.bridge = (shell, path) => {
      if (path === 'broken.js') throw new Error('broken')
      bridge(shell)
    }
    return {
      browser,
      run: async (window, expression) => {
        // The expression sees the exposed object under the name orvanta. Its result is awaited and
        // made a string.
        const run = new Function('orvanta', `return (async () => String(await (${expression})))()`)
        return run(browser.page(window).globals.orvanta)
      },
      // Nothing is painted, so there is nothing to wait for.
      drawn: async () => undefined,
      press: async (window, keys) => browser.page(window).press(keys),
      click: async window => browser.page(window).click(),
      goTo: (window, url) => browser.page(window).goTo(url),
      openWindow: async (window, url, clicked) => browser.page(window).openWindow(url, clicked),
      crash: async window => browser.page(window).crash('crashed', 1),
      // Follows the first link in the strip's HTML.
      clickStrip: async () => browser.strip?.choose(/href="([^"]*)"/.exec(browser.strip.html)?.[1] ?? ''),
      kill: async () => browser.die('SIGKILL'),
      bridgeScript: 'bridge.js',
      brokenBridgeScript: 'broken.js',
    }
  },
  remove: async () => undefined,
}))
