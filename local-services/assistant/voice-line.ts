// The socket on which the assistant speaks and listens. What a session says is its own matter (see approval-voice.ts);
// the line lets it in with the one ticket of its grant.

import { randomUUID } from 'node:crypto'
import type { RawData, WebSocket } from 'ws'
import { inSeconds, newSecret, timeText } from '../secrets.ts'

export const VOICE_PATH = '/vyn-ai/live-voice'
const TICKET_SECONDS = 60

/** Says a text with a voice: 16 bits a sample at 24,000 a second, the low byte first. */
export interface Voices {
  say(voice: string, text: string): Promise<Uint8Array>
}

export interface VoiceCaller {
  /** Bytes are speech, anything else is sent as JSON. */
  send(frame: object): void
  close(): void
}

export const BYTES_A_SECOND = 48_000

export const sendSpeech = (caller: VoiceCaller, speech: Uint8Array): void => {
  for (let at = 0; at < speech.length; at += BYTES_A_SECOND) caller.send(speech.subarray(at, at + BYTES_A_SECOND))
}

export interface VoiceSession {
  frame(frame: Record<string, unknown>): void
  audio(pcm: Uint8Array): void
  end(): void
}

type Begin = (caller: VoiceCaller, sessionId: string) => VoiceSession

const bytesOf = (data: RawData): Buffer =>
  Array.isArray(data) ? Buffer.concat(data) : data instanceof ArrayBuffer ? Buffer.from(data) : data

export class VoiceLine {
  private readonly tickets = new Map<string, { sessionId: string; expires: number; begin: Begin }>()

  constructor(private readonly posSite: string) {}

  /** What a grant says of its connection. */
  admit(begin: Begin) {
    const ticket = newSecret()
    const sessionId = randomUUID()
    const expires = inSeconds(TICKET_SECONDS)
    this.tickets.set(ticket, { sessionId, expires, begin })
    return {
      session_id: sessionId,
      ticket,
      expires_at: timeText(expires),
      websocket_url: `wss://${new URL(this.posSite).host}${VOICE_PATH}`,
    }
  }

  accept(client: WebSocket): void {
    let session: VoiceSession | null = null
    client.on('message', (data, isBinary) => {
      const bytes = bytesOf(data)
      if (isBinary) {
        session?.audio(new Uint8Array(bytes))
        return
      }
      const frame = JSON.parse(bytes.toString()) as Record<string, unknown>
      if (session) {
        session.frame(frame)
        return
      }
      const admitted = this.tickets.get(String(frame.ticket))
      this.tickets.delete(String(frame.ticket))
      if (frame.type !== 'session.start' || !admitted || admitted.expires <= Date.now()) {
        client.close(4401)
        return
      }
      const caller: VoiceCaller = {
        send: sent => client.send(sent instanceof Uint8Array ? sent : JSON.stringify(sent)),
        close: () => client.close(1000),
      }
      session = admitted.begin(caller, admitted.sessionId)
    })
    client.on('close', () => session?.end())
    client.on('error', () => client.terminate())
  }
}
