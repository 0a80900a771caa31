/*
 * Runs the real macOS script inside a Node context against imitated automation objects, and drives
 * it through `macDriver`, so that driver and script are tested together. `start` wraps the windows
 * in one process and returns tools whose `exec` evaluates the script and takes the result of
 * `run()` as the program's output. The imitation keeps the very array and elements of the test,
 * which can therefore change the screen between two calls.
 */
import { readFile } from 'node:fs/promises'
import { runInNewContext } from 'node:vm'
import { expect, it } from 'vitest'
import type { Exec } from '../driver.ts'
import { macDriver } from './program-driver.ts'

interface Given {
  name: string
  role?: string
  subrole?: string
  text?: string
  inside?: { subrole(): string | undefined }[]
}

/** As the system's automation shows it: everything is asked for by a call. */
const element = ({ name, role = 'AXButton', subrole, text = '', inside = [] }: Given) => {
  // Getter and setter share this variable, so typed text shows up in the next reading.
  let held = text
  const presses: string[] = []
  return {
    presses,
    name: () => name,
    role: () => role,
    subrole: () => subrole,
    // The getter returns a function because the script reads with `value()` but writes with a
    // plain assignment.
    get value(): () => string {
      return () => held
    },
    // The script assigns what it reads as a call.
    set value(next: unknown) {
      held = String(next)
    },
    enabled: () => true,
    focused: () => false,
    position: () => [0, 0],
    size: () => [800, 600],
    attributes: { byName: () => ({ value: () => false }) },
    actions: {
      name: () => ['AXPress'],
      byName: (action: string) => ({ perform: () => presses.push(action) }),
    },
    uiElements: inside,
  }
}

const start = async (windows: ReturnType<typeof element>[]) => {
  // Whatever attribute is asked for, the answer is the first element with a subrole in the first
  // window. That makes the password field the focused element in the second test, and leaves the
  // first test without one.
  const process = {
    displayedName: () => 'Mail',
    bundleIdentifier: () => 'com.mail',
    frontmost: () => true,
    attributes: { byName: () => ({ value: () => windows[0]?.uiElements.find(one => one.subrole()) }) },
    windows,
  }
  // The filter given to `whose` is ignored: the one process is found for any query, with 7 as its
  // id.
  const system = {
    applicationProcesses: { whose: () => Object.assign([process], { unixId: () => [7] }) },
    keystroke: () => undefined,
  }
  const script = await readFile('resources/computer-control/macos.js', 'utf8')
  const exec: Exec = async (_, __, { stdin }) => {
    // A new world for each call, as with a real program run: the script can remember nothing, and
    // the locator alone leads back to an element.
    const world = {
      Application: Object.assign(() => system, { currentApplication: () => ({}) }),
      ObjC: { import: () => undefined },
      $: {
        NSFileHandle: { fileHandleWithStandardInput: {} },
        NSString: { alloc: { initWithDataEncoding: () => ({ js: stdin }) } },
      },
    }
    return { code: 0, stdout: runInNewContext(`${script}\nrun()`, world), stderr: '', timedOut: false }
  }
  return { exec, resources: '', signal: new AbortController().signal }
}

const mail = { name: 'Mail' }
const limits = { windowId: null, maxElements: 50, maxDepth: 5 }

it('acts on the very element that was read, and on none once the windows have changed places', async () => {
  // Both buttons have the same name and role, so only their place can tell them apart.
  const [first, second] = [element({ name: 'Delete' }), element({ name: 'Delete' })]
  const windows = [element({ name: 'Inbox', inside: [first, second] }), element({ name: 'Draft', inside: [first] })]
  const tools = await start(windows)
  const { elements } = await macDriver.read(tools, mail, limits)
  await macDriver.click(tools, mail, elements[1]?.locator)
  expect([first.presses, second.presses]).toEqual([[], ['AXPress']])
  // The place of "Inbox" now holds "Draft", although the button there looks the same. The code
  // `stale_ref` shows that the script refused, since the driver's own window check would fail with
  // `unreachable`.
  windows.reverse()
  await expect(macDriver.click(tools, mail, elements[0]?.locator)).rejects.toMatchObject({ code: 'stale_ref' })
  expect(first.presses).toEqual([])
})

it('neither reads a password nor presses keys into its field', async () => {
  const password = element({ name: 'Password', role: 'AXTextField', subrole: 'AXSecureTextField', text: 'secret' })
  const field = element({ name: 'To', role: 'AXTextField', text: 'a' })
  const tools = await start([element({ name: 'Sign in', inside: [password, field] })])
  const { elements } = await macDriver.read(tools, mail, limits)
  expect(elements).toMatchObject([
    { secure: true, value: null },
    { secure: false, value: 'a' },
  ])
  // Without `replace` the text is added to what is there: "a" and "b" give "ab".
  await macDriver.type(tools, mail, elements[1]?.locator, 'b', false)
  expect(field.value()).toBe('ab')
  await expect(macDriver.key(tools, mail, 'A')).rejects.toMatchObject({ code: 'secure_field' })
})
