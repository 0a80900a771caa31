// Set up for every test: how long one waits for what it will see. The libraries' own single second is over before a busy
// machine has drawn a page.
import { vi } from 'vitest'

const PATIENCE = 10_000

vi.setConfig({ expect: { poll: { timeout: PATIENCE } } })
const { waitFor, waitUntil } = vi
vi.waitFor = (ask, options = PATIENCE) => waitFor(ask, options)
vi.waitUntil = (ask, options = PATIENCE) => waitUntil(ask, options)

if (typeof document !== 'undefined') {
  const { configure } = await import('@testing-library/react')
  configure({ asyncUtilTimeout: PATIENCE })
}
