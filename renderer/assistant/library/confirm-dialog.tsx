/*
 * Puts a confirmation in front of an asynchronous action: `useOneRun` runs it, and its running
 * state and failure become the dialog's busy state and error.
 */
import type { ReactNode } from 'react'
import { ConfirmDialog, useOneRun } from '../../kit/index.ts'

/** Stays with the reason when it can't be done. Whoever opened it closes it. */
export const VynAiConfirmDialog = ({
  title,
  description,
  confirmLabel,
  danger = false,
  onCancel,
  onConfirm,
}: {
  title: string
  description: ReactNode
  confirmLabel: string
  danger?: boolean
  onCancel: () => void
  /**
   * Closing after success belongs in here, since nothing follows in this component once the
   * promise resolves.
   */
  onConfirm: () => Promise<void>
}) => {
  const { running, failure, run } = useOneRun('That could not be completed.')
  return (
    <ConfirmDialog
      open
      title={title}
      confirm={confirmLabel}
      danger={danger}
      busy={running}
      closesBeside
      error={failure}
      onClose={onCancel}
      onConfirm={() => void run(onConfirm)}
    >
      {description}
    </ConfirmDialog>
  )
}
