import { defineConfig } from 'vite'

// The screens. The build takes it from here, and `npx vite` serves them while they are worked on.
export default defineConfig({
  root: 'renderer',
  build: {
    target: 'chrome130',
    outDir: '../dist/renderer',
    // The page's policy takes fonts and scripts from its own origin only, so nothing is folded into data addresses.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      // An index.ts only passes on: a screen loads what it takes from there, not all that stands there.
      treeshake: { moduleSideEffects: [{ test: /\/renderer\/.*\/index\.ts$/, sideEffects: false }] },
      // Libraries mark modules for a server that doesn't exist here.
      checks: { moduleLevelDirective: false },
    },
  },
})
