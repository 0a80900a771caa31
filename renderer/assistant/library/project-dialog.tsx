import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import {
  MAX_PROJECT_DESCRIPTION_LENGTH,
  MAX_PROJECT_NAME_LENGTH,
  type VynAiProjectInput,
} from '../../../shared/assistant/index.ts'
import { Button, Dialog, Notice, Spinner, TextArea, TextField, useOneRun } from '../../kit/index.ts'
import styles from './project-dialog.module.css'

/** Whoever opened it closes it once the project is there. */
export const VynAiProjectDialog = ({
  onCancel,
  onCreate,
}: {
  onCancel: () => void
  onCreate: (input: VynAiProjectInput) => Promise<void>
}) => {
  const form = useId()
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState('')
  const [description, setDescription] = useState('')
  const { running, failure, run } = useOneRun('That project could not be created.')
  const isValid = name.trim() !== ''
  // While it is busy the field can't hold the focus.
  useEffect(() => {
    if (failure) field.current?.focus()
  }, [failure])
  const submit = (event: FormEvent) => {
    event.preventDefault()
    const about = description.trim()
    if (isValid) void run(() => onCreate({ name: name.trim(), ...(about !== '' && { description: about }) }))
    else field.current?.focus()
  }
  return (
    <Dialog
      open
      title="New project"
      busy={running}
      onClose={onCancel}
      initialFocus={field}
      footer={
        <>
          <Button disabled={running} onClick={onCancel}>
            Cancel
          </Button>
          <Button type="submit" form={form} variant="primary" disabled={running || !isValid} aria-busy={running}>
            {running && <Spinner />}
            {running ? 'Creating…' : 'Create project'}
          </Button>
        </>
      }
    >
      <form id={form} className={styles.form} onSubmit={submit}>
        <p>Group related chats, give Vyn standing instructions for them, and keep reference files together.</p>
        <TextField
          ref={field}
          label="Name"
          required
          maxLength={MAX_PROJECT_NAME_LENGTH}
          placeholder="Q3 pricing review"
          autoComplete="off"
          disabled={running}
          value={name}
          onChange={event => setName(event.target.value)}
        />
        <TextArea
          label={
            <>
              Description <small>Optional</small>
            </>
          }
          maxLength={MAX_PROJECT_DESCRIPTION_LENGTH}
          placeholder="What this project is for"
          disabled={running}
          value={description}
          onChange={event => setDescription(event.target.value)}
        />
        {failure && <Notice tone="danger">{failure}</Notice>}
      </form>
    </Dialog>
  )
}
