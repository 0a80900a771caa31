import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { DriverError, HELPER_MAX_OUTPUT_BYTES } from '../../shared/computer-control/index.ts'
import { errorText } from '../../shared/failures.ts'
import type { Exec, ProgramEnd } from './driver.ts'

const MAX_ERRORS = 65_536
const isWindows = process.platform === 'win32'
/** Named in full: Windows looks for a program's name in the current folder first. */
export const WINDOWS_SYSTEM = `${process.env.SystemRoot ?? 'C:\\Windows'}\\System32`

/** The system's programs that the drivers have started. */
export class Programs {
  private readonly running = new Set<ChildProcess>()

  readonly exec: Exec = (file, args, { timeoutMs, stdin }) =>
    new Promise((resolve, reject) => {
      const fail = (failure: unknown) =>
        reject(new DriverError('unreachable', `${file} could not be started: ${errorText(failure)}`))
      // A group of its own, so that what it starts in turn can be ended with it.
      const child = spawn(file, args, { stdio: 'pipe', windowsHide: true, detached: !isWindows })
      this.running.add(child)
      const end: ProgramEnd = { code: null, stdout: '', stderr: '', timedOut: false }
      const timer = setTimeout(() => {
        end.timedOut = true
        this.kill(child)
      }, timeoutMs)
      const leave = () => {
        clearTimeout(timer)
        this.running.delete(child)
      }
      child.stdout.setEncoding('utf8').on('data', (text: string) => {
        if (end.stdout.length < HELPER_MAX_OUTPUT_BYTES) end.stdout += text
        else this.kill(child)
      })
      child.stderr.setEncoding('utf8').on('data', (text: string) => {
        if (end.stderr.length < MAX_ERRORS) end.stderr += text
      })
      // A program that ends without reading what it is told is no failure of ours.
      child.stdin.on('error', () => undefined)
      child.stdin.end(stdin)
      child.once('error', failure => {
        leave()
        fail(failure)
      })
      child.once('close', code => {
        leave()
        resolve({ ...end, code })
      })
    })

  killAll(): void {
    for (const child of this.running) this.kill(child)
  }

  /** At once, with all that it has started. */
  private kill(child: ChildProcess): void {
    if (child.pid === undefined) return
    try {
      if (isWindows)
        spawnSync(`${WINDOWS_SYSTEM}\\taskkill.exe`, ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true })
      else process.kill(-child.pid, 'SIGKILL')
    } catch {
      // It has ended by itself.
    }
  }
}
