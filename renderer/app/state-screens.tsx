// What fills the window when there is no page to show.

import { Power, RefreshCw, ShieldCheck } from 'lucide-react'
import { type ReactNode, useLayoutEffect } from 'react'
import { Button, Logo, PageTitle, ProgressBar, WindowControls } from '../kit/index.ts'
import { navigate } from '../shell/index.ts'
import styles from './state-screens.module.css'

/** Fills the window, whose own buttons and moving area it brings along. */
export const StateScreen = ({ children }: { children: ReactNode }) => (
  <div className={styles.screen}>
    <header className={styles.bar} data-window-drag>
      <WindowControls />
    </header>
    <main>{children}</main>
  </div>
)

/**
 * The logo and what stands below it, without the window's frame, so that NoReleasedWorkspace can
 * use it alone.
 */
const Content = ({ children }: { children: ReactNode }) => (
  <section className={styles.content}>
    <Logo />
    {children}
  </section>
)

/**
 * Takes a plain string because the same words serve twice, as the bar's label and as the visible
 * status. The value is null as no share of the work is known.
 */
const Progress = ({ children }: { children: string }) => (
  <StateScreen>
    <Content>
      <div className={styles.progress}>
        <ProgressBar value={null} thin label={children} />
      </div>
      <p role="status">{children}</p>
    </Content>
  </StateScreen>
)

/**
 * Also what RouteRedirect draws while it navigates.
 */
export const Splash = () => <Progress>Connecting your business…</Progress>

/** The servers are told of the sign-out, which takes a while when they cannot be reached. */
export const SigningOut = () => <Progress>Signing out…</Progress>

/**
 * The reason stands inside the alert, any button outside it, so only the message is announced as
 * one.
 */
const CannotStart = ({ reason, children }: { reason: string; children?: ReactNode }) => (
  <StateScreen>
    <Content>
      <div role="alert">
        <h1>Orvanta could not start</h1>
        <p>{reason}</p>
      </div>
      {children}
    </Content>
  </StateScreen>
)

export const BridgeUnavailable = () => (
  <CannotStart reason="The desktop bridge did not load, so Orvanta cannot reach your business securely. Restart the app, and reinstall it if this keeps happening.">
    <Button variant="primary" icon={RefreshCw} onClick={() => window.location.reload()}>
      Restart Orvanta
    </Button>
  </CannotStart>
)

/**
 * Gives no children, so this screen has no button.
 */
export const MissingMountPoint = () => <CannotStart reason="The application shell is missing its mount point." />

interface NoReleasedWorkspaceProps {
  fullName: string
  onLogout: () => void
  /**
   * Counts as false when left out, and the button for approvals is then missing.
   */
  nativeApprovals?: boolean
}

/**
 * Unlike the other screens here it isn't wrapped in StateScreen, so it brings no window controls
 * or moving area; whatever shows it has to provide them. The approvals are offered separately
 * because rightsOf grants them by backend, so an account may have them and no other area.
 */
export const NoReleasedWorkspace = ({ fullName, onLogout, nativeApprovals = false }: NoReleasedWorkspaceProps) => (
  <Content>
    <p>Signed in as {fullName}</p>
    <div>
      <PageTitle>No released workspace is available</PageTitle>
      <p>
        Your account can sign in, but it does not currently have access to a released Orvanta workspace. Ask an
        administrator to update your read permissions.
      </p>
    </div>
    <div className={styles.actions}>
      {nativeApprovals && (
        <Button icon={ShieldCheck} onClick={() => navigate('/native-approvals')}>
          Native approvals
        </Button>
      )}
      <Button variant="primary" icon={Power} onClick={onLogout}>
        Log out
      </Button>
    </div>
  </Content>
)

/** Takes the place of the page in the history, usually before the splash is ever painted. */
export const RouteRedirect = ({ to }: { to: string }) => {
  // A layout effect runs before the browser paints. Replacing the entry matters for going back:
  // were the old path kept in the history, returning to it would only redirect again.
  useLayoutEffect(() => navigate(to, { replace: true }), [to])
  // Seen only if the new page isn't there by the first paint.
  return <Splash />
}
