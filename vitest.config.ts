import './scripts/place.mjs'
import { defineConfig } from 'vitest/config'

/** Generous, since a busy machine is slow and a test that hangs is rare. */
const testTimeout = 20_000
const skipped = ['node_modules/**', 'dist/**', '.cache/**']
const setupFiles = ['scripts/patience.mjs']

// Unit tests. Those of components get a document; the running application is tested by vitest.e2e.config.ts.
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          include: ['**/*.test.{ts,mjs}'],
          exclude: skipped,
          environment: 'node',
          setupFiles,
          testTimeout,
        },
      },
      {
        test: {
          name: 'screens',
          include: ['renderer/**/*.test.tsx'],
          exclude: skipped,
          environment: 'jsdom',
          setupFiles,
          testTimeout,
        },
      },
    ],
  },
})
