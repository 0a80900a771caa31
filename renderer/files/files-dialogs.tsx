/*
 * Draws the two dialogs of the files page: one takes a name, the other a confirmation. Neither
 * closes itself. The promise of the caller's onConfirm keeps the dialog busy, and a rejection is
 * shown in the dialog, which stays open for another try.
 */
import { type ReactNode, useRef, useState } from 'react'
import { FILES_MAX_FILE_NAME } from '../../shared/file-names.ts'
import { ConfirmDialog, FormDialog, TextField, useOneRun } from '../kit/index.ts'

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
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState(initialValue)
  // Blanks around a name are not sent, and blanks alone leave the form incomplete.
  const typed = name.trim()
  // In “report.pdf” the last dot is at 6, so “report” is selected. Without a dot the index is -1,
  // and in “.env” it is 0: such names are selected whole.
  const select = () => {
    const dot = initialValue.lastIndexOf('.')
    field.current?.setSelectionRange(0, dot > 0 ? dot : initialValue.length)
  }
  return (
    <FormDialog
      title={title}
      text={description}
      firstField={field}
      isComplete={typed !== ''}
      confirm={confirmLabel}
      confirming="Working…"
      onCancel={onCancel}
      onConfirm={() => onConfirm(typed)}
    >
      {busy => (
        <TextField
          ref={field}
          label={label}
          value={name}
          limits={{ maximum: FILES_MAX_FILE_NAME }}
          disabled={busy}
          autoComplete="off"
          spellCheck={false}
          onFocus={select}
          onChange={event => setName(event.target.value)}
        />
      )}
    </FormDialog>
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
  // Failures end up here as text, so the promise given to the button below can be dropped.
  const { running, failure, run } = useOneRun('That could not be completed.')
  return (
    <ConfirmDialog
      open
      danger
      closesBeside
      closeButton
      title={title}
      confirm={running ? 'Working…' : confirmLabel}
      busy={running}
      error={failure}
      onClose={onCancel}
      onConfirm={() => void run(onConfirm)}
    >
      {description}
    </ConfirmDialog>
  )
}
