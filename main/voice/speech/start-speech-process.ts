import { fork } from 'node:child_process'
import type { Log } from '../../core/index.ts'
import type { SpeechProcess } from './voice-engine.ts'

/** Starts the compiled speech process. What its engine says last, when it ends badly, goes into the log. */
export const startSpeechProcess = (script: string, log: Log): SpeechProcess => {
  // Sound travels as it is, not as text.
  const child = fork(script, { serialization: 'advanced', stdio: ['ignore', 'ignore', 'pipe', 'ipc'] })
  let said = ''
  child.stderr?.on('data', text => {
    said = `${said}${text}`.slice(-1000)
  })
  child.once('exit', code => {
    const detail = said.trim().split('\n').at(-1)
    if (code !== 0 && !child.killed && detail) log('warn', 'The speech engine reported a failure', { detail })
  })
  return child
}
