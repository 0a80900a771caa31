/*
 * Draws the connections page and runs what its buttons start: sign-ins, tests, edits and
 * disconnects. Accounts, providers and the last event come from useVynAiConnections; the page adds
 * state for whatever is under way and hands callbacks to the rows and cards. After a save or a
 * disconnect the list is read again, not patched here. A sign-in at a provider finishes in the
 * browser, so it stays pending until the list or an event shows its success, another one replaces
 * it, or the user ends it.
 */
import { RefreshCw, Sparkles, TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { VynAiConnection, VynAiConnectionProvider } from '../../../shared/assistant/index.ts'
import { dateTimeMs } from '../../../shared/plain-checks.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, buttonLook, IconButton, messageOf, Notice, RetryButton, Spinner } from '../../kit/index.ts'
import { BackBar, Link, useAppStore } from '../../shell/index.ts'
import { VynAiConfirmDialog } from '../library/confirm-dialog.tsx'
import { ConnectionRow, Loading, Panel, ProviderCard, type RowNotice } from './connection-parts.tsx'
import { categoryOrder, counted, texts, vynAiConnectionCategoryLabel } from './connection-words.ts'
import styles from './connections.module.css'
import { VynAiEmailAccountForm } from './email-account-form.tsx'
import { ErpNextMailboxes } from './erpnext-mailboxes.tsx'
import { isSignedIn, type PendingSignIn } from './provider-sign-in.ts'
import { useVynAiConnections } from './use-connections.ts'

/**
 * A function, so the bridge is looked up at each call and not while the module loads.
 */
const service = () => desktopBridge().vynAi

/** The buttons that it answers may be far below. */
const comeIntoView = (element: HTMLElement | null) => element?.scrollIntoView?.({ block: 'center' })

/**
 * Tells the user to finish in the browser, or that the link has run out. Once it has, checking
 * again is no longer offered and the other button reads Dismiss.
 */
const SignInPanel = ({
  pending: { name, expiresAt },
  onCheck,
  onEnd,
}: {
  pending: PendingSignIn
  onCheck: () => void
  onEnd: () => void
}) => {
  // Worked out anew at each render, with no timer behind it: a link that runs out while the panel
  // stands shows as expired at the next render. A null expiry doesn't expire.
  const isExpired = expiresAt !== null && dateTimeMs(expiresAt) < Date.now()
  return (
    <section ref={comeIntoView} role="status" className={styles.pending}>
      {isExpired ? <TriangleAlert /> : <Spinner />}
      <div>
        <strong>
          {isExpired
            ? 'That sign-in link has expired.'
            : `Finish signing in with ${name === 'Gmail' ? 'Google' : name} in your browser.`}
        </strong>
        <p>
          {isExpired
            ? `Start again from the ${name} card below.`
            : `Choose the ${name} account you want Vyn AI to use. This page updates as soon as it is connected.`}
        </p>
      </div>
      {!isExpired && <Button onClick={onCheck}>Check again</Button>}
      <Button variant="ghost" onClick={onEnd}>
        {isExpired ? 'Dismiss' : 'Cancel'}
      </Button>
    </section>
  )
}

/** What the assistant may use on the user's behalf: mailboxes, connected accounts, and what can still be connected. */
export const VynAiConnectionsPage = () => {
  const session = useAppStore(state => state.session)
  const isErpNext = session?.backend === 'erpnext'
  const { loading, loaded, error, connections, providers, lastEvent, refresh } = useVynAiConnections()
  // Set once the provider's link has been obtained, not when the button is pressed; starting
  // covers the time between.
  const [pending, setPending] = useState<PendingSignIn | null>(null)
  // The provider being started, not an account, since a new account has no id yet.
  const [starting, setStarting] = useState<string | null>(null)
  const [actionError, setActionError] = useState('')
  const [rowNotice, setRowNotice] = useState<RowNotice | null>(null)
  // The id of the account under test, so that just its row shows the spinner.
  const [testing, setTesting] = useState<string | null>(null)
  /** The account to edit, or a new one. */
  const [form, setForm] = useState<VynAiConnection | 'new' | null>(null)
  // The account that the confirmation dialog asks about; null keeps the dialog closed.
  const [disconnecting, setDisconnecting] = useState<VynAiConnection | null>(null)

  // Setting state during render makes React render again at once, before the outdated panel is
  // shown. The repeat ends there, because pending is null on the next pass.
  if (pending && isSignedIn(pending, connections, lastEvent)) setPending(null)

  // The account may have been connected without anybody telling this page.
  const isPending = pending !== null
  // An effect event sees the latest refresh, so the effect below needn't depend on it and add its
  // listener anew whenever refresh changes.
  const lookAgain = useEffectEvent(() => void refresh())
  // Coming back from the browser focuses the window, which is the moment to look. The listener
  // exists only while a sign-in is pending, and the cleanup removes it.
  useEffect(() => {
    if (!isPending) return
    const look = () => lookAgain()
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [isPending])

  // A sign-in begins later than it was asked for: then others may be listed.
  const listed = useRef({ before: connections, lastEvent })
  // Has no dependency list, so it runs after every commit and the ref holds what is on screen. The
  // connect function reads it after an await, when its own connections may be from an older
  // render.
  useLayoutEffect(() => {
    listed.current = { before: connections, lastEvent }
  })

  // Two ways to connect: a provider with credentials opens the form and stops there, while the
  // others ask for a link and then wait for the browser.
  const connect = async (offered: VynAiConnectionProvider) => {
    const { provider, name, kind } = offered
    setActionError('')
    if (kind === 'credentials') {
      setForm('new')
      return
    }
    setStarting(provider)
    try {
      const { expires_at } = await service().startConnection({ provider, redirect: 'desktop' })
      // The spread adds before and lastEvent as they are now. They are the baseline for
      // isSignedIn: an account that began to work while the link was being fetched belongs to
      // before and doesn't end this wait.
      setPending({ provider, name, expiresAt: expires_at, ...listed.current })
    } catch (failure) {
      setActionError(messageOf(failure, `${name} could not be connected right now.`))
    }
    // Reached after success and failure alike, since the catch doesn't throw again; otherwise the
    // card would go on spinning.
    setStarting(null)
  }

  const test = async ({ id }: VynAiConnection) => {
    setTesting(id)
    // Clears the last result first, so an old success doesn't stand beside a running test.
    setRowNotice(null)
    try {
      // Two kinds of failure end in the same notice: an answer with an error means that the test
      // ran and was refused, a rejected call that it could not run.
      const answer = await service().testConnection({ id })
      setRowNotice(
        'error' in answer
          ? { id, tone: 'error', message: answer.error.message }
          : { id, tone: 'ok', message: 'Connection verified. Vyn AI can use this account.' },
      )
    } catch (failure) {
      setRowNotice({ id, tone: 'error', message: messageOf(failure, 'The connection test could not run.') })
    }
    setTesting(null)
  }

  // Has no catch on purpose of the dialog, which awaits it: when deletion fails the lines below
  // are skipped, so the dialog stays open for another try and the row keeps its notice.
  const disconnect = async ({ id }: VynAiConnection) => {
    await service().deleteConnection({ id })
    setDisconnecting(null)
    setRowNotice(null)
    // Not awaited, so the dialog needn't wait for the list.
    void refresh()
  }

  // The provider panels in their fixed order, without empty ones. A workspace gets no email panel,
  // as its mail goes through the ERPNext mailboxes: gmail, harbour and chat leave the storage and
  // messaging groups there.
  const groups = categoryOrder
    .filter(category => !(isErpNext && category === 'email'))
    .map(category => ({ category, offered: providers.filter(one => one.category === category) }))
    .filter(({ offered }) => offered.length > 0)

  // Searches the groups and not all providers, so an account whose panel is hidden counts as one
  // that can't be connected again. That decides the last sentence of the disconnect dialog.
  const isOffered = ({ provider }: VynAiConnection) =>
    groups.some(({ offered }) => offered.some(one => one.provider === provider && one.available))

  // The panel of accounts needs loading or loaded. When the first read fails neither holds, so the
  // error stands alone and the page doesn't claim that nothing is connected.
  return (
    <div className={styles.page}>
      <BackBar label="Connections" to="/settings" back="Settings">
        <IconButton
          kind="bordered"
          label="Refresh connections"
          tooltip="Refresh"
          icon={RefreshCw}
          className={styles.refresh}
          busy={loading}
          disabled={loading}
          onClick={() => void refresh()}
        />
        <Link to="/vyn-ai" className={buttonLook}>
          <Sparkles />
          Open Vyn AI
        </Link>
      </BackBar>
      {error && (
        <Notice tone="danger" action={<RetryButton busy={false} retry={() => void refresh()} />}>
          {error}
        </Notice>
      )}
      {actionError && (
        <div ref={comeIntoView}>
          <Notice tone="danger" onDismiss={() => setActionError('')}>
            {actionError}
          </Notice>
        </div>
      )}
      {pending && <SignInPanel pending={pending} onCheck={() => void refresh()} onEnd={() => setPending(null)} />}
      {isErpNext && <ErpNextMailboxes session={session} />}

      {(loading || loaded) && (
        <Panel
          title={isErpNext ? 'Connected (personal accounts, optional)' : 'Connected'}
          note={
            loaded ? (connections.length === 0 ? 'Nothing yet' : counted(connections.length, 'account')) : undefined
          }
        >
          {loading ? (
            <Loading>Loading your connections…</Loading>
          ) : connections.length === 0 ? (
            <p className={styles.line}>{isErpNext ? texts.enterpriseEmpty : texts.posEmpty}</p>
          ) : (
            <ul aria-label="Connected accounts">
              {connections.map(connection => (
                <ConnectionRow
                  key={connection.id}
                  connection={connection}
                  providers={providers}
                  isErpNext={isErpNext}
                  notice={rowNotice?.id === connection.id ? rowNotice : null}
                  testing={testing === connection.id}
                  starting={starting === connection.provider}
                  onSignIn={offered => void connect(offered)}
                  onTest={() => void test(connection)}
                  onEdit={() => setForm(connection)}
                  onDisconnect={() => setDisconnecting(connection)}
                />
              ))}
            </ul>
          )}
        </Panel>
      )}

      {loaded && !error && groups.length === 0 && (
        <p className={styles.none}>Vyn has no tools to connect for your workspace yet.</p>
      )}
      {groups.map(({ category, offered }) => (
        <Panel key={category} title={vynAiConnectionCategoryLabel[category]}>
          <ul className={styles.providers}>
            {offered.map(one => (
              <ProviderCard
                key={one.provider}
                offered={one}
                providers={providers}
                connected={
                  connections.filter(({ provider, status }) => provider === one.provider && status !== 'revoked').length
                }
                starting={starting === one.provider}
                onConnect={() => void connect(one)}
              />
            ))}
          </ul>
        </Panel>
      ))}

      {form && (
        <VynAiEmailAccountForm
          {...(form === 'new'
            ? { save: input => service().createImapConnection(input as never) }
            : {
                connection: form,
                // The id is added here, so the form calls save with its input alone, for new and
                // existing accounts alike.
                save: input => service().updateConnection({ id: form.id, ...input }),
                // Passed for an existing account only, because the test goes by an id and a new
                // account has none before it is saved.
                test: () => service().testConnection({ id: form.id }),
              })}
          presets={domain => service().imapPresets({ domain })}
          onCancel={() => setForm(null)}
          onSaved={() => {
            // Closes the form first and then rereads, so the saved account shows up even if no
            // event tells of it.
            setForm(null)
            void refresh()
          }}
        />
      )}
      {disconnecting && (
        <VynAiConfirmDialog
          danger
          title={`Disconnect ${disconnecting.account_email}?`}
          description={`Vyn AI will no longer be able to read email from this account, and Vyn forgets its sign-in. ${
            isOffered(disconnecting)
              ? 'You can connect it again at any time.'
              : 'It can’t be connected again from here.'
          }`}
          confirmLabel="Disconnect"
          onCancel={() => setDisconnecting(null)}
          onConfirm={() => disconnect(disconnecting)}
        />
      )}
    </div>
  )
}
