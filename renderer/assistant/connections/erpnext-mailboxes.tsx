/*
 * Lists the mailboxes that the workspace manages itself, with how the assistant may use them and
 * whether they are ready. The accounts are read over the desktop bridge, and `useReading` turns
 * the state of that query into what the panel shows. Nothing is edited here: the footer links to
 * the user's settings in ERPNext.
 */
import { useQuery } from '@tanstack/react-query'
import { ExternalLink } from 'lucide-react'
import type { RendererSession } from '../../../shared/session.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Badge, buttonLook, Notice, ReadNotice, RetryButton, useReading } from '../../kit/index.ts'
import { nativeMailReason, vynAiAccountScope } from '../../shell/index.ts'
import { VynAiConnectionGlyph } from './connection-glyph.tsx'
import { Loading, Panel } from './connection-parts.tsx'
import { counted, mailboxAccess, texts } from './connection-words.ts'
import styles from './connections.module.css'

/** Read at every opening: they are managed elsewhere. */
const useErpNextMailboxes = (session: RendererSession) =>
  useQuery({
    queryKey: ['communication-accounts', 'mailboxes', vynAiAccountScope(session)],
    // The key includes the scope of the session, so a cached answer is looked up under the scope
    // it was read for. Because it is stale at once, opening the panel again reads anew, and a
    // failure is reported without another attempt.
    queryFn: () => desktopBridge().communications.accountsWithStatus(),
    staleTime: 0,
    retry: false,
  })

/** The mailboxes of the workspace itself, from which the assistant replies. */
export const ErpNextMailboxes = ({ session }: { session: RendererSession }) => {
  // One query feeds both the rows and the loading and error states, so they speak of the same
  // reading.
  const query = useErpNextMailboxes(session)
  const { data } = query
  const { loading, error, retry, problem } = useReading(query)
  // The answer can hold accounts from other sources, which are dropped here. Before there is data
  // the list is empty too, so the text for no mailboxes may only be chosen after loading and
  // errors are ruled out.
  const mailboxes = data?.accounts.filter(({ source }) => source === 'erpnext') ?? []
  const settings = `${session.siteUrl.replace(/\/$/, '')}/app/user/${encodeURIComponent(session.user.id)}`
  // The count appears once there is data, so an unfinished reading does not claim zero mailboxes.
  // A `problem` is shown above the content and does not replace it, and an account without a label
  // goes by its address.
  return (
    <Panel title="Your ERPNext mailboxes" note={data && counted(mailboxes.length, 'mailbox', 'mailboxes')}>
      {problem && (
        <div className={styles.line}>
          <ReadNotice problem={{ ...problem, message: texts.mailboxLoadError }} />
        </div>
      )}
      {loading ? (
        <Loading>Loading your ERPNext mailboxes…</Loading>
      ) : error ? (
        <div className={styles.line}>
          <Notice tone="danger" action={<RetryButton retry={retry} />}>
            {texts.mailboxLoadError}
          </Notice>
        </div>
      ) : mailboxes.length === 0 ? (
        <p className={styles.line}>{nativeMailReason(data?.native?.code, data?.native?.reason)}</p>
      ) : (
        <ul aria-label="ERPNext mailboxes">
          {mailboxes.map(account => (
            <li key={account.key} className={styles.row}>
              <VynAiConnectionGlyph />
              <div className={styles.account}>
                <strong>{account.label || account.address}</strong>
                <p>
                  {account.address} · {mailboxAccess(account)}
                </p>
              </div>
              {account.status === 'configured' ? (
                <Badge tone="success">Configured</Badge>
              ) : (
                <Badge tone="warning">Needs password in ERPNext</Badge>
              )}
            </li>
          ))}
        </ul>
      )}
      <footer>
        <p>
          Vyn AI reads these as you and replies from them; in Auto mode every send needs your approval on a card.
          Managed in ERPNext under User &gt; Email Accounts.
        </p>
        <a href={settings} target="_blank" rel="noreferrer" className={buttonLook}>
          <ExternalLink />
          Open ERPNext mail settings
        </a>
      </footer>
    </Panel>
  )
}
