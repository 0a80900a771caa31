/*
 * Leads the user from the loaded policy to a deletion request in a dialog. It loads a workflow,
 * confirms the identity through the bridge, compares the typed phrase and submits it with the id
 * of that workflow. What is on show follows from the state: a receipt replaces the consequences
 * and the steps, and the identity step gives way to the phrase once it has succeeded. A failure is
 * shown beside the current step, and one of the kind 'identity' leads back to the first.
 */
import { Check, ShieldCheck, Trash2 } from 'lucide-react'
import { type FormEvent, type ReactNode, useCallback, useEffect, useState } from 'react'
import {
  type AccountDeletionIdentityCheck,
  type AccountDeletionPolicy,
  type AccountDeletionReceipt,
  type AccountDeletionResult,
  type AccountDeletionWorkflow,
  accountDeletionLimits,
} from '../../shared/account-deletion.ts'
import type { BrowserProvider, RendererSession } from '../../shared/session.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import {
  Button,
  comeIntoView,
  Dialog,
  failureKind,
  messageOf,
  Notice,
  RetryButton,
  readableDate,
  Spinner,
  TextArea,
  TextField,
} from '../kit/index.ts'
import styles from './account-deletion-dialog.module.css'

/**
 * Taken from the check that the bridge accepts, so that the dialog can't offer a method unknown to
 * it.
 */
type Method = AccountDeletionIdentityCheck['method']

/**
 * The names as users read them; the keys are the methods that go through the browser.
 */
const providers = { google: 'Google', apple: 'Apple' }

/**
 * Looked up at each call and not when the module loads, so the bridge may be put in place later,
 * as the tests do.
 */
const bridge = () => desktopBridge().accountDeletion

/**
 * `onClose` serves the button in the footer as well as the dialog's own ways of closing. It says
 * nothing about the outcome: a deletion may or may not have been requested.
 */
export interface AccountDeletionDialogProps {
  session: RendererSession
  onClose: () => void
  /** Signs out; the account can't be used any more. */
  onAccessRevoked: () => Promise<void>
}

/** The main process holds every rule: this shows its policy, confirms who is asking and passes the request on. */
export const AccountDeletionDialog = ({ session, onClose, onAccessRevoked }: AccountDeletionDialogProps) => {
  // Null for each other sign-in method, which leaves the password as the sole way to confirm.
  const provider = session.authMethod === 'google' || session.authMethod === 'apple' ? session.authMethod : null
  // The sign-in provider is just the first choice; the user may change to the password in the
  // identity step.
  const [method, setMethod] = useState<Method>(provider ?? 'password')
  // Stays null until a load succeeds. Its id ties the submission to the policy that the user was
  // shown.
  const [workflow, setWorkflow] = useState<AccountDeletionWorkflow | null>(null)
  // The answer to a submission. It is a policy too, and once present it goes before the loaded
  // one.
  const [result, setResult] = useState<AccountDeletionResult | null>(null)
  const [loading, setLoading] = useState(true)
  // True while an identity check or a submission runs. It locks the fields, the footer and the
  // closing of the dialog.
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // Decides which step is shown and no more. The submission can still be refused for the identity,
  // which sets this back.
  const [identityConfirmed, setIdentityConfirmed] = useState(false)
  const [confirmation, setConfirmation] = useState('')
  const [reason, setReason] = useState('')

  const policy = result ?? workflow?.policy
  // A request may come from this submission or have been there when the policy was loaded; both
  // lead to the same receipt.
  const receipt = result?.request ?? workflow?.policy.request
  const capabilities = policy?.capabilities
  const phrase = capabilities?.confirmationPhrase ?? ''
  // An existing request closes the way to another one, even where the policy supports requests.
  const supported = capabilities?.requestSupported === true && !receipt
  // Without the check for an empty phrase, a policy that brings none would match the empty field.
  // The comparison is exact: 'DELETE Acme ' with a space at the end doesn't pass for 'DELETE
  // Acme'.
  const canSubmit = identityConfirmed && supported && phrase !== '' && confirmation === phrase && !busy

  // Runs on mount and again from the retry button. It has no dependencies, so it stays the same
  // function and the effect below doesn't load again on each render.
  const load = useCallback(async () => {
    setLoading(true)
    setError('')
    try {
      setWorkflow(await bridge().load())
    } catch (failure) {
      setError(messageOf(failure, 'Orvanta could not load account-deletion details.'))
    }
    // Reached after a failure too, as the catch above ends it. The error is shown only when
    // loading is over.
    setLoading(false)
  }, [])
  // `void` keeps the promise from being returned, because React takes what an effect returns for
  // its cleanup function.
  useEffect(() => void load(), [load])

  // The step counts as passed when the call resolves. When it rejects, as after a cancelled
  // browser sign-in, the message appears and the identity step stays for another try.
  const confirmIdentity = async (check: AccountDeletionIdentityCheck) => {
    setBusy(true)
    setError('')
    try {
      await bridge().reauthenticate(check)
      setIdentityConfirmed(true)
    } catch (failure) {
      setError(messageOf(failure, 'Orvanta could not confirm your identity.'))
    }
    setBusy(false)
  }

  const submit = async () => {
    // The button is disabled on the same condition; here it also holds for the function itself,
    // and it tells the compiler that there is a workflow.
    if (!workflow || !canSubmit) return
    setBusy(true)
    setError('')
    try {
      const { workflowId } = workflow
      // Trimming only decides whether there is a reason at all. ' ' is left out, while ' Too dear
      // ' is sent with its spaces.
      const answer = await bridge().submit({ workflowId, confirmation, ...(reason.trim() ? { reason } : {}) })
      // Comes before the sign-out, so that the receipt is already set while that is awaited. If
      // the sign-out fails, its error is shown along with the receipt.
      setResult(answer)
      // Awaited, so the dialog stays busy and can't be closed until the sign-out is done.
      if (answer.accessRevoked) await onAccessRevoked()
    } catch (failure) {
      setError(messageOf(failure, 'Orvanta could not complete account deletion.'))
      // Back to the identity step, with the phrase to be typed again. The reason and the workflow
      // are kept. After other failures the phrase stays too, and the user can submit again at
      // once.
      if (failureKind(failure) === 'identity') {
        setIdentityConfirmed(false)
        setConfirmation('')
      }
    }
    setBusy(false)
  }

  // The button that deletes doesn't exist until the identity is confirmed, and it goes once there
  // is a receipt. The other button then reads Done instead of Cancel, though it does the same.
  const footer = (
    <>
      <Button onClick={onClose} disabled={busy}>
        {receipt ? 'Done' : 'Cancel'}
      </Button>
      {supported && identityConfirmed && (
        <Button variant="danger" icon={Trash2} loading={busy} disabled={!canSubmit} onClick={() => void submit()}>
          {capabilities.actionLabel}
        </Button>
      )}
    </>
  )

  // Until the policy has loaded, a general title stands in. The notice offers a retry only while
  // there is no workflow, since that means the load failed; a later failure is repeated with the
  // button of its own step. Consequences stay above both steps, so they can still be read while
  // the phrase is typed.
  return (
    <Dialog
      open
      eyebrow="Account & privacy"
      title={capabilities?.title ?? 'Delete your Vyn account'}
      closeLabel="Close account deletion"
      width={560}
      busy={busy}
      onClose={onClose}
      footer={footer}
    >
      <div className={styles.content}>
        {loading && (
          <p role="status" className={styles.loading}>
            <Spinner />
            Loading the authoritative deletion policy…
          </p>
        )}
        {receipt && <Receipt receipt={receipt} />}
        {policy && !receipt && <Consequences policy={policy} />}
        {!loading && error && (
          // In a low window the step that failed may stand far below it.
          <div ref={comeIntoView}>
            <Notice tone="danger" action={!workflow && <RetryButton retry={() => void load()} />}>
              {error}
            </Notice>
          </div>
        )}
        {policy && !receipt && !supported && (
          <p>Account deletion is temporarily unavailable. No deletion request has been made.</p>
        )}
        {supported && !identityConfirmed && (
          <IdentityStep
            {...{ provider, method, busy }}
            onMethod={setMethod}
            onConfirm={check => void confirmIdentity(check)}
          />
        )}
        {supported && identityConfirmed && (
          <Step
            mark={<Check size={14} strokeWidth={2.5} />}
            title="Identity confirmed"
            text="Type the exact phrase below to authorize this deletion."
          >
            <TextField
              label={
                <>
                  Type <code className={styles.phrase}>{phrase}</code>
                </>
              }
              maxLength={accountDeletionLimits.confirmation}
              autoComplete="off"
              spellCheck={false}
              autoFocus
              value={confirmation}
              disabled={busy}
              onChange={event => setConfirmation(event.target.value)}
            />
            <TextArea
              label="Reason (optional)"
              rows={3}
              maxLength={accountDeletionLimits.reason}
              placeholder="You may tell us why you are leaving."
              hint={<span className={styles.count}>{`${reason.length}/${accountDeletionLimits.reason}`}</span>}
              value={reason}
              disabled={busy}
              onChange={event => setReason(event.target.value)}
            />
          </Step>
        )}
      </div>
    </Dialog>
  )
}

/**
 * The frame shared by both steps, so that the number and the check mark stand in the same place
 * before and after the confirmation.
 */
const Step = ({
  mark,
  title,
  text,
  children,
}: {
  mark: ReactNode
  title: string
  text: string
  children: ReactNode
}) => (
  <section className={styles.step}>
    <span className={styles.mark}>{mark}</span>
    <div className={styles.fields}>
      <div>
        <h3 className={styles.stepTitle}>{title}</h3>
        <p className={styles.secondary}>{text}</p>
      </div>
      {children}
    </div>
  </section>
)

/**
 * Keeps the password in its own state, apart from the dialog. Once the identity is confirmed this
 * component is unmounted and that state goes with it, so coming back here starts with an empty
 * field. The chosen method is held by the dialog and survives.
 */
const IdentityStep = ({
  provider,
  method,
  busy,
  onMethod,
  onConfirm,
}: {
  /** With whose account the user signed in, if with any. */
  provider: BrowserProvider | null
  method: Method
  busy: boolean
  onMethod: (method: Method) => void
  /**
   * Receives the check as the bridge expects it; the dialog runs it and sets `busy` meanwhile.
   */
  onConfirm: (check: AccountDeletionIdentityCheck) => void
}) => {
  const [password, setPassword] = useState('')
  const byPassword = method === 'password'
  const confirm = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // Only the password method carries a password, so one typed before changing to the provider
    // isn't sent along.
    onConfirm(byPassword ? { method, password } : { method })
  }
  // The choice of methods appears only with a provider, which stands first. Being a form, it can
  // also be sent with Enter; while the password is empty the disabled submit button prevents that
  // as well.
  return (
    <Step
      mark="1"
      title="Confirm your identity"
      text="This security check prevents anyone with an unattended session from deleting your account."
    >
      <form className={styles.fields} onSubmit={confirm}>
        {provider && (
          <div role="group" aria-label="Identity-check method" className={styles.methods}>
            {([provider, 'password'] as const).map(choice => (
              <Button key={choice} aria-pressed={method === choice} disabled={busy} onClick={() => onMethod(choice)}>
                {choice === 'password' ? 'Use Vyn password' : `Continue with ${providers[choice]}`}
              </Button>
            ))}
          </div>
        )}
        {byPassword ? (
          <TextField
            label="Current Vyn password"
            type="password"
            autoComplete="current-password"
            maxLength={accountDeletionLimits.password}
            autoFocus
            value={password}
            disabled={busy}
            onChange={event => setPassword(event.target.value)}
          />
        ) : (
          <p className={styles.secondary}>
            Your browser will open so you can choose the {providers[method]} account already linked to this Vyn account.
          </p>
        )}
        <Button
          type="submit"
          variant="primary"
          icon={ShieldCheck}
          loading={busy}
          disabled={byPassword && password === ''}
          className={styles.confirm}
        >
          Confirm identity
        </Button>
      </form>
    </Step>
  )
}

/** What deletion means, before anything has been asked for. */
const Consequences = ({ policy: { capabilities, subscriptionManagement } }: { policy: AccountDeletionPolicy }) => (
  <>
    <Notice tone="warning">{capabilities.summary}</Notice>
    <dl className={styles.facts}>
      <Fact name="Your personal account">
        {capabilities.immediateDeletion
          ? 'Your profile is anonymized and access is revoked immediately.'
          : 'Your personal account is included in the scheduled deletion.'}
      </Fact>
      {capabilities.deletesBusiness ? (
        <Fact name="The entire business">
          Every user account and the complete business workspace are permanently deleted after the{' '}
          {capabilities.gracePeriodDays}-day cancellation period.
        </Fact>
      ) : (
        <Fact name="Shared business records">
          The business and shared accounting, payroll, tax and audit records are retained; you will no longer be able to
          access them.
        </Fact>
      )}
      <Fact name="Cancellation">
        {capabilities.cancellation === 'email_link'
          ? 'A cancellation link is emailed and remains available during the grace period.'
          : 'Immediate personal-account deletion cannot be cancelled.'}
      </Fact>
    </dl>
    {subscriptionManagement.externalSubscriptionMayContinue && subscriptionManagement.message && (
      <p className={styles.secondary}>
        <strong>Subscription notice:</strong> {subscriptionManagement.message}
      </p>
    )}
  </>
)

/**
 * An individual deletion counts as completed whatever its status says; one of a business with the
 * status 'in_grace_period' is shown as scheduled, with its day. The status is made readable by
 * replacing each underscore, so that one reads 'in grace period'.
 */
const Receipt = ({ receipt }: { receipt: AccountDeletionReceipt }) => {
  const individual = receipt.scope === 'individual'
  const completed = individual || receipt.status === 'completed'
  return (
    <div role="status" className={styles.content}>
      <div>
        <p className={styles.secondary}>{completed ? 'Deletion completed' : 'Deletion scheduled'}</p>
        <h3 className={styles.outcome}>
          {completed
            ? 'Your personal Vyn account has been deleted'
            : 'Your account and business are scheduled for deletion'}
        </h3>
      </div>
      <p>
        {individual ? (
          'Your access was revoked immediately. Shared accounting, payroll, tax and audit records remain with the business under its retention obligations.'
        ) : (
          <>
            Scheduled for <strong>{readableDate(receipt.scheduledFor)}</strong>. Use the cancellation link sent by email
            if this was a mistake.
          </>
        )}
      </p>
      <dl className={styles.facts}>
        <Fact name="Status">{receipt.status.replaceAll('_', ' ')}</Fact>
        <Fact name="Reference">{receipt.id}</Fact>
      </dl>
    </div>
  )
}

/**
 * Has to stand within a `dl`, where HTML allows a `div` around each term and its description.
 */
const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className={styles.fact}>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </div>
)
