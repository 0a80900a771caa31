/*
 * Shows the recorded mail and the Outbox as a list that can be filtered, read page by page and
 * opened message by message. The chosen kind, role and target go to `useCommunicationHistory`,
 * whose merged records become `Message` rows; a second query supplies the mailbox addresses.
 * Neither query is enabled while `isOn` is false. The open message and the running save are kept
 * here rather than in the rows, so there is at most one of each for the whole list.
 */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { CommunicationKind, CommunicationTarget } from '../../shared/communications.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import {
  Button,
  classes,
  comeIntoView,
  Notice,
  ReadNotice,
  SelectField,
  Spinner,
  ToggleGroup,
  Told,
  useFocusKept,
  useOneRun,
  useReading,
} from '../kit/index.ts'
import styles from './communications.module.css'
import { type RoleFilter, useCommunicationAccounts, useCommunicationHistory } from './mail-queries.ts'
import { Message } from './message.tsx'

export interface CommunicationHistoryProps {
  /** Only the mail about this record, and only once the user asks for it. */
  target?: CommunicationTarget
  /**
   * Read when the component mounts. A later change of this prop doesn't switch the list; only the
   * toggle does.
   */
  initialKind?: CommunicationKind
}

const kinds = [
  { value: 'communications', label: 'Communications' },
  { value: 'outbox', label: 'Outbox' },
] as const
/**
 * The empty value stands for no filter: the query then leaves `assistantRole` out instead of
 * sending an empty one.
 */
const roles = [
  { value: '', label: 'All assistants' },
  { value: 'sales', label: 'Sales' },
  { value: 'accounting', label: 'Accounting' },
] as const

/**
 * Counts what is loaded so far, not what exists: 0 gives "No messages", 1 gives "1 message
 * loaded", 5 gives "5 messages loaded". Messages that were left out aren't counted.
 */
const messagesLabel = (count: number) =>
  count === 0 ? 'No messages' : `${count} ${count === 1 ? 'message' : 'messages'} loaded`

export const CommunicationHistory = ({ target, initialKind = 'communications' }: CommunicationHistoryProps) => {
  const [kind, setKind] = useState<CommunicationKind>(initialKind)
  const [role, setRole] = useState<RoleFilter>('')
  // The id of the open message. Holding a single id is what closes one message when another is
  // opened.
  const [expanded, setExpanded] = useState<string | null>(null)
  // Without a target the reading starts at once; with one it waits for the button. This is decided
  // at mount, and nothing sets it back to false.
  const [isOn, setOn] = useState(target === undefined)
  const { query, refresh, records, leftOut } = useCommunicationHistory(kind, target, role, isOn)
  const { loading, error, problem, nextProblem } = useReading(query)
  const accounts = useCommunicationAccounts(isOn)
  // One run for the whole list: while it lasts, `saving.running` disables the save buttons of the
  // open message, whichever attachment was chosen.
  const saving = useOneRun('The attachment could not be saved.')
  /** What is read behind the page by itself isn't shown. */
  const refreshing = useOneRun('')
  // Both of these runs disable the very button that started them, so the keyboard focus is at
  // stake for as long as they last.
  useFocusKept(query.isFetchingNextPage || saving.running)

  // The promise is dropped here because a failure is shown through `saving.failure` below the
  // list. An attachment is found by both ids, its own and that of its message.
  const save = (messageId: string, attachmentId: string) =>
    void saving.run(async () => {
      await desktopBridge().communications.downloadAttachment({ messageId, attachmentId })
    })
  // The fallback also stands there while the accounts are still being read or if they couldn't be,
  // so a message never waits for its address.
  const addressOf = (accountKey: string) =>
    accounts.data?.find(({ key }) => key === accountKey)?.address ?? 'Account details unavailable'

  return (
    <section aria-label="Communication history" className={classes(styles.history, !target && styles.panel)}>
      <header>
        <div>
          <h2>{target ? 'Communication history' : 'Communications and Outbox'}</h2>
          <p>
            Messages recorded by Vyn AI and saved email drafts. Existing ERP mailbox history is shown separately when
            available.
          </p>
        </div>
        {isOn && (
          <Button icon={RefreshCw} loading={loading || refreshing.running} onClick={() => void refreshing.run(refresh)}>
            Refresh history
          </Button>
        )}
      </header>
      {!isOn && <Button onClick={() => setOn(true)}>Load communication history</Button>}
      {isOn && (
        <>
          <div className={styles.filters}>
            <ToggleGroup
              label="History source"
              choices={kinds}
              value={kind}
              onChange={chosen => {
                // The same message id can turn up under the other kind too. Without closing it, a
                // message opened in one list would stand open in the other.
                setKind(chosen)
                setExpanded(null)
              }}
            />
            <span aria-hidden="true">Assistant</span>
            <SelectField
              label="Assistant role"
              quietLabel
              choices={roles}
              value={role}
              onChange={chosen => {
                // Closes the message for the same reason as above: another role gives another
                // list, in which the same id may or may not occur.
                setRole(chosen)
                setExpanded(null)
              }}
            />
          </div>
          <Told>{loading || error ? '' : messagesLabel(records.length)}</Told>
          {loading && (
            <p role="status" className={styles.line}>
              <Spinner /> Loading history…
            </p>
          )}
          {error && <Notice tone="danger">{error.message}</Notice>}
          <ReadNotice problem={problem} />
          {!error && query.data && records.length + leftOut === 0 && (
            <p className={styles.line}>
              No {kind === 'outbox' ? 'Outbox messages' : 'communications'} have been recorded
              {target && ' for this record'}.
            </p>
          )}
          {!error && records.length > 0 && (
            <ul className={styles.messages}>
              {records.map(record => (
                <Message
                  key={record.id}
                  record={record}
                  kind={kind}
                  account={addressOf(record.accountKey)}
                  expanded={record.id === expanded}
                  saving={saving.running}
                  onToggle={() => setExpanded(record.id === expanded ? null : record.id)}
                  onSave={attachment => save(record.id, attachment)}
                />
              ))}
            </ul>
          )}
          {!error && leftOut > 0 && (
            <Notice tone="info">
              {leftOut === 1 ? '1 message can’t be read and isn’t' : `${leftOut} messages can’t be read and aren’t`}{' '}
              listed here.
            </Notice>
          )}
          {nextProblem && !nextProblem.busy && <Notice tone="danger">{nextProblem.message}</Notice>}
          {query.hasNextPage && (
            <div className={styles.line}>
              <Button disabled={query.isFetching} onClick={() => void query.fetchNextPage()}>
                {query.isFetchingNextPage ? 'Loading…' : 'Load more history'}
              </Button>
            </div>
          )}
          {saving.failure && (
            <div ref={comeIntoView}>
              <Notice tone="danger">{saving.failure}</Notice>
            </div>
          )}
        </>
      )}
    </section>
  )
}
