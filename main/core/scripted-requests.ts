/*
 * Keeps the registered handlers in a map by key, so that a test can run `read` and `act` without a
 * window or channel.
 */
import type { Sender } from '../../platform/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import type { Gets } from '../../shared/messages.ts'
import type { Requests } from './requests.ts'

/** For tests of the handlers that a feature registers: `ask` takes the part of the page. */
export const scriptedRequests = (from: Partial<Sender> = {}) => {
  const handlers = new Map<RequestKey, (value: unknown) => unknown>()
  const requests: Requests = {
    handle(key, read, act) {
      // The handler's options are not looked at, so neither the frame nor a key press is checked
      // here.
      handlers.set(key, value => act(read(value), from as Sender))
      return () => handlers.delete(key)
    },
    listen: () => () => {},
  }
  // Being async, it turns a failure thrown by `read` into a rejection.
  const ask = async <K extends RequestKey>(key: K, value?: unknown): Promise<Gets<K>> => {
    const handler = handlers.get(key)
    if (!handler) throw new Error(`Nobody handles ${key}`)
    return (await handler(value)) as Gets<K>
  }
  return { ask, requests }
}
