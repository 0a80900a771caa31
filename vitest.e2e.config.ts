import './scripts/place.mjs'
import { defineConfig } from 'vitest/config'

// Tests that need a display, a window manager, a session bus and a keyring. `npm test` provides them; for a single
// file: `npm run e2e -- FILE`.
export default defineConfig({
  test: {
    include: ['e2e/**/*.e2e.ts', 'platform/**/*.e2e.ts'],
    environment: 'node',
    setupFiles: ['scripts/patience.mjs'],
    testTimeout: 90_000,
    hookTimeout: 60_000,
    // Windows of several applications would take the focus from each other.
    fileParallelism: false,
  },
})
