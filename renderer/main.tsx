import { earlyRestore } from './early-restore.ts' // First, so that it runs before all that follows.
import './early-sign-in.ts'
import '@fontsource-variable/ibm-plex-sans'
import './styles/tokens.css'
import './styles/base.css'
import { QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App, LoginPage } from './app/app.tsx'
import { MissingMountPoint } from './app/state-screens.tsx'
import { ErrorBoundary } from './kit/index.ts'
import { queryClient } from './shell/index.ts'

// A start without a session needs only these, and has them almost at once: then nothing flashes up before the sign-in
// page. A stored session takes longer, and the splash shows that something happens.
const BRIEFLY = 50
const signInPage = Promise.allSettled([earlyRestore?.answer, LoginPage.preload()])
const soon = Promise.race([signInPage, new Promise(resolve => setTimeout(resolve, BRIEFLY))])

const draw = () => {
  const place = document.getElementById('root')
  if (place) {
    createRoot(place).render(
      <StrictMode>
        <LucideProvider size={16} strokeWidth={1.75}>
          <ErrorBoundary>
            <QueryClientProvider client={queryClient}>
              <App earlyRestore={earlyRestore?.take} />
            </QueryClientProvider>
          </ErrorBoundary>
        </LucideProvider>
      </StrictMode>,
    )
  } else {
    createRoot(document.body).render(<MissingMountPoint />)
  }
}

void soon.then(draw)
