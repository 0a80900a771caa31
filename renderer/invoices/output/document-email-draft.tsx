/*
 * Writes an e-mail around a previewed PDF and saves it as a draft through the desktop bridge;
 * nothing is sent from here. The outer component chooses between nothing, a button and the form,
 * and the form holds what is typed for as long as it is mounted. On saving, the trimmed fields are
 * turned into a signature, which tells both whether this very e-mail is already saved and whether
 * a retry may use its earlier key again. After a successful save the mail data is refreshed.
 */
import { useQueryClient } from '@tanstack/react-query'
import { Mail, Save } from 'lucide-react'
import { type FormEvent, useEffect, useRef, useState } from 'react'
import { documentEmailLimits } from '../../../shared/communications.ts'
import type { DocumentPdfSnapshot, DocumentPdfTarget } from '../../../shared/document-pdf.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, Notice, SelectField, Spinner, TextArea, TextField, useOneRun, useUnsaved } from '../../kit/index.ts'
import { nativeMailReason, navigate, refreshAfter } from '../../shell/index.ts'
import styles from './output.module.css'
import { useMailAccounts } from './output-queries.ts'

export interface DocumentEmailDraftProps extends DocumentPdfTarget {
  /** Null until a PDF has been previewed: nothing can be written before, but the button has its place. */
  preview: DocumentPdfSnapshot | null
  /** Something else is being done with the invoice. */
  disabled: boolean
  onBusyChange: (busy: boolean) => void
}

/** Writes an e-mail with the previewed PDF and saves it in the Outbox. Only a PDF that the server keeps can go along. */
export const DocumentEmailDraft = (props: DocumentEmailDraftProps) => {
  // Closed again during render, not in an effect: React renders anew at once, and as open is then
  // false the condition doesn't repeat. When a later preview arrives, the form stays closed until
  // the button is pressed.
  const [open, setOpen] = useState(false)
  const { preview, disabled } = props
  // Another way to make the PDF, chosen after a preview, ends the e-mail with it.
  if (!preview && open) setOpen(false)
  // No preview keeps a disabled button in place, but a preview without a receiptId removes the
  // whole section.
  if (preview && !preview.receiptId) return null
  return (
    <section className={open ? styles.panel : undefined} aria-label="Invoice email draft">
      {open && preview ? (
        <EmailForm {...props} preview={preview} />
      ) : (
        <Button
          icon={Mail}
          disabled={disabled || !preview}
          title={preview ? undefined : 'Preview the PDF first'}
          onClick={() => setOpen(true)}
        >
          Draft email
        </Button>
      )}
    </section>
  )
}

/**
 * Mounted only while open, so closing it discards what was typed. If one preview directly replaces
 * another, the text stays, but the new previewId makes it an unsaved e-mail.
 */
const EmailForm = ({
  doctype,
  name,
  preview,
  disabled,
  onBusyChange,
}: DocumentEmailDraftProps & { preview: DocumentPdfSnapshot }) => {
  const [accountKey, setAccountKey] = useState('')
  const [recipient, setRecipient] = useState('')
  // Only the first value: a name that changes later doesn't rewrite the subject.
  const [subject, setSubject] = useState(`${doctype} ${name}`)
  const [message, setMessage] = useState('Please find the document attached.')
  /** Every try to save the same e-mail has the same key, so that the service keeps it once. */
  const operation = useRef({ signature: '', key: '' })
  // Undefined until the first success, which no signature equals, so a new form never counts as
  // saved.
  const [savedSignature, setSavedSignature] = useState<string>()
  const { running, failure, run } = useOneRun('The email draft could not be saved.', onBusyChange)
  const client = useQueryClient()
  const { data, error, isPending } = useMailAccounts()
  // An account without a canSend flag is left out too. The list is also empty while loading, which
  // is why the notice below waits for data.
  const accounts = (data?.accounts ?? []).filter(({ canSend }) => canSend === true)

  // These trimmed values are checked, compared and sent, while the inputs keep what was typed. A
  // trailing space therefore doesn't make another e-mail.
  const typed = { recipient: recipient.trim(), subject: subject.trim(), message: message.trim() }
  // As JSON the fields stay apart: "ab", "c" and "a", "bc" give different signatures. The
  // recipient is compared in lower case but sent as typed.
  const signature = JSON.stringify([
    doctype,
    name,
    preview.previewId,
    accountKey,
    typed.recipient.toLowerCase(),
    typed.subject,
    typed.message,
  ])
  // Any edit that alters the signature allows saving again, and undoing it brings the saved state
  // back.
  const isSaved = signature === savedSignature
  const fixed = disabled || running
  // The subject and message start filled in, so only a recipient marks the e-mail as worth
  // keeping.
  useUnsaved(() => typed.recipient !== '' && !isSaved)
  const form = useRef<HTMLFormElement>(null)
  // The button that opened it is gone, and the focus with it.
  useEffect(() => form.current?.querySelector('button')?.focus(), [])

  const save = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault()
    if (disabled || isSaved) return
    void run(async () => {
      // The required attribute accepts a message of spaces; the trimmed values don't.
      if (!accountKey || !typed.recipient || !typed.subject || !typed.message) {
        throw new Error('Complete the email account, recipient, subject and message.')
      }
      // Set before the call, so a failed attempt leaves its key for the next one. Pressing save
      // again with the same text reuses the key; changing the subject first makes a new one. Only
      // the latest signature is remembered.
      if (operation.current.signature !== signature) operation.current = { signature, key: crypto.randomUUID() }
      const saved = await desktopBridge().communications.draftDocumentEmail({
        doctype,
        name,
        previewId: preview.previewId,
        accountKey,
        ...typed,
        idempotencyKey: operation.current.key,
      })
      // Thrown before the signature is stored, so the e-mail stays unsaved and can be tried again
      // under the same key.
      if (saved.status !== 'draft') throw new Error('The server did not return a saved draft.')
      // The signature from the render that started the save, so it describes what was sent.
      setSavedSignature(signature)
      // Not awaited: the draft is saved whether or not the refresh has finished.
      void refreshAfter(client, 'mail')
    })
  }

  // Only an explicit false gives the native mail reason; without that information the general
  // sentence is used.
  const noAccount =
    data?.native?.available === false
      ? nativeMailReason(data.native.code, data.native.reason)
      : 'No available sending account is connected.'
  return (
    <form ref={form} className={styles.form} onSubmit={save}>
      <header>
        <h3>Draft email</h3>
        <p className={styles.note}>
          Attach {preview.filename} from the selected preview. Saving creates an Outbox draft.
        </p>
      </header>
      <SelectField
        label="Email account"
        value={accountKey}
        choices={[
          { value: '', label: 'Choose a connected account' },
          ...accounts.map(({ key, label, address }) => ({ value: key, label: `${label || address} · ${address}` })),
        ]}
        disabled={fixed}
        onChange={setAccountKey}
      />
      {isPending && (
        <p role="status" className={styles.loading}>
          <Spinner /> Loading accounts…
        </p>
      )}
      {error && <Notice tone="danger">{error.message}</Notice>}
      {data && !error && accounts.length === 0 && <Notice tone="warning">{noAccount}</Notice>}
      <TextField
        label="Recipient"
        type="email"
        required
        maxLength={documentEmailLimits.recipient}
        value={recipient}
        disabled={fixed}
        onChange={event => setRecipient(event.target.value)}
      />
      <TextField
        label="Subject"
        required
        limits={{ maximum: documentEmailLimits.subject }}
        value={subject}
        disabled={fixed}
        onChange={event => setSubject(event.target.value)}
      />
      <TextArea
        label="Message"
        required
        rows={5}
        maxLength={documentEmailLimits.message}
        value={message}
        disabled={fixed}
        onChange={event => setMessage(event.target.value)}
      />
      <div className={styles.actions}>
        {isSaved && (
          <p role="status" className={styles.saved}>
            Draft saved in Outbox. It has not been sent.{' '}
            <Button variant="text" onClick={() => navigate('/outbox')}>
              Open Outbox
            </Button>
          </p>
        )}
        <Button
          type="submit"
          variant="primary"
          icon={Save}
          loading={running}
          disabled={disabled || !accountKey || accounts.length === 0 || isSaved}
        >
          Save email draft
        </Button>
      </div>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </form>
  )
}
