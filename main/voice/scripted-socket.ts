// For tests: the voice service's end of a connection.

import type { OpenVoiceSocket } from './relay/index.ts'

type Listener = Parameters<OpenVoiceSocket>[1]

export class ScriptedVoiceSocket {
  /** Frames as records, audio as its length. */
  readonly sent: unknown[] = []
  backlog = 0
  isOpen = false
  url = ''
  private listener: Listener | null = null

  readonly open: OpenVoiceSocket = (url, listener) => {
    this.url = url
    this.listener = listener
    return this
  }

  /** The connection stands. */
  join(): void {
    this.isOpen = true
    this.listener?.opened()
  }

  say(frame: unknown): void {
    this.listener?.frame(frame)
  }

  play(bytes: number): void {
    this.listener?.audio(new Uint8Array(bytes))
  }

  breakOff(): void {
    this.listener?.closed()
  }

  send(frame: object): void {
    this.sent.push(frame instanceof Uint8Array ? frame.length : frame)
  }

  close(): void {
    this.isOpen = false
    this.listener = null
  }
}
