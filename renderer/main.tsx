import { earlyConfig, earlyRestore } from './early-requests.ts' // First, so that it runs before all that follows.
import '@fontsource-variable/ibm-plex-sans'
import './styles/tokens.css'
import './styles/base.css'
import { QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { App } from './app/app.tsx'
import { MissingMountPoint } from './app/state-screens.tsx'
import { ErrorBoundary } from './kit/index.ts'
import { queryClient } from './shell/index.ts'

/** `public/font.js` has asked for the font. `document.fonts.ready` would have the page laid out here and now. */
const fontLoaded = () =>
  document.fonts.status === 'loaded' ||
  new Promise(done => document.fonts.addEventListener('loadingdone', done, { once: true }))

// A start without a session needs only these, and has them almost at once: then nothing flashes up before the sign-in
// page. A stored session takes longer, and the splash shows that something happens.
const BRIEFLY = 50
const firstScreen = Promise.allSettled([earlyRestore?.answer, earlyConfig?.answer, fontLoaded()])
const soon = Promise.race([firstScreen, new Promise(resolve => setTimeout(resolve, BRIEFLY))])

const draw = () => {
  const place = document.getElementById('root')
  const root = createRoot(place ?? document.body)
  // At once and with all its effects: the answers that are there already come before the first picture.
  flushSync(() =>
    root.render(
      place ? (
        <StrictMode>
          <LucideProvider size={16} strokeWidth={1.75}>
            <ErrorBoundary>
              <QueryClientProvider client={queryClient}>
                <App restore={earlyRestore?.take} config={earlyConfig?.take} />
              </QueryClientProvider>
            </ErrorBoundary>
          </LucideProvider>
        </StrictMode>
      ) : (
        <MissingMountPoint />
      ),
    ),
  )
}

void soon.then(draw)
