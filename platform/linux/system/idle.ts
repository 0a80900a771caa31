/*
 * Asks the X server's screen-saver extension for the time since the last input and gives it in
 * seconds. The first question opens a connection that later ones reuse; a failure or a late answer
 * closes it, so the next question connects anew.
 */
import { within } from '../../within.ts'
import { answered, X11 } from '../x11.ts'
import type { Environment } from './programs.ts'

interface ScreenSaver {
  QueryInfo(window: number, answer: (failure: unknown, info: { idle: number }) => void): void
}

interface Connection {
  x: X11
  saver: ScreenSaver
}

const ANSWERING = 2_000

const connect = async (display: string): Promise<Connection> => {
  const x = await X11.connect(display)
  try {
    return { x, saver: await x.extension<ScreenSaver>('screen-saver') }
  } catch (failure) {
    // Without the extension nobody would hold this connection to close it later.
    x.client.terminate()
    throw failure
  }
}

/** How long nobody has touched keyboard or mouse, as the X server counts it. Without one it answers 0: in use. */
export const createIdle = ({ DISPLAY }: Environment) => {
  let connecting: Promise<Connection> | null = null

  const close = (): void => {
    connecting?.then(
      ({ x }) => x.client.terminate(),
      () => undefined, // It never opened.
    )
    connecting = null
  }

  const ask = async (display: string): Promise<number> => {
    // The promise itself is kept, so questions that overlap share one connection.
    connecting ??= connect(display)
    const { x, saver } = await connecting
    const { idle } = await answered<{ idle: number }>(answer => saver.QueryInfo(x.root, answer))
    // The server counts in milliseconds: 90,000 becomes 90.
    return idle / 1_000
  }

  return {
    async seconds(): Promise<number> {
      if (!DISPLAY) return 0
      try {
        return await within(ANSWERING, 'The display did not answer.', ask(DISPLAY))
      } catch {
        close()
        return 0
      }
    },
    close,
  }
}
