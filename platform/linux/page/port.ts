/*
 * Carries packed messages between the page and the application, and builds on them the shell for
 * the bridge, the microphone's requests and the port that the application calls. A small message
 * leaves as text; any other is kept as a blob under a number, and only that number is spoken until
 * the port hands the blob out. Answers find their request by id, events their listeners by
 * channel.
 */
import { failureOf } from '../../../shared/failures.ts'
import { freeze } from '../../freeze.ts'
import type { PageShell } from '../../page.ts'
import { fromBlock, pack, toBlock, unpack } from '../../wire.ts'
import { type FromPage, LARGEST_TEXT, type PagePort, type PageSettings, type ToPage } from '../page-protocol.ts'

type Send = (message: FromPage) => void

export interface Microphone {
  /** Resolves once the page may listen; rejects when it may not. */
  ask(): Promise<void>
  close(): void
}

export const connect = (speak: (message: string) => void, settings: PageSettings) => {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(failure: Error): void }>()
  const listeners = new Map<string, Set<(...payload: unknown[]) => void>>()
  const offered = new Map<number, unknown>()
  const files = document.createElement('input')
  files.type = 'file'
  let lastId = 0

  const send: Send = message => {
    const packed = pack(message)
    // Anything with blocks or too long a text is only announced: blob 7 of 90000 bytes is spoken
    // as "#7 90000".
    if (packed.blocks.length === 0 && packed.text.length <= LARGEST_TEXT) return speak(packed.text)
    const blob = new Blob(toBlock(packed) as Uint8Array<ArrayBuffer>[])
    offered.set(++lastId, blob)
    speak(`#${lastId} ${blob.size}`)
  }

  const ask = (message: (id: number) => FromPage): Promise<unknown> =>
    new Promise((resolve, reject) => {
      // Requests and blobs draw on one counter, so a request's id never collides with a blob's
      // among the offered values.
      const id = ++lastId
      send(message(id))
      // Comes after sending: if that throws, the promise rejects and no entry stays behind.
      waiting.set(id, { resolve, reject })
    })

  const deliver = (message: ToPage): void => {
    if (message[0] === 'event') {
      const [, channel, ...payload] = message
      // Goes through a copy, so a listener that stops or adds others doesn't change this round.
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        try {
          listener(...payload)
        } catch (failure) {
          // The page's own fault: it is told like any other, and the other listeners still hear.
          reportError(failure)
        }
      }
      return
    }
    const [, id, value] = message
    const asked = waiting.get(id)
    waiting.delete(id)
    if (message[0] === 'answer') asked?.resolve(value)
    else asked?.reject(failureOf(message[2], message[3]))
  }

  // Messages are delivered in the order sent: small ones wait for a large one that is still being read.
  let reading: Promise<void> | null = null
  const receive: PagePort['receive'] = text => {
    if (text !== null && !reading) {
      deliver(unpack(text) as ToPage)
      return
    }
    // The file is picked now, not after the wait, so a later one in the same input can't take its
    // place.
    const content = text === null ? files.files?.[0]?.arrayBuffer() : text
    const before = reading
    const done = (async () => {
      // An earlier message that failed doesn't hold up this one.
      await before?.catch(() => undefined)
      const arrived = await content
      if (arrived === undefined) throw new Error('The message has no content')
      deliver((typeof arrived === 'string' ? unpack(arrived) : fromBlock(new Uint8Array(arrived))) as ToPage)
    })()
    reading = done
    const settle = () => {
      // Only the latest in the chain clears it; an earlier one that ends leaves later ones waiting
      // in order.
      if (reading === done) reading = null
    }
    done.then(settle, settle)
    return done
  }

  const port: PagePort = {
    receive,
    take(id) {
      // Each value is handed out once and then let go.
      const value = offered.get(id)
      offered.delete(id)
      return value
    },
  }

  const shell: PageShell = {
    os: settings.os,
    storeBuild: settings.storeBuild,
    request: (channel, ...value) => ask(id => ['request', id, channel, ...value]),
    signal: (channel, value) => send(['signal', channel, value]),
    listen(channel, listener) {
      // A wrapper of its own lets the same function listen twice, and each stop ends just one of
      // the two.
      const entry = (...payload: unknown[]) => listener(...payload)
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(entry))
      return () => {
        all.delete(entry)
      }
    },
    async pathsOf(dropped) {
      if (dropped.length === 0) return []
      return (await ask(id => {
        // Offered under the request's own id before it is sent, so the files are there when the
        // application hears of it.
        offered.set(id, [...dropped])
        return ['paths', id, dropped.length]
      })) as string[]
    },
    expose(name, value) {
      freeze(value)
      Object.defineProperty(globalThis, name, { value, enumerable: true, writable: false, configurable: false })
    },
  }
  const microphone: Microphone = {
    ask: async () => void (await ask(id => ['microphone', id])),
    close: () => send(['microphoneClosed']),
  }
  return { port, files, microphone, shell }
}
