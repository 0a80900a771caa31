/*
 * Takes requests through `handle`, works off the runs one after the other and posts a reply for
 * each. A run enters the queue, `pump` takes the next when nothing is running, `work` puts a
 * deadline around it, and `run` turns the operation into a call to the driver. The element table
 * links operations: a reading fills it, and later clicks and typing look up their locator there,
 * so the reading has to come first. Cancels and deadlines stop a run the same way, by aborting its
 * signal and ending the started programs.
 */
import {
  allowsApp,
  ComputerControlFailure,
  type ComputerControlPlatform,
  HELPER_MAX_DEPTH,
  HELPER_MAX_ELEMENTS,
  isOurs,
} from '../../shared/computer-control/index.ts'
import type { ComputerControlDriver, DriverTools } from './driver.ts'
import { ElementTable, matchesFind } from './elements.ts'
import { Programs } from './programs.ts'
import type { HelperContext, HelperOperation, HelperReply, HelperRequest, HelperResult } from './protocol.ts'

type Run = Extract<HelperRequest, { type: 'run' }>

const SHORTEST_DEADLINE = 1_000
const MOST_CANCELLED = 100
const MOST_FOUND = 20
const MAX_MESSAGE = 300

/**
 * Only a ComputerControlFailure keeps its own code. Other errors become helper_failed with at most
 * 300 characters of their message, and a thrown value that is no Error gets a fixed text.
 */
const failure = (id: number, error: unknown): HelperReply => {
  if (error instanceof ComputerControlFailure) return { id, ok: false, error: error.message, code: error.code }
  const message = error instanceof Error ? error.message.slice(0, MAX_MESSAGE) : 'The action failed.'
  return { id, ok: false, error: message, code: 'helper_failed' }
}

interface HelperOptions {
  driverFor(platform: ComputerControlPlatform): ComputerControlDriver
  /** The context of requests that name none. */
  context: HelperContext
  post(reply: HelperReply): void
}

/** Does one operation after the other and answers each once. Questions and cancels don't wait. */
export class Helper {
  private readonly programs = new Programs()
  private readonly elements = new ElementTable()
  private readonly queue: Run[] = []
  /**
   * Ids stay here until their run has been worked off, since a cancel may arrive while the run
   * still waits in the queue.
   */
  private readonly cancelled = new Set<number>()
  private running: { id: number; abort(): void } | null = null

  constructor(private readonly options: HelperOptions) {}

  handle(request: HelperRequest): void {
    if (request.type === 'run') {
      this.queue.push(request)
      this.pump()
      return
    }
    if (request.type === 'cancel') {
      // A waiting run is only marked, not taken out of the queue: it still gets its own reply when
      // its turn comes.
      this.cancelled.add(request.target)
      if (this.running?.id === request.target) this.running.abort()
    }
    this.options.post({ id: request.id, ok: true, result: { pong: true } })
  }

  /** Nothing that was started here outlives this process. */
  close(): void {
    this.programs.killAll()
  }

  /**
   * `work` sets `running` before its first await, so a second call in the meantime returns at
   * once. It also turns failures into replies, which is why no rejection is handled here.
   */
  private pump(): void {
    if (this.running) return
    const next = this.queue.shift()
    if (!next) return
    this.work(next).then(reply => {
      // Has to be cleared before the next `pump`, which would otherwise return at once and leave
      // the queue standing.
      this.running = null
      this.options.post(reply)
      this.pump()
    })
  }

  private async work({ id, payload, context = this.options.context, timeoutMs }: Run): Promise<HelperReply> {
    const stop = new AbortController()
    // The signal reaches a driver that is waiting by itself, `killAll` the programs it waits for.
    // Ending them all is right only because one run is under way at a time.
    const abort = () => {
      stop.abort()
      this.programs.killAll()
    }
    this.running = { id, abort }
    // A deadline of 10 becomes 1_000; 0 or NaN gives 1_000 as well.
    const timer = setTimeout(abort, Math.max(SHORTEST_DEADLINE, timeoutMs || 0))
    try {
      if (this.cancelled.has(id)) return this.stopped(id)
      const tools = { exec: this.programs.exec, resources: context.resourcesPath, signal: stop.signal }
      const result = await this.run(payload, this.options.driverFor(context.platform), tools)
      // A driver may still return normally after the abort; its result is then dropped and the run
      // counts as stopped.
      return stop.signal.aborted ? this.stopped(id) : { id, ok: true, result }
    } catch (error) {
      // What a killed program or an aborted wait throws says little, so the signal decides and not
      // the error.
      return stop.signal.aborted ? this.stopped(id) : failure(id, error)
    } finally {
      // A timer left behind would fire during a later run and end that run's programs.
      clearTimeout(timer)
      this.cancelled.delete(id)
      // A cancel that comes after its run has ended leaves an id that no run removes, so the set
      // is emptied once it holds more than 100.
      if (this.cancelled.size > MOST_CANCELLED) this.cancelled.clear()
    }
  }

  /**
   * Cancel and deadline abort the same signal; only the mark in `cancelled` tells them apart. The
   * reply is therefore built before `finally` removes the mark.
   */
  private stopped(id: number): HelperReply {
    return this.cancelled.has(id)
      ? { id, ok: false, code: 'cancelled', error: 'The action was stopped.' }
      : { id, ok: false, code: 'timeout', error: 'The action took too long and was stopped.' }
  }

  private async run(
    operation: HelperOperation,
    driver: ComputerControlDriver,
    tools: DriverTools,
  ): Promise<HelperResult> {
    const { op } = operation
    switch (op) {
      case 'probe':
        return { op, probe: await driver.probe(tools) }
      case 'apps': {
        const running = (await driver.apps(tools)).filter(({ name }) => !isOurs(name))
        // With four programs left and two of them allowed, `hidden` is 2: the caller learns how
        // many there are but not their names.
        const apps = running.filter(app => operation.allowed.some(entry => allowsApp(entry, app)))
        return { op, apps, hidden: running.length - apps.length }
      }
      case 'windows':
        return { op, windows: await driver.windows(tools, operation.app) }
      case 'read':
        return { op, read: await this.read(operation, driver, tools) }
      case 'launch':
        return { op, summary: await driver.launch(tools, operation.app, operation.file) }
      case 'focus':
        return { op, summary: await driver.focus(tools, operation.app, operation.windowId) }
      case 'click': {
        // Throws for a ref that is not from the latest reading of this program, so the driver is
        // never reached with an old locator.
        const { locator } = this.elements.lookupRef(operation.app, operation.ref)
        return { op, summary: await driver.click(tools, operation.app, locator) }
      }
      case 'type': {
        const { app, ref, text, replace } = operation
        const { locator, secure } = this.elements.lookupRef(app, ref)
        if (secure) {
          const message = 'That is a password or secure field; Vyn never types into those.'
          throw new ComputerControlFailure('secure_field', message)
        }
        return { op, summary: await driver.type(tools, app, locator, text, replace) }
      }
      case 'key':
        return { op, summary: await driver.key(tools, operation.app, operation.key) }
      case 'capture': {
        const { png, width, height } = await driver.capture(tools, operation.windowId, operation.longestSide)
        // Replies may travel as JSON text, which can't hold raw bytes.
        return { op, png: Buffer.from(png).toString('base64'), width, height }
      }
      default:
        throw new ComputerControlFailure('helper_failed', 'The helper does not know this action.')
    }
  }

  private async read(
    { app, windowId, text, role, limit }: Extract<HelperOperation, { op: 'read' }>,
    driver: ComputerControlDriver,
    tools: DriverTools,
  ) {
    const limits = { maxElements: HELPER_MAX_ELEMENTS, maxDepth: HELPER_MAX_DEPTH }
    const found = await driver.read(tools, app, { windowId, ...limits })
    // Refs are given to the whole reading before anything is filtered, so an element left out of
    // the answer can still be acted on.
    const elements = this.elements.assignRefs(app, found.elements)
    // Without a filter `limit` plays no part. With one, 35 matches and a null limit give the first
    // 20.
    if (text === null && role === null) return { ...found, elements }
    const matching = elements.filter(element => matchesFind(element, text, role))
    return { ...found, elements: matching.slice(0, limit ?? MOST_FOUND) }
  }
}
