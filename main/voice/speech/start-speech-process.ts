import { fork } from 'node:child_process'
import { fields } from '../../../shared/plain-checks.ts'
import type { Log } from '../../core/index.ts'
import type { SoundPiece, VoiceWorkerReply } from '../../voice-worker/index.ts'
import type { SpeechProcess } from './voice-engine.ts'

/** Puts the sound that came ahead back into its answer; null while there is more to come. */
const joinSound = () => {
  const sounds = new Map<number, Float32Array>()
  return (message: VoiceWorkerReply | SoundPiece): VoiceWorkerReply | null => {
    if ('type' in message) return message
    const samples = sounds.get(message.id)
    if ('piece' in message) {
      // Not cleared, which would take as long as all the pieces do: they fill it.
      const all = samples ?? new Float32Array(Buffer.allocUnsafeSlow(4 * message.total).buffer)
      all.set(message.piece, message.at)
      sounds.set(message.id, all)
      return null
    }
    sounds.delete(message.id)
    return samples && message.ok ? { ...message, result: { ...fields(message.result), samples } } : message
  }
}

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
  const hear = joinSound()
  return {
    send: request => child.send(request),
    kill: () => child.kill(),
    on(event: string, listener: (...values: never[]) => void) {
      if (event !== 'message') return child.on(event, listener as (...values: unknown[]) => void)
      return child.on(event, message => {
        const reply = hear(message as VoiceWorkerReply | SoundPiece)
        if (reply) (listener as (reply: VoiceWorkerReply) => void)(reply)
      })
    },
  }
}
