/*
 * Fakes keyboard and pointer input through the XTEST extension of the server that DISPLAY names.
 * Key names become key symbols, then key codes by way of the server's keyboard mapping, which is
 * read once at creation. Key, pointer and button actions resolve after a round trip to the server.
 */
import { answered, X11 } from '../x11.ts'

// A user's hands: keys and pointer as the display server reports them, which the browser can't tell from real ones.

interface TestExtension {
  KeyPress: number
  KeyRelease: number
  ButtonPress: number
  ButtonRelease: number
  MotionNotify: number
  FakeInput(type: number, detail: number, delay: 0, window: number, x: number, y: number): void
}

const keySymbols: Record<string, number> = {
  Control: 0xffe3,
  Shift: 0xffe1,
  Alt: 0xffe9,
  Plus: 0x3d,
  Minus: 0x2d,
  Left: 0xff51,
  Escape: 0xff1b,
  Enter: 0xff0d,
}
const symbolOf = (key: string): number => {
  const functionKey = /^F(\d+)$/.exec(key)?.[1]
  // F5 gives 0xffbd + 5 = 0xffc2. A letter or digit is its own character code, so A is looked up
  // as a, 0x61.
  return functionKey ? 0xffbd + Number(functionKey) : (keySymbols[key] ?? key.toLowerCase().charCodeAt(0))
}

export const createHands = async () => {
  const x = await X11.connect(process.env.DISPLAY ?? '')
  const { client, root } = x
  const { min_keycode: first, max_keycode: last } = x.display
  const test = await x.extension<TestExtension>('xtest')
  const mapping = await answered<number[][]>(answer => client.GetKeyboardMapping(first, last - first + 1, answer))
  // Row 0 belongs to the lowest key code: where first is 8, row 30 is code 38. Only a row's first
  // symbol counts, the one without Shift.
  const codeOf = (key: string) => first + mapping.findIndex(symbols => symbols[0] === symbolOf(key))
  return {
    async press(keys: string): Promise<void> {
      const codes = keys.split('+').map(codeOf)
      for (const code of codes) test.FakeInput(test.KeyPress, code, 0, root, 0, 0)
      // Control+A lets go of A before Control, as a hand would.
      for (const code of codes.reverse()) test.FakeInput(test.KeyRelease, code, 0, root, 0, 0)
      await client.sync()
    },
    async move(x: number, y: number): Promise<void> {
      test.FakeInput(test.MotionNotify, 0, 0, root, x, y)
      await client.sync()
    },
    // Acts where the pointer is, so move comes first.
    async button(down: boolean, number = 1): Promise<void> {
      test.FakeInput(down ? test.ButtonPress : test.ButtonRelease, number, 0, root, 0, 0)
      await client.sync()
    },
    close: () => client.terminate(),
  }
}
