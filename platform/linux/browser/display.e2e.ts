/*
 * Runs the display code against a real X server. In the first two tests a second X connection
 * plays the browser, creating and mapping windows that the display under test catches and shows;
 * the window manager's client list on the root tells whether a window has reached the desktop. The
 * last test starts a display server of its own, which it can kill.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { Facts } from '../../index.ts'
import { createNetwork } from '../../network.ts'
import { answered, X11 } from '../x11.ts'
import { Display } from './display.ts'
import { createLinuxBrowser } from './index.ts'

const start = async () => {
  const display = await Display.connect(process.env.DISPLAY)
  const program = await X11.connect(process.env.DISPLAY ?? '', ['_NET_CLIENT_LIST'])
  onTestFinished(() => {
    display.close()
    program.client.terminate()
  })
  const { client, root } = program
  const id = client.AllocID()
  // Takes the same id each time, so the window before has to be destroyed first.
  const create = (size: number) => client.CreateWindow(id, root, 0, 0, size, size, 0, 0, 0, 0, { backgroundPixel: 0 })
  const isListed = async () => (await program.property(root, '_NET_CLIENT_LIST')).includes(id)
  return { display, client, root, id, create, isListed }
}

it('brings a window to the desktop whose number another one had a moment ago', async () => {
  const { display, client, root, id, create, isListed } = await start()
  const parent = async () => (await answered<{ parent: number }>(answer => client.QueryTree(id, answer))).parent

  const caught = display.catchWindow(process.pid, new AbortController().signal)
  // Too small to be the one that is looked for.
  create(10)
  client.MapWindow(id)
  await vi.waitFor(async () => expect(await isListed()).toBe(true))
  client.UnmapWindow(id)
  await vi.waitFor(async () => expect(await parent()).toBe(root))
  client.DestroyWindow(id)
  // The id is back, and catchWindow has noted it as mapped and taken over. Unless CreateNotify
  // clears that note, the catch settles before this window is ever mapped.
  create(300)
  await client.sync()
  // A browser shows its window a while after it has made it.
  await new Promise(resolve => setTimeout(resolve, 100))
  client.MapWindow(id)

  expect(await caught).toBe(id)
  display.show(id, { titleBar: false })
  await vi.waitFor(async () => expect(await isListed()).toBe(true))
})

it('brings a window to the desktop that the window manager did not map when it was asked to', async () => {
  const { display, client, id, create, isListed } = await start()
  const caught = display.catchWindow(process.pid, AbortSignal.timeout(10_000))
  create(300)
  // Nobody has mapped the window yet, so this waits until catchWindow maps it itself after 1,000
  // ms.
  expect(await caught).toBe(id)
  // Another browser is only late, and maps it now.
  client.MapWindow(id)
  // Requests on two connections have no order between them. The late mapping must have happened
  // before show unmaps the window.
  await client.sync()

  display.show(id, { titleBar: false })
  await vi.waitFor(async () => expect(await isListed()).toBe(true))
})

it('quits when the desktop has ended, though no window is open', async () => {
  const server = spawn('Xvfb', ['-displayfd', '3', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  onTestFinished(() => void server.kill())
  const [number] = await once(server.stdio[3] as NodeJS.ReadableStream, 'data')
  // Xvfb writes the number it chose and a line break: 99 becomes :99.
  const environment = { ...process.env, DISPLAY: `:${number}`.trim() }
  const quit = vi.fn()
  const facts = { environment, userData: tmpdir() } as unknown as Facts
  const browser = createLinuxBrowser({
    facts,
    network: createNetwork({}),
    log: () => undefined,
    onWindowsClosed: () => undefined,
    quit,
  })
  await browser.start()
  expect(quit).not.toHaveBeenCalled()
  server.kill()
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  await browser.close()
  // Closing the browser must not count as a second end of the desktop.
  expect(quit).toHaveBeenCalledOnce()
})
