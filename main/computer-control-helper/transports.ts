/*
 * Carries requests in and replies out, either over the channel Node opens to a parent process or
 * as lines of JSON on two streams. Both ways drop messages that are not records with a numeric id;
 * the other fields reach the listener unchecked.
 */
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { isRecord } from '../../shared/plain-checks.ts'
import type { HelperReply, HelperRequest } from './protocol.ts'

export interface Transport {
  post(reply: HelperReply): void
  onMessage(listener: (request: HelperRequest) => void): void
}

const isRequest = (value: unknown): value is HelperRequest => isRecord(value) && typeof value.id === 'number'

/** For a process that the application has started. */
export const parentPortTransport = (port: NodeJS.Process): Transport => ({
  post: reply => {
    // The parent may have gone already, and sending on a closed channel is an error.
    if (port.connected) port.send?.(reply)
  },
  onMessage: listener => {
    port.on('message', message => {
      if (isRequest(message)) listener(message)
    })
  },
})

/** For anyone else: one JSON text on each line. */
export const stdioTransport = (input: Readable, output: Writable): Transport => {
  // JSON escapes line breaks inside strings, so a reply stays on one line.
  const post = (reply: HelperReply) => void output.write(`${JSON.stringify(reply)}\n`)
  return {
    post,
    onMessage: listener => {
      createInterface({ input }).on('line', line => {
        if (line.trim() === '') return
        try {
          const message: unknown = JSON.parse(line)
          if (isRequest(message)) listener(message)
        } catch {
          post({ id: 0, type: 'fault', message: 'Bad JSON request.' })
        }
      })
    },
  }
}
