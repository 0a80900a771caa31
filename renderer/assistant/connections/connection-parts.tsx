// The panels of the connections page: lists of accounts, and the providers that can still be connected.

import { CircleCheck, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { VynAiConnection, VynAiConnectionProvider } from '../../../shared/assistant/index.ts'
import { Badge, Button, classes, dateLabel, Spinner, type Tone } from '../../kit/index.ts'
import { vynAiConnectionProviderName } from './connected-accounts.ts'
import { VynAiConnectionGlyph } from './connection-glyph.tsx'
import { texts, vynAiConnectionProviderSummary, vynAiConnectionStatusLabel } from './connection-words.ts'
import styles from './connections.module.css'

export const Panel = ({ title, note, children }: { title: string; note?: string; children: ReactNode }) => (
  <section className={styles.panel}>
    <header>
      <h2>{title}</h2>
      {note && <p>{note}</p>}
    </header>
    {children}
  </section>
)

/**
 * The status role lets screen readers announce the wait without taking the focus.
 */
export const Loading = ({ children }: { children: ReactNode }) => (
  <p role="status" className={styles.line}>
    <Spinner /> {children}
  </p>
)

/**
 * The outcome of one account's test. The page holds a single notice and hands it to the row whose
 * connection has this id, so a new test replaces what another row said.
 */
export interface RowNotice {
  id: string
  /**
   * Chooses the style, the icon and the role: ok is announced politely as a status, error at once
   * as an alert.
   */
  tone: 'ok' | 'error'
  message: string
}

/**
 * Keyed by the status type, so a status added there fails to compile until it has a tone here.
 */
const tones: Readonly<Record<VynAiConnection['status'], Tone>> = {
  active: 'success',
  needs_reauth: 'warning',
  revoked: 'neutral',
}

/**
 * One account with its facts, badge and buttons. It holds no state: the page decides what is under
 * way and passes it in, and each button only calls back.
 */
export const ConnectionRow = ({
  connection,
  providers,
  isErpNext,
  notice,
  testing,
  starting,
  onSignIn,
  onTest,
  onEdit,
  onDisconnect,
}: {
  connection: VynAiConnection
  /**
   * Used to look up the account's own provider, which gives its name, category and kind.
   */
  providers: readonly VynAiConnectionProvider[]
  isErpNext: boolean
  notice: RowNotice | null
  testing: boolean
  /**
   * True while a sign-in at this provider is being started. The page compares providers, not
   * accounts, so two rows of the same provider show it together.
   */
  starting: boolean
  onSignIn: (provider: VynAiConnectionProvider) => void
  onTest: () => void
  onEdit: () => void
  onDisconnect: () => void
}) => {
  const { provider, account_email: address, display_name, status, connected_at, last_used_at } = connection
  // Undefined when the account's provider isn't in the list. The row must still work then, so the
  // next two values have fallbacks.
  const offered = providers.find(one => one.provider === provider)
  const category = offered?.category ?? 'email'
  // The listed kind decides; without a listing only imap_smtp counts as an account with
  // credentials that can be edited.
  const hasCredentials = offered ? offered.kind === 'credentials' : provider === 'imap_smtp'
  const [connected, used] = [dateLabel(connected_at), dateLabel(last_used_at)]
  // Empty facts are filtered out before joining, so an account without a display name doesn't get
  // two separators in a row.
  const facts = [
    vynAiConnectionProviderName(provider, providers),
    display_name,
    connected && `Connected ${connected}`,
    used && `Last used ${used}`,
  ]
  // Signing in again needs three things: the status needs_reauth, a listed oauth provider, and
  // that provider being available. An account with credentials gets the edit button instead,
  // whatever its status.
  return (
    <li className={styles.row}>
      <VynAiConnectionGlyph provider={provider} category={category} />
      <div className={styles.account}>
        <strong>{address}</strong>
        <p>{facts.filter(Boolean).join(' · ')}</p>
        {isErpNext && category === 'email' && <p>{texts.enterpriseEmailRow}</p>}
        {notice && (
          <p className={classes(styles.said, styles[notice.tone])} role={notice.tone === 'ok' ? 'status' : 'alert'}>
            {notice.tone === 'ok' ? <CircleCheck /> : <TriangleAlert />}
            {notice.message}
          </p>
        )}
      </div>
      <Badge tone={tones[status]}>{vynAiConnectionStatusLabel[status]}</Badge>
      <div className={styles.buttons}>
        {status === 'needs_reauth' && offered?.kind === 'oauth' && offered.available && (
          <Button size="small" loading={starting} onClick={() => onSignIn(offered)}>
            Sign in again
          </Button>
        )}
        <Button variant="ghost" size="small" aria-label={`Test ${address}`} loading={testing} onClick={onTest}>
          {testing && <Spinner />}
          Test
        </Button>
        {hasCredentials && (
          <Button variant="ghost" size="small" aria-label={`Edit credentials for ${address}`} onClick={onEdit}>
            Edit credentials
          </Button>
        )}
        <Button variant="ghost" size="small" aria-label={`Disconnect ${address}`} onClick={onDisconnect}>
          Disconnect
        </Button>
      </div>
    </li>
  )
}

/**
 * A provider that can be connected. Its button is off when the provider is unavailable, or when it
 * takes one account and has it: multiple false with connected 1 disables it, multiple true with
 * connected 1 doesn't.
 */
export const ProviderCard = ({
  offered,
  providers,
  connected,
  starting,
  onConnect,
}: {
  offered: VynAiConnectionProvider
  providers: readonly VynAiConnectionProvider[]
  /** How many accounts of it there are. */
  connected: number
  /**
   * Shows the spinner while the page asks for the sign-in to begin; it ends before the user has
   * finished in the browser.
   */
  starting: boolean
  onConnect: () => void
}) => {
  const { provider, name, category, kind, available, multiple } = offered
  // Undefined for an available provider, which drops both the paragraph and the button's title.
  // Otherwise the listed reason wins, and a missing or empty one gives way to the general
  // sentence.
  const reason = available ? undefined : offered.reason || `${name} is not available for your workspace yet.`
  return (
    <li className={styles.provider}>
      <VynAiConnectionGlyph provider={provider} category={category} />
      <div>
        <h3>{name}</h3>
        <p>{vynAiConnectionProviderSummary(provider, providers)}</p>
        {category === 'email' && <p>{texts.posCardAudience}</p>}
        {reason && <p>{reason}</p>}
        {available && connected > 0 && (
          <p className={classes(styles.said, styles.ok)}>
            <CircleCheck />
            {connected} connected
          </p>
        )}
        <Button
          title={reason}
          disabled={!available || (!multiple && connected > 0)}
          loading={starting}
          onClick={onConnect}
        >
          {starting && <Spinner />}
          {kind === 'credentials' ? 'Connect email account' : `Connect ${name}`}
        </Button>
      </div>
    </li>
  )
}
