import type { GlobalShortcuts } from '../../index.ts'
import { answered, X11 } from '../x11.ts'

interface Input {
  XISelectEvents(window: number, masks: { deviceId: number; mask: string[] }[]): void
}

const ESCAPE = 0xff1b
const ALL_MASTER_DEVICES = 1
const ASYNCHRONOUS = 1
const [CAPS_LOCK, NUM_LOCK] = [2, 16]

const find = async (x: X11): Promise<number> => {
  const { min_keycode: first, max_keycode: last } = x.display
  const symbols = await answered<number[][]>(answer => x.client.GetKeyboardMapping(first, last - first + 1, answer))
  const at = symbols.findIndex(([plain]) => plain === ESCAPE)
  if (at < 0) throw new Error('This keyboard has no Escape key.')
  return first + at
}

/**
 * Of all keys a desktop gives this one to a program that needs it. Holding it keeps it from the others, but fails while
 * one of them has a menu open; what the keyboard itself tells comes even then. Each press counts once.
 */
export class EscapeKey implements GlobalShortcuts {
  private connection: Promise<X11> | null = null
  private pressed: (() => void) | null = null
  private released: () => void = () => undefined

  constructor(private readonly display: string | undefined) {}

  async register(accelerator: string, pressed: () => void): Promise<boolean> {
    if (accelerator !== 'Escape' || !this.display || this.pressed) return false
    this.pressed = pressed
    const connection = X11.connect(this.display)
    this.connection = connection
    const released = new Promise<void>(resolve => {
      this.released = resolve
    })
    try {
      // A connection that is closed meanwhile gives no more answers.
      await Promise.race([connection.then(x => this.listen(x, pressed)), released])
      return this.connection === connection
    } catch {
      if (this.connection === connection) this.unregister('Escape')
      return false
    }
  }

  unregister(accelerator: string): void {
    if (accelerator === 'Escape') this.close()
  }

  /** With its connection the key is free again. */
  close(): void {
    this.connection?.then(
      x => x.client.terminate(),
      () => undefined, // It never opened.
    )
    this.connection = null
    this.pressed = null
    this.released()
  }

  private async listen(x: X11, pressed: () => void): Promise<void> {
    const key = await find(x)
    let last = 0
    x.onEvent(event => {
      const code = event.name === 'KeyPress' ? event.keycode : event.name === 'XIRawKeyPress' ? event.detail : null
      if (code !== key || event.time === last || this.pressed !== pressed) return
      last = event.time
      pressed()
    })
    const input = await x.extension<Input>('xinput')
    input.XISelectEvents(x.root, [{ deviceId: ALL_MASTER_DEVICES, mask: ['RawKeyPress'] }])
    // Where another program has the key, these fail and the keyboard's own word is left.
    for (const locks of [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK])
      x.client.GrabKey(x.root, 0, locks, key, ASYNCHRONOUS, ASYNCHRONOUS)
    await x.client.sync()
  }
}
