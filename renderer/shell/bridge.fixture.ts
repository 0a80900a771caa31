/*
 * Puts a scripted `window.orvanta` in place, so that renderer code runs in tests without a main
 * process. Calls answer with preset mocks, and requests are checked against the endpoint table
 * before they reach the test's own `api` mock. Subscriptions land in one map by event name, which
 * `tell` reads to send events and `listening` counts.
 */
import { act } from '@testing-library/react'
import { vi } from 'vitest'
import type { RendererApiRequest } from '../../shared/api-request.ts'
import { policyByPath } from '../../shared/endpoint-policy.ts'
import { businessRequests } from '../../shared/requests/index.ts'

/** What no main process would send on fails here too, whatever the test answers. */
const refuse = (request: RendererApiRequest): void => {
  const entry = policyByPath.get(request.path)
  if (!entry) throw new Error(`${request.path} is no endpoint`)
  // Only the throwing matters here, as what was read is dropped. A GET without params is read as
  // an empty object.
  businessRequests[entry.endpoint].asks.read(request.method === 'GET' ? (request.params ?? {}) : request.body)
}

type Listener = (payload?: unknown) => void

/** Puts a bridge into the page whose main process is the test itself. */
export const scriptBridge = ({ storeBuild = false } = {}) => {
  const listeners = new Map<string, Set<Listener>>()
  const on = (name: string) => (listener: Listener) => {
    // A set holds the same function once, so subscribing it twice still means one call per event,
    // and the first unsubscribing ends both.
    listeners.set(name, (listeners.get(name) ?? new Set()).add(listener))
    return () => void listeners.get(name)?.delete(listener)
  }
  const done = (answer?: unknown) => vi.fn<() => Promise<unknown>>(async () => answer)
  /** The names of events are those that a test gives to `tell`. */
  const bridge = {
    isDarwin: false,
    // Never settles: whoever waits for the configuration stays in the waiting state.
    config: () => new Promise(() => undefined),
    session: { restore: done(null), logout: done(), onUpdated: on('updated'), onExpired: on('expired') },
    qr: {},
    api: vi.fn<(request: RendererApiRequest) => Promise<unknown>>(async () => []),
    approvalInbox: { takeNavigation: done(null), onNavigate: on('approvals') },
    approvalManual: { onEvent: on('review') },
    backgroundAi: {
      status: done({ enabled: false, unsentAnswers: [] }),
      onStatus: on('background status'),
      takeNavigation: done(null),
      onNavigate: on('background'),
    },
    vynAi: { takeDocumentNavigation: done(null), onDocumentNavigate: on('document') },
    voiceShortcut: { pending: done(null), onRequested: on('voice') },
    communications: {},
    accountDeletion: { load: done() },
    vyn: { shifts: done() },
    realtime: { connect: done(), disconnect: done(), onStatus: on('status'), onEvent: on('event') },
    app: {
      canCheckForUpdates: !storeBuild,
      checkForUpdates: done(),
      installUpdate: done(),
      updateState: done({ status: 'none', currentVersion: '1.19.20' }),
      showAbout: done(),
      onUpdateState: on('update'),
      onShortcut: on('shortcut'),
      onShowShortcuts: on('help'),
    },
  }
  // The check stands outside the mock, so another implementation given to `bridge.api` doesn't
  // switch it off. A refused request rejects and isn't counted among the mock's calls.
  const api = async (request: RendererApiRequest) => {
    refuse(request)
    return bridge.api(request)
  }
  // Whatever a test adds to the bridge later is there too.
  Object.assign(window, { orvanta: Object.create(bridge, { api: { value: api } }) })
  /** Sends an event, or several at once. */
  const tell = (name: string, ...payloads: unknown[]) =>
    act(async () => {
      // Copied before the first payload: a listener that leaves meanwhile still gets the rest, and
      // one that joins meanwhile gets none of them.
      const present = [...(listeners.get(name) ?? [])]
      // Without a payload the listeners are still called, once, with undefined.
      for (const payload of payloads.length > 0 ? payloads : [undefined]) {
        for (const listener of present) listener(payload)
      }
    })
  const listening = () => [...listeners.values()].reduce((sum, { size }) => sum + size, 0)
  return { bridge, tell, listening }
}
