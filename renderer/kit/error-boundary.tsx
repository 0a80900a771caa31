import { CircleAlert, RefreshCw } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { Button } from './button.tsx'
import styles from './page-states.module.css'
import { StateView } from './page-states.tsx'
import { WindowControls } from './window-controls.tsx'

interface Props {
  /** "page" for a routed page inside the frame; absent around the whole UI. */
  variant?: 'page'
  /** A change clears the error, so that the next page never shows the last one's failure. */
  resetKey?: unknown
  onRecover?: () => void
  children: ReactNode
}

interface State {
  error: { message: string } | null
  resetKey: unknown
}

/** Shows what went wrong in place of a screen that fails while it draws. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = { error: null, resetKey: this.props.resetKey }

  static getDerivedStateFromError(failure: unknown): Partial<State> {
    return { error: { message: failure instanceof Error ? failure.message : String(failure ?? '') } }
  }

  static getDerivedStateFromProps(props: Props, state: State): Partial<State> | null {
    return Object.is(props.resetKey, state.resetKey) ? null : { error: null, resetKey: props.resetKey }
  }

  override componentDidCatch(failure: unknown, info: ErrorInfo) {
    // biome-ignore lint/suspicious/noConsole: the page's console is where a developer looks for this
    console.error('Orvanta renderer error', failure, info.componentStack)
  }

  override render() {
    const { error } = this.state
    if (!error) return this.props.children
    const page = this.props.variant === 'page'
    const recover = () => {
      if (!page) {
        window.location.reload()
        return
      }
      this.setState({ error: null })
      this.props.onRecover?.()
    }
    const view = (
      <StateView
        icon={CircleAlert}
        title={page ? 'This screen could not be shown' : 'Orvanta ran into a problem'}
        tone="error"
        role="alert"
        action={
          <Button variant="primary" icon={RefreshCw} onClick={recover}>
            {page ? 'Try this screen again' : 'Restart Orvanta'}
          </Button>
        }
      >
        {error.message || 'An unexpected error stopped this screen from loading.'}
      </StateView>
    )
    if (page) return view
    // Nothing else is left on the window to move or close it by.
    return (
      <>
        <header className={styles.bar} data-window-drag>
          <WindowControls />
        </header>
        {view}
      </>
    )
  }
}
