/*
 * Checks the Windows and macOS drivers without starting a program. `answering` stands in for the
 * system's program: it hands out prepared answers in order and records each request, so the tests
 * see both what the driver makes of an answer and what it sends. The cases cover the limit to the
 * allowed app, hidden passwords, the way back to an element, failure codes and the keys that are
 * refused.
 */
import { expect, it } from 'vitest'
import type { Exec, ProgramEnd } from '../driver.ts'
import { readKey } from './keys.ts'
import { macDriver, windowsDriver } from './program-driver.ts'

/** What the system's program writes, one answer for each call. */
const answering = (...outputs: (object | Partial<ProgramEnd>)[]) => {
  const asked: { file: string; request: Record<string, unknown> }[] = []
  const exec: Exec = async (file, _, { stdin = '' }) => {
    asked.push({ file, request: JSON.parse(stdin) })
    // The call is recorded first, so the first one has length 1 and takes index 0. Once the
    // answers run out the last one repeats: with two answers, the third call gets the second
    // again.
    const output = outputs[Math.min(asked.length, outputs.length) - 1] ?? {}
    const end: ProgramEnd = { code: 0, stdout: JSON.stringify(output), stderr: '', timedOut: false }
    // A number as `code` describes how the program ended and replaces the fields of `end`. A
    // string is a refusal by the script, and stays within the JSON of a successful run.
    return 'code' in output && typeof output.code === 'number' ? { ...end, ...(output as Partial<ProgramEnd>) } : end
  }
  return { asked, tools: { exec, resources: '/resources', signal: new AbortController().signal } }
}

const bounds = { x: 0, y: 0, width: 800, height: 600 }
/**
 * The last entry has an empty app name, so it fails the window's shape and must vanish without
 * spoiling the others.
 */
const onWindows = {
  windows: [
    { app: { name: 'Microsoft Excel', id: 'C:\\Office\\EXCEL.EXE' }, id: '66', title: 'Trips', bounds, focused: true },
    {
      app: { name: 'Notepad', id: 'C:\\Windows\\notepad.exe' },
      id: '77',
      title: 'Notes',
      bounds: null,
      minimized: true,
    },
    { app: { name: '' }, id: 'x' },
  ],
}
const excel = { name: 'Excel', executable: 'excel' }
const limits = { windowId: null, maxElements: 2, maxDepth: 40 }

it('tells windows and programs apart by what was allowed', async () => {
  // Two entries share the id "Excel" and only the later one is in front. They must become one app
  // that is in front and keeps the first place in the list.
  const running = ['Excel', 'Notepad', 'Excel'].map((name, at) => ({ name, id: name, frontmost: at === 2 }))
  const { tools } = answering({ apps: [...running, {}] }, onWindows)
  expect((await windowsDriver.apps(tools)).map(({ name, frontmost }) => [name, frontmost])).toEqual([
    ['Excel', true],
    ['Notepad', false],
  ])
  expect(await windowsDriver.windows(tools, excel)).toEqual([
    { id: '66', title: 'Trips', bounds, focused: true, minimized: false },
  ])
  // Window 77 exists but belongs to Notepad, so asking for it in Excel's name must fail as if it
  // weren't there.
  await expect(windowsDriver.read(tools, excel, { ...limits, windowId: '77' })).rejects.toMatchObject({
    code: 'unreachable',
  })
})

it('keeps no password, and finds an element again by what was read of it', async () => {
  const elements = [
    { role: 'ControlType.Edit', name: 'Pin', value: '1234', password: true, depth: 1, place: [42, 1] },
    { role: 'ControlType.Button', name: 'Send', depth: 1, enabled: false, place: [42, 2] },
    { role: 'ControlType.Text', name: 'More', depth: 1, place: [42, 3] },
  ]
  // Reading and clicking each list the windows first, hence four answers for two calls.
  const { tools, asked } = answering(onWindows, { elements }, onWindows, { ok: true })
  const read = await windowsDriver.read(tools, excel, limits)
  // Three elements came back for a limit of two, so the result counts as truncated though the
  // script didn't say so.
  expect(read).toMatchObject({
    truncated: true,
    elements: [
      { secure: true, value: null },
      { name: 'Send', enabled: false },
    ],
  })
  expect(await windowsDriver.click(tools, excel, read.elements[1]?.locator)).toBe('Pressed "Send" in Excel')
  expect(asked.at(-1)).toEqual({
    file: 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe',
    request: { op: 'click', window: '66', title: 'Trips', place: [42, 2], role: 'ControlType.Button', name: 'Send' },
  })
})

it('knows secure fields of macOS by their role', async () => {
  const window = { app: { name: 'Safari', id: 'com.apple.Safari' }, id: '9:0', title: 'Bank', bounds, focused: true }
  const { tools, asked } = answering(
    { windows: [window] },
    { elements: [{ role: 'AXSecureTextField', name: null, value: 'x', depth: 0, place: [0] }] },
  )
  // Nothing marks this element as a password except its role. The bundle id also differs in case
  // from the allowed one and must still match.
  const { elements } = await macDriver.read(tools, { name: 'Browser', bundle_id: 'COM.apple.safari' }, limits)
  expect(elements).toMatchObject([{ secure: true, value: null }])
  expect(asked[0]?.file).toBe('/usr/bin/osascript')
})

// An unknown refusal, a failed exit and output that isn't JSON all end as `unreachable`. In the
// last case the timeout must win over the exit code 9.
it.each([
  [{ code: 'stale_ref' }, 'stale_ref'],
  [{ code: 'secure_field' }, 'secure_field'],
  [{ code: 'anything' }, 'unreachable'],
  [{ code: 1, stdout: '{}' }, 'unreachable'],
  [{ code: 0, stdout: 'Exception' }, 'unreachable'],
  [{ code: 9, timedOut: true }, 'timeout'],
])('%j fails as %s', async (output, code) => {
  await expect(windowsDriver.apps(answering(output).tools)).rejects.toMatchObject({ code })
})

it('presses no key that leads out of the program', () => {
  expect(readKey('ctrl+shift+s', 'win32')).toEqual({ key: 'S', primary: true, shift: true })
  expect(readKey('ArrowDown', 'darwin')).toEqual({ key: 'Down', primary: false, shift: false })
  // "Shift+Shift+A" fails because two modifiers were written but one is counted, and "+" because
  // it leaves an empty key.
  for (const key of ['Escape', 'Alt+F4', 'Meta+R', 'Control+Alt+Delete', 'Ctrl+F4', 'Shift+Shift+A', '', '+'])
    expect(() => readKey(key, 'win32'), key).toThrow('Vyn does not press that key.')
  // On macOS Control isn't the primary modifier, so "Control+A" has one modifier that nobody
  // counts.
  for (const key of ['Command+Q', 'Command+Space', 'Command+Tab', 'Cmd+Shift+3', 'Control+A'])
    expect(() => readKey(key, 'darwin'), key).toThrow()
})
