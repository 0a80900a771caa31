/*
 * Draws one message of the history: a summary button and, while it is expanded, its details,
 * notices, plain text and attachments. It holds no state; the list passes in `expanded` and
 * `saving` and hears of clicks through `onToggle` and `onSave`. `detailsOf` gives the details in a
 * fixed order, and the rendering skips those without a value. The kind of list decides whose
 * addresses the summary shows and whether attachments can be saved.
 */
import { ChevronDown, ChevronUp, Download, Paperclip } from 'lucide-react'
import type { CommunicationKind, CommunicationRecord, MailAddress } from '../../shared/communications.ts'
import { Badge, Button, dateAndTimeLabel, endlessWordLook, Notice, statusTone, type Tone } from '../kit/index.ts'
import styles from './communications.module.css'

/**
 * `uncertain` is as alarming as `failed`, because the mail may have gone out. A status that isn't
 * listed, such as `draft`, is left to `statusTone`.
 */
const tones: Readonly<Record<string, Tone>> = {
  queued: 'warning',
  sending: 'info',
  failed: 'danger',
  uncertain: 'danger',
  received: 'neutral',
}

/** One line; empty for nobody. */
const addresses = (list: readonly MailAddress[]): string =>
  list.map(({ name, email }) => (name ? `${name} <${email}>` : email)).join(', ')

/**
 * Null and the empty string both mean that the row is left out, so a message without `cc` has no
 * "Cc" row. "To" is the exception and says that nobody is recorded. The labels serve as React
 * keys, so they must differ from one another.
 */
const detailsOf = (record: CommunicationRecord, account: string): (readonly [string, string | null])[] => {
  // Within this function `document` is the record's reference, not the page's global of that name.
  const { nativeReference: document } = record
  return [
    ['From', addresses(record.from)],
    ['To', addresses(record.to) || 'No recipient recorded'],
    ['Cc', addresses(record.cc)],
    ['Bcc', addresses(record.bcc)],
    ['Account', account],
    ['Assistant', record.assistantRole === 'accounting' ? 'Accounting' : 'Sales'],
    ['Sent', record.sentAt],
    ['Failed', record.failedAt],
    ['Cancelled', record.cancelledAt],
    ['Provider message', record.providerMessageId],
    ['Message-ID', record.messageIdHeader],
    ['Sent copy', record.sentCopyStatus?.replaceAll('_', ' ') ?? null],
    ['Document', document && `${document.doctype} ${document.name}`],
  ]
}

/**
 * The body and the attachments are rendered only while the message is expanded, so a long list of
 * closed messages stays light.
 */
export const Message = ({
  record,
  kind,
  account,
  expanded,
  saving,
  onToggle,
  onSave,
}: {
  record: CommunicationRecord
  /**
   * The list in which the message is shown, which can't be told from the record itself.
   */
  kind: CommunicationKind
  /** The address of the mailbox that holds it. */
  account: string
  /**
   * Decided by the list, which compares ids; the row can't open itself.
   */
  expanded: boolean
  /** An attachment is on its way. */
  saving: boolean
  onToggle: () => void
  /**
   * Gets the attachment's id alone. The list adds the id of the message.
   */
  onSave: (attachmentId: string) => void
}) => {
  const { subject, status, bodyText, createdAt, attachments, from, to, direction, isWhole } = record
  const isOutbox = kind === 'outbox'
  // The summary names the other side: the recipients of outgoing mail, the senders of incoming
  // mail. In the Outbox it is the recipients whatever `direction` says, so an Outbox draft marked
  // `incoming` with an empty `to` shows "No recipient" and not its sender.
  const others = isOutbox || direction === 'outgoing' ? addresses(to) : addresses(from)
  return (
    <li>
      <button type="button" className={styles.summary} aria-expanded={expanded} onClick={onToggle}>
        <span>
          <strong>{subject || '(No subject)'}</strong>
          <small>{others || (isOutbox && 'No recipient')}</small>
        </span>
        <span>
          <Badge tone={statusTone(status, tones)}>{status}</Badge>
          <small>{dateAndTimeLabel(createdAt, 'Time unavailable')}</small>
        </span>
        {expanded ? <ChevronUp /> : <ChevronDown />}
      </button>
      {expanded && (
        <div className={styles.message}>
          <dl>
            {detailsOf(record, account).map(
              ([label, value]) =>
                value && (
                  <div key={label}>
                    <dt>{label}</dt>
                    <dd>{value}</dd>
                  </div>
                ),
            )}
          </dl>
          <div>
            {status === 'draft' && <Notice tone="info">This draft has not been sent.</Notice>}
            {status === 'uncertain' && (
              <Notice tone="danger">
                The provider outcome is uncertain. Check the mailbox before requesting another send.
              </Notice>
            )}
            {!isWhole && <Notice tone="info">This message is too long or unusual to be shown in full.</Notice>}
            <pre dir="auto" style={endlessWordLook(bodyText)}>
              {bodyText || 'No plain text body was stored.'}
            </pre>
            {attachments.length > 0 && (
              <ul>
                {attachments.map(({ id, name, mimeType, size }) => (
                  <li key={id}>
                    <Paperclip />
                    <span>
                      <strong>{name}</strong>
                      <small>
                        {mimeType} · {size.toLocaleString()} bytes
                      </small>
                    </span>
                    {isOutbox && (
                      <Button size="small" icon={Download} disabled={saving} onClick={() => onSave(id)}>
                        Save attachment
                      </Button>
                    )}
                  </li>
                ))}
              </ul>
            )}
          </div>
        </div>
      )}
    </li>
  )
}
