/*
 * Draws the form for a two-factor code and keeps no state of its own. What is typed goes to the
 * flow and comes back through the state, and the buttons call the flow, which does the checks and
 * the requests. Once the time is up, the field, the choice of method, resending and submitting are
 * switched off, so that only the ways back to sign-in remain.
 */
import { ArrowLeft, Lock } from 'lucide-react'
import type { FormEvent } from 'react'
import type { TwoFactorChallenge } from '../../shared/session.ts'
import { Button, Notice } from '../kit/index.ts'
import { FloatingField, Heading } from './form-parts.tsx'
import styles from './login-page.module.css'
import type { SignInFlow, SignInState } from './sign-in-flow.ts'
import { countdown, maskedTarget, twoFactorLabels } from './target-mask.ts'

/** The second step of a password sign-in: a code from a device or a mailbox that only its owner has. */
export const VerificationScreen = ({
  flow,
  state,
  challenge,
}: {
  flow: SignInFlow
  state: SignInState
  challenge: TwoFactorChallenge
}) => {
  const { busy } = state
  // Read from the flow, not from the props, so the countdown moves only because the flow's clock
  // publishes a change each second and the page draws again.
  const left = flow.secondsLeft()
  // The seconds are rounded up: with 400 ms left the page still shows 0:01, and it counts as
  // expired only at 0.
  const expired = left === 0
  // Stays undefined when the current method is not in the list or has no target; the brackets in
  // the heading are then left out.
  const target = challenge.methods.find(({ id }) => id === challenge.method)?.target
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew. The promise
    // needs no handler here, because the flow turns a failed request into state.error.
    event.preventDefault()
    void flow.verifyTwoFactor()
  }
  const leave = () => void flow.cancelTwoFactor()
  return (
    <form className={styles.form} onSubmit={submit} noValidate>
      <Button variant="text" icon={ArrowLeft} className={styles.back} disabled={busy} onClick={leave}>
        Back to sign in
      </Button>
      <Heading title="Verify it's you">
        Enter the code from {twoFactorLabels[challenge.method].toLowerCase()}
        {target && ` (${maskedTarget(challenge.method, target)})`}.
      </Heading>
      {challenge.methods.length > 1 && (
        <div className={styles.methodChoice} role="group" aria-label="Verification method">
          {challenge.methods.map(({ id, target }) => (
            <Button
              key={id}
              size="small"
              aria-pressed={id === challenge.method}
              disabled={busy || expired || id === challenge.method}
              onClick={() => void flow.resendTwoFactor(id)}
            >
              {twoFactorLabels[id]}
              {target && ` · ${maskedTarget(id, target)}`}
            </Button>
          ))}
        </div>
      )}
      <FloatingField
        label="Verification code"
        autoFocus
        autoComplete="one-time-code"
        inputMode="numeric"
        maxLength={32}
        value={state.verificationCode}
        disabled={busy || expired}
        onChange={event => flow.edit({ verificationCode: event.target.value })}
      />
      {expired ? (
        // It switches off what had the focus.
        <p key="expired" role="alert" className={styles.expiry}>
          Verification code expired
        </p>
      ) : (
        <p className={styles.expiry}>Code expires in {countdown(left)}</p>
      )}
      {state.verificationNotice && <Notice tone="success">{state.verificationNotice}</Notice>}
      {state.error && <Notice tone="danger">{state.error}</Notice>}
      <Button type="submit" variant="primary" size="large" wide icon={Lock} loading={busy} disabled={expired}>
        Verify code
      </Button>
      {challenge.method !== 'authenticator' && (
        <Button
          size="large"
          wide
          disabled={busy || expired}
          onClick={() => void flow.resendTwoFactor(challenge.method)}
        >
          Resend code
        </Button>
      )}
      <Button variant="text" disabled={busy} onClick={leave}>
        Cancel verification
      </Button>
    </form>
  )
}
