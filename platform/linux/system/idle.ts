import type { Environment } from './programs.ts'

interface ScreenSaver {
  QueryInfo(window: number, answer: (failure: unknown, info: { idle: number }) => void): void
}

interface Client {
  on(event: 'error', listener: (failure: unknown) => void): void
  require(extension: 'screen-saver', loaded: (failure: unknown, extension: ScreenSaver) => void): void
  terminate(): void
}

interface Display {
  client: Client
  screen: { root: number }[]
}

interface Library {
  createClient(options: { display: string }, connected: (failure: unknown, display: Display) => void): Client
}

interface Connection {
  client: Client
  seconds(): Promise<number>
}

const ANSWERING = 2_000

/** How long nobody has touched keyboard or mouse, as the X server counts it. Without one it answers 0: in use. */
export const createIdle = (environment: Environment) => {
  let connecting: Promise<Connection> | null = null

  const connect = async (display: string): Promise<Connection> => {
    const library = (await import('x11')).default as Library
    return new Promise((resolve, reject) => {
      const client = library.createClient({ display }, (failure, connected) => {
        if (failure) return reject(failure)
        const { screen } = connected
        client.require('screen-saver', (missing, saver) => {
          if (missing) return reject(missing)
          const seconds = () =>
            new Promise<number>((answer, fail) =>
              saver.QueryInfo(screen[0]?.root ?? 0, (wrong, info) => (wrong ? fail(wrong) : answer(info.idle / 1000))),
            )
          resolve({ client, seconds })
        })
      })
      client.on('error', failure => {
        connecting = null
        reject(failure)
      })
    })
  }

  const ask = async (display: string): Promise<number> => {
    connecting ??= connect(display)
    const { seconds } = await connecting
    return seconds()
  }

  return {
    async seconds(): Promise<number> {
      const display = environment.DISPLAY
      if (!display) return 0
      let timer: NodeJS.Timeout | undefined
      const patience = new Promise<number>(resolve => {
        timer = setTimeout(() => resolve(0), ANSWERING)
      })
      try {
        return await Promise.race([ask(display), patience])
      } catch {
        connecting = null
        return 0
      } finally {
        clearTimeout(timer)
      }
    },
    close(): void {
      connecting?.then(
        ({ client }) => client.terminate(),
        () => undefined, // It never opened.
      )
      connecting = null
    },
  }
}
