import '@fontsource-variable/ibm-plex-sans'
import './styles/tokens.css'
import './styles/base.css'
import { QueryClientProvider } from '@tanstack/react-query'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { ErrorBoundary } from './kit/index.ts'
import { App } from './shell/app.tsx'
import { queryClient } from './shell/index.ts'
import { MissingMountPoint } from './shell/state-screens.tsx'

// Most starts without a session need it at once; it is read while the main process looks for one.
import('./session/index.ts').catch(() => undefined)

const place = document.getElementById('root')
if (place) {
  createRoot(place).render(
    <StrictMode>
      <ErrorBoundary>
        <QueryClientProvider client={queryClient}>
          <App />
        </QueryClientProvider>
      </ErrorBoundary>
    </StrictMode>,
  )
} else {
  createRoot(document.body).render(<MissingMountPoint />)
}
