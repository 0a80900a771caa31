import { createHash } from 'node:crypto'
import { chmod, type FileHandle, mkdir, open, rm } from 'node:fs/promises'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { errorText } from '../../../shared/failures.ts'
import { fields, parseJson } from '../../../shared/plain-checks.ts'
import type { Stop } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import type { Report } from '../../quit-order.ts'

/** The longest path that the system takes as a socket's address. */
const LONGEST_ADDRESS = 107
const LONGEST_MESSAGE = 1024 * 1024
/** How long to wait for another instance: to answer, and to end when it is about to. */
const ANSWERING = 5_000
const ENDING = 30_000

interface Start {
  arguments: string[]
  folder: string
}

type Answer = 'taken' | 'ending' | 'gone' | 'nobody'

interface InstanceOptions {
  userData: string
  start: Start
  /** We are about to quit: a new start must wait for our end instead of handing over. */
  ending(): boolean
  report: Report
}

const readStart = (line: string): Start | null => {
  const { arguments: words, folder } = fields(parseJson(line))
  const isStart = typeof folder === 'string' && Array.isArray(words) && words.every(word => typeof word === 'string')
  return isStart ? { arguments: words, folder } : null
}

/** Calls back once with the first line; whoever sends more than a start can be is cut off. */
const onLine = (socket: Socket, heard: (line: string) => void): void => {
  let text = ''
  const read = (piece: string) => {
    text += piece
    const end = text.indexOf('\n')
    if (end >= 0) {
      socket.off('data', read)
      socket.resume()
      heard(text.slice(0, end))
    } else if (text.length > LONGEST_MESSAGE) socket.destroy()
  }
  socket.setEncoding('utf8').on('data', read)
}

/**
 * One instance for each user-data folder, by a socket inside it: only its owner can reach it, and it needs neither
 * a session bus nor any library at start-up.
 */
export class SingleInstance {
  private readonly listeners = new Listeners<[args: string[], folder: string]>()
  private readonly waiting: Start[] = []
  private readonly sockets = new Set<Socket>()
  private server: Server | null = null
  private folder: FileHandle | null = null

  constructor(private readonly options: InstanceOptions) {}

  /** What came before anyone listened is kept for the first listener. */
  onOther(listener: (args: string[], folder: string) => void): Stop {
    const stop = this.listeners.add(listener)
    for (const start of this.waiting.splice(0)) listener(start.arguments, start.folder)
    return stop
  }

  async claim(): Promise<boolean> {
    const { userData, report } = this.options
    await mkdir(userData, { recursive: true, mode: 0o700 })
    const address = await this.address()
    for (;;) {
      let answer = await this.handOver(address)
      if (answer === 'nobody') {
        const unlock = await this.lock()
        try {
          // Another start may have won while we waited for the lock.
          answer = await this.handOver(address)
          if (answer === 'nobody') {
            await rm(address, { force: true })
            await this.listen(address)
            return true
          }
        } catch (failure) {
          report('warn', 'A second start of the application will not be noticed', { error: errorText(failure) })
          return true
        } finally {
          unlock()
        }
      }
      if (answer === 'taken') return false
      if (answer === 'ending') {
        report('warn', 'Another instance of the application does not end')
        return false
      }
    }
  }

  close(): void {
    this.server?.close()
    for (const socket of this.sockets) socket.destroy()
    void this.folder?.close()
    this.folder = null
  }

  private async address(): Promise<string> {
    const { userData } = this.options
    const path = join(userData, 'instance')
    if (Buffer.byteLength(path) <= LONGEST_ADDRESS) return path
    this.folder = await open(userData)
    return `/proc/self/fd/${this.folder.fd}/instance`
  }

  /** 'gone': it ended before it took over, so the way may be free now. */
  private handOver(address: string): Promise<Answer> {
    return new Promise(resolve => {
      const socket = connect(address)
      let connected = false
      // One that is there but says nothing hangs; a second instance on the same files would only do harm.
      let silent: Answer = 'taken'
      let timer = setTimeout(() => settle(silent), ANSWERING)
      const settle = (answer: Answer) => {
        clearTimeout(timer)
        socket.destroy()
        resolve(answer)
      }
      socket.on('connect', () => {
        connected = true
        socket.write(`${JSON.stringify(this.options.start)}\n`)
      })
      socket.on('error', () => settle(connected ? 'gone' : 'nobody'))
      socket.on('close', () => settle('gone'))
      onLine(socket, line => {
        if (line !== 'ending') return settle('taken')
        silent = 'ending'
        clearTimeout(timer)
        timer = setTimeout(() => settle(silent), ENDING)
      })
    })
  }

  private listen(address: string): Promise<void> {
    const server = createServer(socket => this.serve(socket))
    this.server = server
    return new Promise((resolve, reject) => {
      server.once('error', reject)
      server.listen(address, () => {
        server.off('error', reject)
        server.on('error', failure => {
          this.options.report('warn', 'A second start could not be heard', { error: errorText(failure) })
        })
        chmod(address, 0o600).then(resolve, reject)
      })
    })
  }

  private serve(socket: Socket): void {
    this.sockets.add(socket)
    socket.on('close', () => this.sockets.delete(socket))
    socket.on('error', () => socket.destroy())
    onLine(socket, line => {
      // The connection stays open: its end tells the other that we have gone.
      if (this.options.ending()) {
        socket.write('ending\n')
        return
      }
      const start = readStart(line)
      socket.end('taken\n')
      if (!start) return
      if (this.listeners.size === 0) this.waiting.push(start)
      else this.listeners.emit(start.arguments, start.folder)
    })
  }

  /**
   * Taking the place of a socket that a killed instance left behind is two steps, so starts take turns. The lock
   * is an address without a file: it ends with its process. If someone else holds it for long, we go on without.
   */
  private async lock(): Promise<Stop> {
    const id = createHash('sha256').update(`${process.getuid?.()}:${this.options.userData}`).digest('hex')
    for (let attempt = 0; attempt < 100; attempt++) {
      const server = createServer(socket => socket.destroy())
      const locked = await new Promise<boolean>(resolve => {
        server.once('error', () => resolve(false))
        server.listen(`\0orvanta-start-${id.slice(0, 32)}`, () => resolve(true))
      })
      if (locked) return () => server.close()
      await pause(20)
    }
    return () => undefined
  }
}
