import { fork } from 'node:child_process'
import type { HelperReply } from '../../computer-control-helper/index.ts'
import type { HelperProcess } from './helper-client.ts'

/** It has little to end; one that takes longer doesn't listen any more. */
const ENDING_MS = 2_000

/** Starts the compiled helper process. */
export const startHelperProcess = (script: string): HelperProcess => {
  const child = fork(script, { stdio: ['ignore', 'ignore', 'ignore', 'ipc'] })
  return {
    // What can't be sent any more is told by the end of the process.
    send: request => void child.send(request, () => undefined),
    on(event: 'message' | 'exit', listener: ((reply: HelperReply) => void) & ((code: number | null) => void)) {
      child.on(event, listener)
      if (event === 'exit') child.on('error', () => listener(null))
    },
    kill() {
      // Windows would end it at once, and what it has started would go on.
      if (child.connected) child.disconnect()
      else child.kill()
      const timer = setTimeout(() => child.kill('SIGKILL'), ENDING_MS).unref()
      child.once('exit', () => clearTimeout(timer))
    },
  }
}
