/*
 * Shows the dialog in which a mailbox is connected or changed, and turns what is typed into one
 * save call. The typed text lives in a single form state; `change` writes to it and clears the
 * errors that the edit settles. Submitting builds the input, validates it and then either marks
 * the wrong fields or saves. Suggesting, saving and testing go through `run`, which locks the form
 * for the length of the call. A refusal by a mail server comes back as a value and is shown in
 * that server's group, while a call that throws ends in a notice.
 */
import { CircleCheck, TriangleAlert, WandSparkles } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import {
  type VynAiConnection,
  type VynAiConnectionRefusal,
  type VynAiEmailAccountErrors,
  type VynAiEmailAccountField,
  type VynAiEmailAccountInput,
  type VynAiEmailAccountPatch,
  type VynAiImapPreset,
  type VynAiMailSection,
  type VynAiMailSecurity,
  validateVynAiEmailAccountInput,
} from '../../../shared/assistant/index.ts'
import {
  Button,
  classes,
  comeIntoView,
  Dialog,
  messageOf,
  Notice,
  SelectField,
  Spinner,
  Switch,
  TextField,
} from '../../kit/index.ts'
import {
  type EmailAccountFormState,
  initialState,
  type ServerFields,
  securityLabels,
  toInput,
  vynAiConnectionFailureSection,
  vynAiEmailDomain,
  withSecurity,
} from './email-account.ts'
import styles from './email-account-form.module.css'

/**
 * A refusal is a normal answer with an `error` in it; a rejected promise means that the call
 * itself failed. Without `test`, the form has no button for testing.
 */
export interface EmailAccountCalls {
  presets: (domain: string) => Promise<{ preset: VynAiImapPreset | null }>
  /** Takes a whole account, or a change of the one that is edited. */
  save: (
    input: VynAiEmailAccountInput | VynAiEmailAccountPatch,
  ) => Promise<{ connection: VynAiConnection } | VynAiConnectionRefusal>
  /** Tests the account as it is saved. */
  test?: () => Promise<object | VynAiConnectionRefusal>
}

/**
 * Names the call that is running, so that its own button can show progress while the others are
 * just disabled.
 */
type Busy = 'presets' | 'save' | 'test'
interface Said {
  tone: 'success' | 'warning' | 'danger'
  message: string
  /** It stands beside the button that was pressed, in room that is free: nothing moves for it. */
  inFoot?: boolean
}

/**
 * The choices come in the order of the labels: SSL/TLS, STARTTLS, None. `Object.keys` is typed as
 * plain strings, hence the cast.
 */
const securities = (Object.keys(securityLabels) as VynAiMailSecurity[]).map(value => ({
  value,
  label: securityLabels[value],
}))
/**
 * Ten keys, from `imap.host` to `smtp.password`, in the form in which validation errors are filed.
 */
const serverKeys = (['imap', 'smtp'] as const).flatMap(section =>
  (['host', 'port', 'security', 'username', 'password'] as const).map(
    (field): VynAiEmailAccountField => `${section}.${field}`,
  ),
)
/**
 * Tells where a server is from how one signs in: `imap.port` matches, `imap.password` does not.
 */
const isServerKey = (key: VynAiEmailAccountField) => /host|port|security/.test(key)

/**
 * The legend names the fieldset, so assistive technology, like the tests, finds it as a group with
 * that title.
 */
const Group = ({ title, failing, children }: { title: string; failing?: boolean; children: ReactNode }) => (
  <fieldset className={classes(styles.group, failing && styles.failing)}>
    <legend>{title}</legend>
    {children}
  </fieldset>
)

/** Connects a mailbox by its servers, or changes how the assistant signs in to it. */
export const VynAiEmailAccountForm = ({
  connection,
  presets,
  save,
  test,
  onCancel,
  onSaved,
}: EmailAccountCalls & {
  /** The account to edit; without it, a new one. */
  connection?: VynAiConnection
  onCancel: () => void
  onSaved: (connection: VynAiConnection) => void
}) => {
  // Decides more than the wording: with a connection, missing fields are allowed and a blank
  // password means no change.
  const editing = connection !== undefined
  // Ties the submit button to the form, as the button sits in the dialog's footer, outside the
  // form element.
  const id = useId()
  const address = useRef<HTMLInputElement>(null)
  // Read at the first render only. A different `connection` passed later does not refill the
  // fields; that takes a newly mounted form.
  const [form, setForm] = useState(() => initialState(connection))
  const [errors, setErrors] = useState<VynAiEmailAccountErrors>({})
  const fields = useRef<HTMLFormElement>(null)
  // Counts the submits that failed validation. A plain flag would stay true, and the second
  // failure in a row would not move the focus again.
  const [refused, setRefused] = useState(0)
  // Runs after the errors have been rendered, since it finds the first wrong field by its
  // `aria-invalid` mark. The count starts at 0, so opening the form does not set this off.
  useEffect(() => {
    if (refused > 0) fields.current?.querySelector<HTMLElement>('[aria-invalid=true]')?.focus()
  }, [refused])
  const [refusal, setRefusal] = useState<{ section: VynAiMailSection; message: string } | null>(null)
  const [notice, setNotice] = useState<Said | null>(null)
  const [busy, setBusy] = useState<Busy | null>(null)
  const disabled = busy !== null
  // Empty until the address has a usable domain, which also keeps the button for suggestions
  // disabled.
  const domain = vynAiEmailDomain(form.account_email)

  // `settled` names the errors that this edit makes obsolete; the others stay until the next
  // submit. The patch is laid over the form of the current render, so two calls in one handler
  // would lose the first: put joint changes into one patch.
  const change = (patch: Partial<EmailAccountFormState>, ...settled: VynAiEmailAccountField[]) => {
    setForm({ ...form, ...patch })
    // With errors at `imap.host` and `imap.port`, settling `imap.port` leaves the one at
    // `imap.host`.
    setErrors(Object.fromEntries(Object.entries(errors).filter(([key]) => !settled.some(one => one === key))))
    setRefusal(null)
  }
  // The code picks the server and the message is shown as it came: `SMTP_AUTH_FAILED` lands in the
  // outgoing group, and a code that does not start with `SMTP` in the incoming one.
  const refuse = ({ error }: VynAiConnectionRefusal) =>
    setRefusal({ section: vynAiConnectionFailureSection(error.code), message: error.message })

  /** One at a time: meanwhile nothing can be changed or closed. */
  const run = async (kind: Busy, fallback: string, work: () => Promise<void>) => {
    // An older notice would otherwise stand beside the progress of the new call.
    setNotice(null)
    setBusy(kind)
    try {
      await work()
    } catch (failure) {
      // The failure ends here, so callers need no handling of their own and the line below still
      // unlocks the form. Only a test reports in the footer.
      setNotice({ tone: 'danger', message: messageOf(failure, fallback), inFoot: kind === 'test' })
    }
    setBusy(null)
  }

  const suggest = () =>
    run('presets', 'Suggested settings could not be loaded.', async () => {
      const { preset } = await presets(domain)
      // Having no suggestion is a valid answer: the fields keep what was typed.
      if (!preset) {
        const message = `Vyn has no suggested settings for ${domain}. Enter the server details from your email provider.`
        setNotice({ tone: 'warning', message })
        return
      }
      // Ports are text in the form, so 587 becomes `587`. Mapping loses the fixed length of the
      // pair, which the cast restores.
      const [imap, smtp] = [preset.imap, preset.smtp].map(server => ({ ...server, port: `${server.port}` })) as [
        ServerFields,
        ServerFields,
      ]
      // Using the `form` from before the wait works because the fields are disabled meanwhile. A
      // user name that was typed is kept, otherwise the address is copied in. The errors at host,
      // port and security are cleared for both servers.
      change({ imap, smtp, username: form.username || form.account_email }, ...serverKeys.filter(isServerKey))
      const message = `Suggested settings for ${domain} applied. Enter your password to continue.`
      setNotice({ tone: 'success', message })
    })

  const submit = async (event: FormEvent) => {
    // Keeps the browser from sending the form and loading a page itself.
    event.preventDefault()
    // A submit during a running call is dropped, so there are never two calls at once.
    if (disabled) return
    const typed = toInput(form, editing)
    // A change may leave fields out, such as a blank password; a new account has to be complete.
    const checked = editing
      ? validateVynAiEmailAccountInput(typed, { partial: true })
      : validateVynAiEmailAccountInput(typed)
    // Replaces the whole set, so marks from an earlier attempt disappear even when this one
    // passes.
    setErrors(checked.errors ?? {})
    setRefusal(null)
    const { input } = checked
    // Without a checked input nothing is sent; raising the count moves the focus to the first
    // wrong field.
    if (!input) setRefused(refused + 1)
    else
      await run('save', 'The email account could not be saved.', async () => {
        const answer = await save(input)
        // A refusal leaves the form open with its text intact, while success hands the saved
        // connection to the caller, who decides what happens to the dialog.
        if ('error' in answer) refuse(answer)
        else onSaved(answer.connection)
      })
  }

  // `ask` gets no values from the form, so edits that are not yet saved play no part in the
  // result. A refusal from an earlier attempt is cleared first, or it could stand beside a
  // success.
  const runTest = (ask: NonNullable<typeof test>) => {
    setRefusal(null)
    return run('test', 'The connection test could not run.', async () => {
      const answer = await ask()
      if ('error' in answer) refuse(answer)
      else setNotice({ tone: 'success', message: 'Both mail servers accepted this account.', inFoot: true })
    })
  }

  // Called as a function rather than rendered as a component. A component defined in here would be
  // a new type at each render, so React would rebuild its fields and the one being typed in would
  // lose the focus.
  const serverGroup = (section: VynAiMailSection, title: string) => {
    const name = section.toUpperCase()
    const server = form[section]
    // `change` replaces a server as a whole, so the rest of its fields are spread in first. The
    // section is put before the settled names: `port` becomes `imap.port`.
    const changeServer = (patch: Partial<ServerFields>, ...settled: (keyof ServerFields)[]) =>
      change({ [section]: { ...server, ...patch } }, ...settled.map(one => `${section}.${one}` as const))
    return (
      <Group title={title} failing={refusal?.section === section}>
        <div className={styles.server}>
          <TextField
            label={`${name} server`}
            placeholder={`${section}.example.com`}
            autoComplete="off"
            spellCheck={false}
            error={errors[`${section}.host`]}
            disabled={disabled}
            value={server.host}
            onChange={event => changeServer({ host: event.target.value }, 'host')}
          />
          <TextField
            label={`${name} port`}
            inputMode="numeric"
            error={errors[`${section}.port`]}
            disabled={disabled}
            value={server.port}
            onChange={event => changeServer({ port: event.target.value.replace(/\D/g, '').slice(0, 5) }, 'port')}
          />
          <SelectField
            label={`${name} security`}
            choices={securities}
            error={errors[`${section}.security`]}
            disabled={disabled}
            value={server.security}
            onChange={security => changeServer(withSecurity(section, server, security), 'security', 'port')}
          />
        </div>
        {refusal?.section === section && (
          <div ref={comeIntoView}>
            <Notice tone="danger" icon={TriangleAlert}>
              {refusal.message}
            </Notice>
          </div>
        )}
      </Group>
    )
  }

  const saving = busy === 'save'
  // Goes with `toInput`, which leaves a blank password out of a change. A new account has no saved
  // password to keep, so it gets no hint.
  const passwordHint = editing ? 'Leave blank to keep the saved password' : undefined
  // The shared user name and password show the `imap` errors alone, yet editing them settles the
  // `smtp` ones too, because the same values go to both servers. The result of a test stays in the
  // footer next to its button, while other notices come at the end of the form and are scrolled
  // into view.
  return (
    <Dialog
      open
      title={editing ? 'Edit email account' : 'Connect email account'}
      width={600}
      long
      busy={disabled}
      initialFocus={address}
      onClose={onCancel}
      footer={
        <>
          {notice?.inFoot && (
            <p
              role={notice.tone === 'danger' ? 'alert' : 'status'}
              className={classes(styles.outcome, styles[notice.tone])}
            >
              {notice.tone === 'danger' ? <TriangleAlert /> : <CircleCheck />}
              {notice.message}
            </p>
          )}
          <Button disabled={disabled} onClick={onCancel}>
            Cancel
          </Button>
          {editing && test && (
            <Button disabled={disabled} aria-busy={busy === 'test'} onClick={() => void runTest(test)}>
              {busy === 'test' && <Spinner />}
              {busy === 'test' ? 'Testing…' : 'Test connection'}
            </Button>
          )}
          <Button type="submit" form={id} variant="primary" disabled={disabled} aria-busy={saving}>
            {saving && <Spinner />}
            {saving ? (editing ? 'Saving…' : 'Checking servers…') : editing ? 'Save changes' : 'Save and verify'}
          </Button>
        </>
      }
    >
      <form ref={fields} id={id} noValidate className={styles.form} onSubmit={event => void submit(event)}>
        <p>
          {editing
            ? 'Update the sign-in details Vyn AI uses for this account. Leave the password blank to keep the one already saved.'
            : 'Professional email on your own domain, or any provider with IMAP and SMTP. Vyn signs in to both servers to check the details, keeps the password encrypted, and only uses the account when you ask.'}
        </p>
        <Group title="Account">
          <div className={styles.pair}>
            <TextField
              ref={address}
              label="Email address"
              type="email"
              placeholder="name@example.com"
              autoComplete="off"
              spellCheck={false}
              error={errors.account_email}
              disabled={disabled}
              value={form.account_email}
              onChange={event => change({ account_email: event.target.value }, 'account_email')}
            />
            <TextField
              label={
                <>
                  Display name <small>optional</small>
                </>
              }
              placeholder="Your business name"
              error={errors.display_name}
              disabled={disabled}
              value={form.display_name}
              onChange={event => change({ display_name: event.target.value }, 'display_name')}
            />
          </div>
          <Button
            icon={WandSparkles}
            size="small"
            loading={busy === 'presets'}
            disabled={disabled || domain === ''}
            title={domain === '' ? 'Enter the full email address first' : `Fill in the usual servers for ${domain}`}
            onClick={() => void suggest()}
          >
            Use suggested settings
          </Button>
        </Group>
        {serverGroup('imap', 'Incoming mail (IMAP)')}
        {serverGroup('smtp', 'Outgoing mail (SMTP)')}
        <Group title="Sign-in">
          <div className={styles.pair}>
            <TextField
              label="Username"
              placeholder={form.account_email || 'Usually your email address'}
              autoComplete="off"
              spellCheck={false}
              error={errors['imap.username']}
              disabled={disabled}
              value={form.username}
              onChange={event => change({ username: event.target.value }, 'imap.username', 'smtp.username')}
            />
            <TextField
              label="Password or app password"
              type="password"
              placeholder={passwordHint}
              autoComplete="new-password"
              error={errors['imap.password']}
              disabled={disabled}
              value={form.password}
              onChange={event => change({ password: event.target.value }, 'imap.password', 'smtp.password')}
            />
          </div>
          <Switch
            checked={form.separateSmtpLogin}
            disabled={disabled}
            onChange={separateSmtpLogin => change({ separateSmtpLogin }, 'smtp.username', 'smtp.password')}
          >
            Outgoing mail uses different sign-in details
          </Switch>
          {form.separateSmtpLogin && (
            <div className={styles.pair}>
              <TextField
                label="SMTP username"
                autoComplete="off"
                spellCheck={false}
                error={errors['smtp.username']}
                disabled={disabled}
                value={form.smtpUsername}
                onChange={event => change({ smtpUsername: event.target.value }, 'smtp.username')}
              />
              <TextField
                label="SMTP password or app password"
                type="password"
                placeholder={passwordHint}
                autoComplete="new-password"
                error={errors['smtp.password']}
                disabled={disabled}
                value={form.smtpPassword}
                onChange={event => change({ smtpPassword: event.target.value }, 'smtp.password')}
              />
            </div>
          )}
          <p className={styles.hint}>
            Providers that ask for two-step sign-in usually issue an app password for programs like Orvanta; use that
            here instead of your normal password.
          </p>
        </Group>
        {notice && !notice.inFoot && (
          <div ref={comeIntoView}>
            <Notice tone={notice.tone} icon={notice.tone === 'success' ? undefined : TriangleAlert}>
              {notice.message}
            </Notice>
          </div>
        )}
      </form>
    </Dialog>
  )
}
