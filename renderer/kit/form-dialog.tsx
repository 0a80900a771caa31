import { type ReactNode, type RefObject, type SubmitEvent, useEffect, useId } from 'react'
import { Button } from './button.tsx'
import { Dialog } from './dialog.tsx'
import styles from './form-dialog.module.css'
import { Notice } from './notice.tsx'
import { useOneRun } from './one-run.ts'
import { Spinner } from './spinner.tsx'

/**
 * A few fields, sent off by Enter or the confirming button. It stays with the reason when that fails, and gives the
 * first field the focus; whoever opened it closes it.
 */
export const FormDialog = ({
  title,
  text,
  firstField,
  isComplete,
  confirm,
  confirming,
  fallback = 'That could not be completed.',
  onCancel,
  onConfirm,
  children,
}: {
  title: string
  text?: string
  firstField: RefObject<HTMLInputElement | null>
  isComplete: boolean
  confirm: string
  /** Stands in its place meanwhile. */
  confirming: string
  /** What is said of a failure without words of its own. */
  fallback?: string
  onCancel: () => void
  onConfirm: () => Promise<void>
  /** The fields, which can't be changed while it is busy. */
  children: (busy: boolean) => ReactNode
}) => {
  const form = useId()
  const { running, failure, run } = useOneRun(fallback)
  // While it is busy the field can't hold the focus.
  useEffect(() => {
    if (failure) firstField.current?.focus()
  }, [failure, firstField])
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (isComplete) void run(onConfirm)
    else firstField.current?.focus()
  }
  return (
    <Dialog
      open
      title={title}
      busy={running}
      onClose={onCancel}
      initialFocus={firstField}
      footer={
        <>
          <Button disabled={running} onClick={onCancel}>
            Cancel
          </Button>
          <Button type="submit" form={form} variant="primary" disabled={running || !isComplete} aria-busy={running}>
            {running && <Spinner />}
            {running ? confirming : confirm}
          </Button>
        </>
      }
    >
      <form id={form} className={styles.form} onSubmit={submit}>
        {text && <p>{text}</p>}
        {children(running)}
        {failure && <Notice tone="danger">{failure}</Notice>}
      </form>
    </Dialog>
  )
}
