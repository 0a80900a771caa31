/*
 * Draws the sign-in page and picks its screen from the state of one SignInFlow: a waiting text
 * until the configuration is there, then code verification, the QR code or the credential form, in
 * that order of precedence. The screens hold no sign-in state; they call the flow, the flow
 * publishes a new state, and the page draws again. Around this sits a hook that hands the keyboard
 * focus back after a busy spell, when the control in use was disabled or removed.
 */
import { Apple, ArrowLeft, Building2, Eye, EyeOff, Lock, QrCode } from 'lucide-react'
import {
  type FormEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import { VYN_ENTERPRISE_DOMAIN } from '../../shared/enterprise-workspace.ts'
import type { RendererSession } from '../../shared/session.ts'
import { settings } from '../../shared/settings.ts'
import {
  Button,
  classes,
  LinkButton,
  Logo,
  Notice,
  PageTitle,
  PlainIconButton,
  Spinner,
  WindowControls,
} from '../kit/index.ts'
import { FloatingField, Heading } from './form-parts.tsx'
import { GoogleIcon } from './google-icon.tsx'
import styles from './login-page.module.css'
import { type SignInBridge, SignInFlow, type SignInState } from './sign-in-flow.ts'
import { VerificationScreen } from './verification-screen.tsx'

const makerDomain = settings.makerSite.replace(/^https:\/\/(www\.)?/, '')

/** The screen of everyone who isn't signed in. */
export const LoginPage = ({
  bridge,
  config = bridge.config,
  notice,
  onAuthenticated,
}: {
  bridge: SignInBridge & Pick<OrvantaBridge, 'isDarwin'>
  /**
   * Lets the parent supply the configuration call in place of the bridge's own.
   */
  config?: SignInBridge['config']
  /** What went wrong before this page was shown. */
  notice?: { tone: 'warning' | 'danger'; text: string; action?: ReactNode }
  onAuthenticated: (session: RendererSession) => void
}) => {
  // The initializer runs once, so one flow lasts as long as the page. A config or onAuthenticated
  // that changes in a later render doesn't reach it.
  const [flow] = useState(() => new SignInFlow({ ...bridge, config }, onAuthenticated))
  // Both functions are passed without their object, so they must not depend on how they are
  // called. The current state must also stay the same object until something changes, or React
  // would keep rendering.
  const state = useSyncExternalStore(flow.subscribe, flow.current)
  // An answer that is there already comes before the first picture.
  useLayoutEffect(() => flow.open(), [flow])
  // The ref goes on the main element, which stays mounted while the screens inside it change. That
  // lets one listener serve them all.
  const column = useFocusBack(state.busy)

  return (
    <div className={classes(styles.page, bridge.isDarwin && styles.darwin)}>
      <header className={styles.titleBar} data-window-drag>
        <WindowControls />
      </header>
      <main ref={column} className={styles.column}>
        <Logo />
        {notice && (
          <div className={styles.notice}>
            <Notice tone={notice.tone} action={notice.action}>
              {notice.text}
            </Notice>
          </div>
        )}
        {!state.configReady ? (
          <div role="status" className={styles.preparing}>
            <h1>Preparing sign in…</h1>
            <p>Loading secure sign-in options.</p>
          </div>
        ) : state.twoFactorChallenge ? (
          <VerificationScreen flow={flow} state={state} challenge={state.twoFactorChallenge} />
        ) : state.mode === 'qr' ? (
          <QrScreen flow={flow} state={state} />
        ) : (
          <CredentialForm key={state.mode} flow={flow} state={state} />
        )}
      </main>
      <footer className={styles.rights}>
        © {new Date().getFullYear()} {settings.makerName}. All rights reserved.
      </footer>
    </div>
  )
}

/** What was in use is disabled while the page is busy and loses the focus; afterwards the keyboard goes on from there. */
const useFocusBack = (busy: boolean) => {
  // The area that is watched for focus and searched for a field to go on with.
  const place = useRef<HTMLElement>(null)
  // The element that last had the focus. It may have been disabled or taken off the page since, so
  // it is checked before use.
  const last = useRef<HTMLElement | null>(null)
  useEffect(() => {
    // Listens for focusin because it bubbles up from the fields, which focus doesn't.
    const remember = ({ target }: FocusEvent) => {
      last.current = target as HTMLElement
    }
    // Kept in a variable so that the cleanup removes the listener from the same element, even if
    // the ref has been emptied by then.
    const element = place.current
    element?.addEventListener('focusin', remember)
    return () => element?.removeEventListener('focusin', remember)
  }, [])
  // Runs when busy changes. After a wrong password the password field is enabled again and gets
  // the focus back; if the code screen has replaced the form, that field is gone and the first
  // enabled input in the column gets it.
  useEffect(() => {
    // A focused element that is removed leaves the body active; one that is disabled may stay the
    // active element. Both count as lost.
    const lost = document.activeElement === document.body || document.activeElement?.matches(':disabled')
    // Stops while still busy, when nobody has focused anything yet, and when the focus is on a
    // working control, so that it isn't pulled away from where the person has moved it.
    if (busy || !lost || !last.current) return
    const usable = last.current.isConnected && !last.current.matches(':disabled')
    // A screen without an enabled input gives null here, and the focus is left alone.
    const next = usable ? last.current : place.current?.querySelector<HTMLElement>('input:enabled')
    next?.focus()
  }, [busy])
  return place
}

/**
 * Serves both credential modes. The page gives it the mode as its key, so a change of mode mounts
 * it anew and autoFocus puts the cursor in the user name again. The typed values outlast this
 * because they live in the flow.
 */
const CredentialForm = ({ flow, state }: { flow: SignInFlow; state: SignInState }) => {
  const { busy, authProviders } = state
  // Mode vyn shows the password link, the provider buttons and the terms. The other mode shows the
  // site field, and a way back if vyn is offered.
  const pos = state.mode === 'vyn'
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page again. Its own field
    // checks are off through noValidate, so an empty field is reported by the flow as state.error.
    event.preventDefault()
    // Not awaited, since the outcome comes back as a new state.
    void flow.login()
  }
  return (
    <>
      <PageTitle className={styles.quiet}>Sign in</PageTitle>
      <form className={styles.form} onSubmit={submit} noValidate>
        <FloatingField
          label="Email or username"
          placeholder={pos ? 'you@yourbusiness.com' : 'you@yourcompany.com'}
          autoComplete="username"
          autoCapitalize="off"
          spellCheck={false}
          autoFocus
          value={state.username}
          disabled={busy}
          onChange={event => flow.edit({ username: event.target.value })}
        />
        <FloatingField
          label="Password"
          quietLabel
          placeholder="Password"
          type={state.showPassword ? 'text' : 'password'}
          autoComplete="current-password"
          value={state.password}
          disabled={busy}
          onChange={event => flow.edit({ password: event.target.value })}
          after={
            <PlainIconButton
              label={state.showPassword ? 'Hide password' : 'Show password'}
              icon={state.showPassword ? EyeOff : Eye}
              disabled={busy}
              onClick={() => flow.edit({ showPassword: !state.showPassword })}
            />
          }
        />
        {pos ? (
          <LinkButton className={styles.forgot} href={`${state.vynSite}/forgot-password`}>
            Forgot Password?
          </LinkButton>
        ) : (
          <FloatingField
            label="Vyn Enterprise site"
            placeholder="yourbusiness"
            inputMode="url"
            autoCapitalize="off"
            autoCorrect="off"
            autoComplete="off"
            spellCheck={false}
            value={state.siteUrl}
            disabled={busy}
            onChange={event => flow.edit({ siteUrl: event.target.value })}
            after={
              <span className={styles.domain} aria-hidden="true">
                .{VYN_ENTERPRISE_DOMAIN}
              </span>
            }
          />
        )}
        {state.error && <Notice tone="danger">{state.error}</Notice>}
        <Button type="submit" variant="primary" size="large" wide icon={Lock} loading={busy}>
          Sign in
        </Button>
      </form>
      {pos ? (
        <>
          <div className={styles.divider}>OR</div>
          <div className={styles.methods}>
            {authProviders.google && (
              <Method icon={<GoogleIcon />} disabled={busy} onClick={() => void flow.oauth('google')}>
                Sign in with Google
              </Method>
            )}
            {authProviders.vyn && authProviders.qr && (
              <Method icon={<QrCode />} disabled={busy} onClick={() => void flow.beginQr()}>
                Sign in with QR code
              </Method>
            )}
            {authProviders.apple && (
              <Method icon={<Apple />} disabled={busy} onClick={() => void flow.oauth('apple')}>
                Sign in with Apple
              </Method>
            )}
            <Method icon={<Building2 />} disabled={busy} onClick={() => flow.selectCredentialMode('erpnext')}>
              Log in to Vyn Enterprise
            </Method>
          </div>
          <p className={styles.terms}>
            By selecting an enabled Vyn sign-in option, you agree to our{' '}
            <LinkButton href={`${state.vynSite}/terms`}>Terms</LinkButton> and have read and acknowledged our{' '}
            <LinkButton href={`${state.vynSite}/privacy-policy`}>Global privacy statement</LinkButton>.
          </p>
          <p className={styles.account}>
            {state.accountCreationOffered ? (
              <>
                New to Orvanta? <LinkButton href={`${state.vynSite}/signup`}>Sign Up here</LinkButton>
              </>
            ) : (
              `Accounts are created by your business on ${makerDomain}.`
            )}
          </p>
        </>
      ) : (
        authProviders.vyn && (
          <p className={styles.account}>
            Using Vyn POS?{' '}
            <Button variant="text" disabled={busy} onClick={() => flow.selectCredentialMode('vyn')}>
              Log in here
            </Button>
          </p>
        )
      )}
    </>
  )
}

/**
 * Shows the pairing code and how far the approval has come. Until the challenge arrives there is
 * no image and a spinner takes its place. While reconnecting, the image stays but is dimmed, and
 * that message goes before the one about completing.
 */
const QrScreen = ({ flow, state }: { flow: SignInFlow; state: SignInState }) => {
  const { challenge, qrFinalizing, error } = state
  const reconnecting = challenge?.status === 'reconnecting'
  // Shared by the back and cancel buttons. Both are disabled during finalizing, so the person
  // can't leave halfway through completing the sign-in.
  const leave = () => void flow.cancelQr()
  return (
    <section className={styles.form}>
      <Button variant="text" icon={ArrowLeft} className={styles.back} disabled={qrFinalizing} onClick={leave}>
        Back to sign in
      </Button>
      <Heading title="Scan to sign in" arrive>
        Open Vyn POS, choose QR sign-in, then scan and approve this device.
      </Heading>
      <div className={classes(styles.qr, reconnecting && styles.dimmed)}>
        {challenge?.qrImage ? (
          <img src={challenge.qrImage} alt="Orvanta secure pairing QR code" width={208} height={208} />
        ) : (
          <Spinner size={24} />
        )}
      </div>
      <p className={styles.waiting} role="status">
        <span className={styles.dot} aria-hidden="true" />
        {reconnecting
          ? 'Reconnecting to Vyn POS…'
          : qrFinalizing
            ? 'Completing secure sign-in…'
            : 'Waiting for approval in Vyn POS'}
      </p>
      {error && <Notice tone="danger">{error}</Notice>}
      <Button size="large" wide disabled={qrFinalizing} onClick={leave}>
        Cancel QR login
      </Button>
    </section>
  )
}

/**
 * A wide button for another way to sign in. Its icon is hidden from screen readers, so the
 * children must hold text that names the button.
 */
const Method = ({
  icon,
  disabled,
  onClick,
  children,
}: {
  icon: ReactNode
  disabled: boolean
  onClick: () => void
  children: ReactNode
}) => (
  <Button wide className={styles.method} disabled={disabled} onClick={onClick}>
    <span className={styles.methodIcon} aria-hidden="true">
      {icon}
    </span>
    {children}
  </Button>
)
