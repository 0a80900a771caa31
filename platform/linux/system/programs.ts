import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process'
import { findProgram } from '../find-program.ts'

export type Environment = Readonly<Record<string, string | undefined>>

interface Ended {
  code: number | null
  output: string
  errors: string
}

/** The system's own programs, started directly and never by a shell. */
export class Programs {
  private readonly running = new Set<ChildProcess>()

  constructor(private readonly environment: Environment) {}

  /** Waits for the end. Rejects when the program can't be started; `isMissing` tells one that isn't installed. */
  run(program: string, args: string[], descriptor?: number): Promise<Ended> {
    return new Promise((resolve, reject) => {
      const stdio: StdioOptions = ['ignore', 'pipe', 'pipe']
      if (descriptor !== undefined) stdio.push(descriptor)
      const [first, ...words] = this.bound(program, args)
      const child = spawn(first, words, { env: this.environment as NodeJS.ProcessEnv, stdio })
      this.running.add(child)
      const ended: Ended = { code: null, output: '', errors: '' }
      child.stdout?.setEncoding('utf8').on('data', text => {
        ended.output += text
      })
      child.stderr?.setEncoding('utf8').on('data', text => {
        ended.errors += text
      })
      child.on('error', failure => {
        this.running.delete(child)
        reject(failure)
      })
      child.on('close', code => {
        this.running.delete(child)
        resolve({ ...ended, code })
      })
    })
  }

  /** As a command that ends with this process, however that ends. Where the system can't do so it stays as it is. */
  private bound(program: string, args: string[]): [string, ...string[]] {
    const folders = this.environment.PATH ?? ''
    const [binder, bound] = [findProgram(folders, 'setpriv'), findProgram(folders, program)]
    return binder && bound ? [binder, '--pdeathsig', 'TERM', bound, ...args] : [program, ...args]
  }

  /** For programs that outlive us: answers the exit code if they end soon, else null. */
  launch(program: string, args: string[], patience: number): Promise<number | null> {
    return new Promise((resolve, reject) => {
      const child = spawn(program, args, {
        env: this.environment as NodeJS.ProcessEnv,
        stdio: 'ignore',
        detached: true,
      })
      child.unref()
      const timer = setTimeout(() => resolve(null), patience)
      child.on('error', failure => {
        clearTimeout(timer)
        reject(failure)
      })
      child.on('exit', code => {
        clearTimeout(timer)
        resolve(code)
      })
    })
  }

  /** Ends the dialogs that still stand open. */
  close(): void {
    for (const child of this.running) child.kill()
  }
}

export const isMissing = (failure: unknown): boolean => (failure as NodeJS.ErrnoException | null)?.code === 'ENOENT'
