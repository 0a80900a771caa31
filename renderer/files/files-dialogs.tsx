import { type ReactNode, type SubmitEvent, useEffect, useId, useRef, useState } from 'react'
import { Button, ConfirmDialog, Dialog, messageOf, Notice, Spinner, TextField } from '../kit/index.ts'
import styles from './files.module.css'

/** Success leaves the dialog busy: whoever opened it closes it. */
const useAttempt = () => {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const attempt = async (work: () => Promise<void>): Promise<void> => {
    setBusy(true)
    setError(null)
    try {
      await work()
    } catch (failure) {
      setError(messageOf(failure, 'That could not be completed.'))
      setBusy(false)
    }
  }
  return { busy, error, attempt }
}

/** Asks for one name. The part before the extension is selected, so that typing leaves the extension alone. */
export const FilesPromptDialog = ({
  title,
  label,
  description,
  initialValue = '',
  confirmLabel,
  onCancel,
  onConfirm,
}: {
  title: string
  label: string
  description?: string
  initialValue?: string
  confirmLabel: string
  onCancel: () => void
  onConfirm: (name: string) => Promise<void>
}) => {
  const form = useId()
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState(initialValue)
  const { busy, error, attempt } = useAttempt()

  const select = () => {
    const dot = initialValue.lastIndexOf('.')
    field.current?.setSelectionRange(0, dot > 0 ? dot : initialValue.length)
    return field.current
  }
  // While it is busy the field can't hold the focus. Afterwards the name is what to mend.
  useEffect(() => {
    if (error) field.current?.focus()
  }, [error])
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    const typed = name.trim()
    if (typed !== '' && !busy) void attempt(() => onConfirm(typed))
  }

  return (
    <Dialog
      open
      title={title}
      busy={busy}
      onClose={onCancel}
      initialFocus={field}
      footer={
        <>
          <Button onClick={onCancel} disabled={busy}>
            Cancel
          </Button>
          <Button type="submit" form={form} variant="primary" disabled={busy || name.trim() === ''} aria-busy={busy}>
            {busy && <Spinner />}
            {busy ? 'Working…' : confirmLabel}
          </Button>
        </>
      }
    >
      <form id={form} className={styles.form} onSubmit={submit}>
        {description && <p>{description}</p>}
        <TextField
          ref={field}
          label={label}
          value={name}
          maxLength={255}
          disabled={busy}
          autoComplete="off"
          spellCheck={false}
          onFocus={select}
          onChange={event => setName(event.target.value)}
        />
        {error && <Notice tone="danger">{error}</Notice>}
      </form>
    </Dialog>
  )
}

export const FilesConfirmDialog = ({
  title,
  description,
  confirmLabel,
  onCancel,
  onConfirm,
}: {
  title: string
  description: ReactNode
  confirmLabel: string
  onCancel: () => void
  onConfirm: () => Promise<void>
}) => {
  const { busy, error, attempt } = useAttempt()
  return (
    <ConfirmDialog
      open
      danger
      title={title}
      confirm={busy ? 'Working…' : confirmLabel}
      busy={busy}
      error={error}
      onClose={onCancel}
      onConfirm={() => void attempt(onConfirm)}
    >
      {description}
    </ConfirmDialog>
  )
}
