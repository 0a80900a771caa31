/*
 * Runs the shared browser suite against the Linux browser. The setup makes an application folder
 * and a pair of hands, which every `open` shares, while each `open` creates its own browser. Most
 * actions fetch the window's page and drive it by script or mouse; `press` and `clickStrip` go
 * through `hands` and name no window. `remove` gives up what the setup made.
 */
import { join } from 'node:path'
import { describeBrowser, testBridge } from '../browser.suite.ts'
import type { Facts } from '../index.ts'
import { createNetwork } from '../network.ts'
import { createLinuxBrowser } from './browser/index.ts'
import { createHands } from './browser/input.fixture.ts'
import { createApplication, drawn, killBrowser } from './browser/page.fixture.ts'

describeBrowser('The browser on Linux', async () => {
  const application = await createApplication({
    'bridge.js': `var orvantaBridge = { start: ${testBridge} }`,
    'broken.js': `var orvantaBridge = { start() { throw new Error('broken') } }`,
  })
  const hands = await createHands()
  return {
    async open(context) {
      const facts = {
        os: 'linux',
        storeBuild: false,
        applicationRoot: application.folder,
        userData: join(application.folder, 'user-data'),
        environment: process.env,
      } as Facts
      const browser = createLinuxBrowser({ ...context, facts, network: createNetwork({}) })
      return {
        browser,
        // The inner String turns the awaited result into text within the page, so even a value
        // that can't be serialized comes back.
        run: async (window, expression) => {
          const page = await browser.page(window)
          return String(await page.evaluate(`(async () => String(await (${expression})))()`))
        },
        drawn: async window => drawn(await browser.page(window)),
        press: (_, keys) => hands.press(keys),
        click: async window => (await browser.page(window)).mouse.click(300, 300),
        async goTo(window, url) {
          const page = await browser.page(window)
          const address = url.replace('app://bundle', 'https://bundle.orvanta')
          await page.evaluate(`void (location.href = ${JSON.stringify(address)})`)
        },
        async openWindow(window, url, clicked) {
          const page = await browser.page(window)
          const open = `void open(${JSON.stringify(url)})`
          if (!clicked) return page.evaluate(open) as Promise<void>
          // The window opens from within a click handler, so the browser takes it for the user's
          // wish. `once` keeps later clicks from opening it again.
          await page.evaluate(`addEventListener('click', () => ${open}, { once: true })`)
          await page.mouse.click(300, 300)
        },
        async crash(window) {
          const page = await browser.page(window)
          const session = await page.createCDPSession()
          // Not awaited: a page that crashes may never answer, and the failure of the call is
          // expected.
          session.send('Page.crash').catch(() => undefined)
        },
        async clickStrip() {
          await hands.move(800, 24)
          await hands.button(true)
          await hands.button(false)
        },
        kill: async () => killBrowser(facts.userData),
        bridgeScript: join(application.folder, 'bridge.js'),
        brokenBridgeScript: join(application.folder, 'broken.js'),
      }
    },
    async remove() {
      hands.close()
      await application.remove()
    },
  }
})
