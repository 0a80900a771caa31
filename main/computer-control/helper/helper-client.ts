import type { Stop } from '../../../platform/index.ts'
import { ComputerControlFailure } from '../../../shared/computer-control/index.ts'
import type {
  HelperContext,
  HelperOperation,
  HelperReply,
  HelperRequest,
  HelperResult,
} from '../../computer-control-helper/index.ts'
import { type Clock, errorText, type Log } from '../../core/index.ts'

/** The helper process as its client uses it. */
export interface HelperProcess {
  send(request: HelperRequest): void
  on(event: 'message', listener: (reply: HelperReply) => void): unknown
  on(event: 'exit', listener: (code: number | null) => void): unknown
  kill(): unknown
}

interface HelperClientOptions {
  spawn(): HelperProcess
  context(): HelperContext
  clock: Pick<Clock, 'after'>
  log: Log
}

interface Run {
  operation: HelperOperation
  timeoutMs: number
  resolve(result: HelperResult): void
  reject(failure: ComputerControlFailure): void
}

/** The helper ends an action itself when its time is over; one that doesn't even do this has hung. */
const GRACE_MS = 5_000

const stopped = () => new ComputerControlFailure('cancelled', 'The action was stopped.')

/**
 * The one client of the helper process, which starts with the first run and is replaced when it ends. It is given one
 * run at a time, so that nobody's deadline is used up by another's action.
 */
export class HelperProcessClient {
  private process: HelperProcess | null = null
  private lastId = 0
  private readonly queue: Run[] = []
  private running: (Run & { id: number; stopTimer: Stop }) | null = null
  private disposed = false

  constructor(private readonly options: HelperClientOptions) {}

  run<Operation extends HelperOperation>(operation: Operation, timeoutMs: number): Promise<HelperResult> {
    return new Promise((resolve, reject) => {
      this.queue.push({ operation, timeoutMs, resolve, reject })
      this.next()
    })
  }

  /** Ends the run that is under way and all that wait for it. */
  cancelAll(): void {
    for (const run of this.queue.splice(0)) run.reject(stopped())
    if (!this.running) return
    try {
      this.process?.send({ id: ++this.lastId, type: 'cancel', target: this.running.id })
    } catch {
      // It has gone, and its end is told soon.
    }
  }

  /** Ends a helper that nobody uses. The next run starts another, which knows nothing of what this one has read. */
  rest(): void {
    if (this.running) return
    const { process } = this
    this.process = null
    process?.kill()
  }

  dispose(): void {
    this.disposed = true
    const { process } = this
    this.process = null
    const shuttingDown = () => new ComputerControlFailure('cancelled', 'Computer control is shutting down.')
    for (const run of this.queue.splice(0)) run.reject(shuttingDown())
    this.take()?.reject(shuttingDown())
    process?.kill()
  }

  private next(): void {
    if (this.running) return
    const run = this.queue.shift()
    if (!run) return
    const { operation, timeoutMs } = run
    const id = ++this.lastId
    const stopTimer = this.options.clock.after(timeoutMs + GRACE_MS, () => this.abandon(id))
    this.running = { ...run, id, stopTimer }
    try {
      this.ensureProcess().send({ id, type: 'run', payload: operation, context: this.options.context(), timeoutMs })
    } catch (failure) {
      const known = failure instanceof ComputerControlFailure
      this.settle(run => run.reject(known ? failure : new ComputerControlFailure('helper_failed', errorText(failure))))
    }
  }

  private ensureProcess(): HelperProcess {
    if (this.process) return this.process
    if (this.disposed) throw new ComputerControlFailure('helper_failed', 'Computer control is shutting down.')
    const process = this.options.spawn()
    this.process = process
    // What an older process still has to say changes nothing.
    process.on('message', reply => {
      if (this.process === process) this.receive(reply)
    })
    process.on('exit', code => {
      if (this.process === process) this.crashed(`The computer-control helper stopped (code ${code}).`)
    })
    return process
  }

  private receive(reply: HelperReply): void {
    if ('type' in reply) {
      this.options.log('warn', 'Computer-control helper fault', { message: reply.message })
      return
    }
    if (this.running?.id !== reply.id) return
    this.settle(run => {
      if (!reply.ok) run.reject(new ComputerControlFailure(reply.code, reply.error))
      else if ('pong' in reply.result)
        run.reject(new ComputerControlFailure('helper_failed', 'The helper answered the wrong request.'))
      else run.resolve(reply.result)
    })
  }

  private abandon(id: number): void {
    const run = this.running?.id === id ? this.take() : null
    if (!run) return
    const { process } = this
    this.crashed('The helper did not answer within the action deadline.')
    process?.kill()
    run.reject(new ComputerControlFailure('timeout', 'The action took too long and was stopped.'))
  }

  private crashed(reason: string): void {
    this.process = null
    this.options.log('warn', 'Computer-control helper ended', { reason })
    const message = 'The computer-control helper stopped unexpectedly. Try again.'
    this.settle(run => run.reject(new ComputerControlFailure('helper_failed', message)))
  }

  /** The run that is under way no longer is. */
  private take(): Run | null {
    const { running } = this
    running?.stopTimer()
    this.running = null
    return running
  }

  private settle(end: (run: Run) => void): void {
    const run = this.take()
    if (run) end(run)
    this.next()
  }
}
