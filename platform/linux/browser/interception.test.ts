import { expect, it } from 'vitest'
import { intercept } from './interception.ts'
import type { Session } from './protocol.ts'
import { InterceptedScreens } from './screens.ts'

/** What becomes of a request for this address. */
const fate = async (url: string, resourceType: string, frameId = 'top'): Promise<string> => {
  let ask: (paused: object) => void = () => undefined
  const told = new Promise<string>(resolve => {
    const session = {
      on: (_: string, listener: typeof ask) => {
        ask = listener
      },
      tell: (method: string, details: { errorReason?: string }) => {
        // Enabling interception is no decision about a request, and would settle the promise too
        // early.
        if (method !== 'Fetch.enable') resolve(details.errorReason ?? method)
      },
    }
    const screens = new InterceptedScreens()
    screens.registerScheme('app')
    // An empty body will do, since only the command is looked at.
    screens.serve('app', async () => ({ status: 200, headers: {}, body: '' }))
    intercept({
      session: session as unknown as Session,
      frame: 'top',
      screens,
      network: { fetch, proxyFor: () => null },
      origin: () => 'http://localhost:5173',
      prepared: async () => undefined,
      // The closing slash ends the host name, so a longer host that begins the same way does not
      // match.
      mayNavigate: address => address.startsWith('https://bundle.orvanta/'),
      failed: () => undefined,
    })
  })
  ask({ requestId: '1', request: { url }, resourceType, frameId })
  return told
}

// Some rows differ only in the scheme: the same picture passes over https but not over http, while
// the script from localhost passes only over http, as in the origin above.
it.each([
  ['https://bundle.orvanta/main.js', 'Script', 'Fetch.fulfillRequest'],
  ['https://pictures.example.test/a.png', 'Image', 'Fetch.continueRequest'],
  ['http://pictures.example.test/a.png', 'Image', 'BlockedByClient'],
  ['https://example.test/a.js', 'Script', 'BlockedByClient'],
  ['https://bundle.orvanta.example.test/a.js', 'Script', 'BlockedByClient'],
  ['http://localhost:5173/a.js', 'Script', 'Fetch.continueRequest'],
  ['https://localhost:5173/a.js', 'Script', 'BlockedByClient'],
  ['https://example.test/', 'Document', 'Aborted'],
  ['https://bundle.orvanta/', 'Document', 'Fetch.fulfillRequest'],
])('decides about %s as %s: %s', async (url, type, outcome) => {
  expect(await fate(url, type)).toBe(outcome)
})

it('lets no frame inside the page load another site', async () => {
  // In the top frame this same document ends as Aborted; only the frame differs here.
  expect(await fate('https://example.test/', 'Document', 'inner')).toBe('BlockedByClient')
})
