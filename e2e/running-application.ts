// The real application in real Chromium, with a user and a desktop whose answers are scripted.

import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { connect, type Page } from 'puppeteer-core'
import type { OrvantaBridge } from '../bridge/index.ts'
import type { Services } from '../local-services/index.ts'
import { createLog } from '../main/core/log.ts'
import { runApplication } from '../main/start.ts'
import type { AppWindow } from '../platform/index.ts'
import { createLinuxPlatform, type Installation, type LinuxPlatform } from '../platform/linux/index.ts'
import { createMemoryPlatform, type MemoryPlatform } from '../platform/memory/index.ts'
import { sayWhatIsWaitedFor } from './waiting.ts'

/** Tests and measurements start in the project's folder. */
const root = process.cwd()
/** A live connection whose first new attempt fails makes the next one only after 15 seconds. */
const PATIENCE = 25_000

export interface LaunchOptions {
  arguments?: string[]
  environment?: Record<string, string>
  /** The local services, when the test needs any: the application then reaches them under their own names. */
  services?: Services
  /** A WAV file that the microphone hears over and over. */
  microphone?: Uint8Array
  /** Makes it an installed build, which updates itself. */
  installation?: Installation
}

export interface LogRecord {
  timestamp: string
  level: 'error' | 'warn' | 'info'
  message: string
  context?: Record<string, unknown>
}

/** Waits until the question has an answer that counts. */
export const until = async <T>(what: string, ask: () => T | Promise<T>): Promise<NonNullable<T>> => {
  const end = Date.now() + PATIENCE
  while (Date.now() < end) {
    const answer = await ask()
    if (answer) return answer
    await pause(20)
  }
  throw new Error(`Waited in vain: ${what}`)
}

/** The processes whose command line speaks of this folder. A process that has ended but isn't collected has none. */
const processesOf = (folder: string): string[] =>
  readdirSync('/proc')
    .filter(name => /^\d+$/.test(name) && name !== String(process.pid))
    .flatMap(id => {
      try {
        const command = readFileSync(`/proc/${id}/cmdline`, 'utf8').replaceAll('\0', ' ')
        return command.includes(folder) ? [`${id} ${command}`] : []
      } catch {
        return [] // It has ended meanwhile.
      }
    })

export class Application {
  /** The page of the main window. */
  page!: Page
  readonly log: LogRecord[] = []
  /** The user's and the system's side: `system.script` holds their answers, `system.calls` what they were asked. */
  readonly system: MemoryPlatform = createMemoryPlatform()
  readonly userData = mkdtempSync(join(tmpdir(), 'orvanta-e2e-'))
  private platform: LinuxPlatform | null = null
  private window: AppWindow | null = null
  /** The window counts as visible from its order to show on; a busy computer opens it later. */
  private shown = false
  private ended: Promise<unknown> = Promise.resolve()
  private endRoute: () => void = () => undefined

  constructor(private readonly options: LaunchOptions) {}

  private get environment(): NodeJS.ProcessEnv {
    return { ...process.env, XDG_DATA_HOME: this.userData, ...this.options.environment }
  }

  /** Resolves when the main window's page is there, or at once for a start without a window. */
  async start(args = this.options.arguments ?? []): Promise<void> {
    const { services, installation } = this.options
    const { dialogs, opener, notifications, tray, power } = this.system
    this.endRoute = services?.route() ?? this.endRoute
    const write = (line: string) => this.log.push(JSON.parse(line))
    const log = createLog({ now: () => new Date(), out: write, err: write })
    let exited = () => {}
    this.ended = new Promise<void>(resolve => {
      exited = resolve
    })
    const platform = await createLinuxPlatform({
      version: '1.0.0',
      applicationRoot: root,
      packaged: installation !== undefined,
      installation,
      userData: this.userData,
      environment: this.environment,
      arguments: args,
      browserArguments: [...(services?.browserFlags() ?? []), ...this.microphoneFlags()],
      replace: { dialogs, opener, notifications, tray, power },
      command: [process.execPath, join(root, 'dist/main/main.js')],
      log,
      exit: () => exited(),
    })
    this.platform = platform
    const open = platform.windows.open
    platform.windows.open = options => {
      const window = open(options)
      this.window = window
      this.shown = false
      window.on('show', () => {
        this.shown = true
      })
      return window
    }
    await runApplication(platform, { log })
    if (this.window) await this.findPage()
  }

  private microphoneFlags(): string[] {
    const { microphone } = this.options
    if (!microphone) return []
    const file = join(this.userData, 'microphone.wav')
    writeFileSync(file, microphone)
    return ['--use-fake-device-for-media-stream', `--use-file-for-fake-audio-capture=${file}`]
  }

  /** After the main window was opened anew. */
  async findPage(): Promise<Page> {
    const { platform } = this
    if (!platform) throw new Error('The application has ended')
    // It may be about to open another one.
    const window = await until('the first screen', () => {
      const latest = this.window
      return this.shown && latest?.state.visible && latest.url !== '' ? latest : null
    })
    this.page = sayWhatIsWaitedFor(await platform.page(window))
    this.page.setDefaultTimeout(PATIENCE)
    return this.page
  }

  /** Does what a screen would: `work` runs in the page, with the bridge and a copy of `input`, and sees nothing else. */
  onScreen<Answer, Input = undefined>(
    work: (orvanta: OrvantaBridge, input: Input) => Answer,
    input?: Input,
  ): Promise<Awaited<Answer>> {
    const call = `(${work})(window.orvanta, ${JSON.stringify(input)})`
    return this.page.evaluate(call) as Promise<Awaited<Answer>>
  }

  /** Starts the built application a second time over the same data; answers its exit code. */
  async startAgain(...args: string[]): Promise<number | null> {
    const child = spawn(process.execPath, [join(root, 'dist/main/main.js'), ...args], {
      env: { ...this.environment, ORVANTA_USER_DATA: this.userData },
      stdio: 'ignore',
    })
    const timer = setTimeout(() => child.kill('SIGKILL'), PATIENCE)
    return new Promise(resolve => {
      child.once('exit', code => {
        clearTimeout(timer)
        resolve(code)
      })
    })
  }

  /**
   * Quits and goes on as a process of its own, which nothing but `kill` ends: at once, as a power failure would. `start`
   * brings the application back afterwards. `page` is the main window's.
   */
  async becomeProcess(): Promise<{ page: Page; kill(): Promise<void> }> {
    await this.quit()
    const { services } = this.options
    // The application holds the browser's pipe; the test needs a way of its own.
    const portFile = join(this.userData, 'browser/DevToolsActivePort')
    rmSync(portFile, { force: true })
    const child = spawn(process.execPath, [join(root, 'dist/main/main.js')], {
      env: {
        ...this.environment,
        ...services?.environment,
        ORVANTA_USER_DATA: this.userData,
        ORVANTA_BROWSER_FLAGS: JSON.stringify([...(services?.browserFlags() ?? []), '--remote-debugging-port=0']),
      },
      stdio: 'ignore',
    })
    const ended = new Promise(resolve => child.once('exit', resolve))
    const kill = async () => {
      child.kill('SIGKILL')
      await ended
    }
    try {
      const port = await until('the port of the browser', () =>
        existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n')[0] : null,
      )
      const browser = await connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null })
      const page = await until('the main window', async () => {
        for (const each of await browser.pages())
          if (await each.evaluate(() => 'orvanta' in window).catch(() => false)) return each
        return null
      })
      page.setDefaultTimeout(PATIENCE)
      return { page, kill }
    } catch (failure) {
      await kill()
      throw failure
    }
  }

  /** As the user's quit. Resolves when the process would have ended. */
  async quit(): Promise<void> {
    this.platform?.life.quit()
    await Promise.race([
      this.ended,
      pause(PATIENCE, undefined, { ref: false }).then(() => {
        throw new Error('The application did not quit')
      }),
    ])
    this.platform = null
    this.window = null
    this.endRoute()
  }

  /** Quits and starts again over the same data. */
  async restart(args?: string[]): Promise<void> {
    await this.quit()
    await this.start(args)
  }

  /** Ends what still runs. Fails when any process outlives the application. */
  async close(): Promise<void> {
    try {
      if (this.platform) await this.quit()
      await until(`the end of ${processesOf(this.userData).join('\n')}`, () => processesOf(this.userData).length === 0)
    } finally {
      await this.platform?.close()
      rmSync(this.userData, { recursive: true, force: true, maxRetries: 5 })
    }
  }

  /** Answers the folder in which they lie. */
  async keepTraces(name: string): Promise<string> {
    const folder = join('test-results', name.replace(/[^\w.-]+/g, '-'))
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'log.txt'), this.log.map(record => `${JSON.stringify(record)}\n`).join(''))
    const requests = this.options.services?.switches.requests()
    if (requests) writeFileSync(join(folder, 'requests.json'), JSON.stringify(requests, null, 2))
    await this.page?.screenshot({ path: join(folder, 'screen.png') }).catch(() => undefined)
    return folder
  }
}
