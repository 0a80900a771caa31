import library from 'x11'

// A user's hands: keys and pointer as the display server reports them, which the browser can't tell from real ones.

interface TestExtension {
  KeyPress: number
  KeyRelease: number
  ButtonPress: number
  ButtonRelease: number
  MotionNotify: number
  FakeInput(type: number, detail: number, delay: 0, window: number, x: number, y: number): void
}

interface Client {
  min_keycode: number
  max_keycode: number
  on(event: 'error', listener: () => void): void
  require(name: 'xtest', loaded: (failure: unknown, extension: TestExtension) => void): void
  GetKeyboardMapping(first: number, count: number, answer: (failure: unknown, keys: number[][]) => void): void
  sync(): Promise<void>
  terminate(): void
}

interface Display {
  client: Client
  min_keycode: number
  max_keycode: number
  screen: { root: number }[]
}

const keySymbols: Record<string, number> = {
  Control: 0xffe3,
  Shift: 0xffe1,
  Alt: 0xffe9,
  Plus: 0x3d,
  Minus: 0x2d,
  Left: 0xff51,
  Escape: 0xff1b,
}
const symbolOf = (key: string): number => {
  const functionKey = /^F(\d+)$/.exec(key)?.[1]
  return functionKey ? 0xffbd + Number(functionKey) : (keySymbols[key] ?? key.toLowerCase().charCodeAt(0))
}

export const createHands = async () => {
  const { createClient } = library as { createClient(done: (failure: unknown, display: Display) => void): void }
  const display = await new Promise<Display>((resolve, reject) =>
    createClient((failure, connected) => (failure ? reject(failure) : resolve(connected))),
  )
  const { client, min_keycode: first, max_keycode: last } = display
  client.on('error', () => undefined)
  const test = await new Promise<TestExtension>((resolve, reject) =>
    client.require('xtest', (failure, extension) => (failure ? reject(failure) : resolve(extension))),
  )
  const mapping = await new Promise<number[][]>(resolve =>
    client.GetKeyboardMapping(first, last - first + 1, (_, keys) => resolve(keys)),
  )
  const codeOf = (key: string) => first + mapping.findIndex(symbols => symbols[0] === symbolOf(key))
  const root = display.screen[0]?.root ?? 0
  return {
    async press(keys: string): Promise<void> {
      const codes = keys.split('+').map(codeOf)
      for (const code of codes) test.FakeInput(test.KeyPress, code, 0, root, 0, 0)
      for (const code of codes.reverse()) test.FakeInput(test.KeyRelease, code, 0, root, 0, 0)
      await client.sync()
    },
    async move(x: number, y: number): Promise<void> {
      test.FakeInput(test.MotionNotify, 0, 0, root, x, y)
      await client.sync()
    },
    async button(down: boolean, number = 1): Promise<void> {
      test.FakeInput(down ? test.ButtonPress : test.ButtonRelease, number, 0, root, 0, 0)
      await client.sync()
    },
    close: () => client.terminate(),
  }
}
