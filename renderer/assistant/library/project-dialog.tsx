/*
 * Collects a name and an optional description for a new project and hands them to onCreate. The
 * text of both fields is held here, while FormDialog is told whether the form is complete and what
 * to call on confirming, and hands back the busy flag that disables the fields.
 */
import { useRef, useState } from 'react'
import {
  MAX_PROJECT_DESCRIPTION_LENGTH,
  MAX_PROJECT_NAME_LENGTH,
  type VynAiProjectInput,
} from '../../../shared/assistant/index.ts'
import { FormDialog, TextArea, TextField } from '../../kit/index.ts'

/** Whoever opened it closes it once the project is there. */
export const VynAiProjectDialog = ({
  onCancel,
  onCreate,
}: {
  onCancel: () => void
  onCreate: (input: VynAiProjectInput) => Promise<void>
}) => {
  const field = useRef<HTMLInputElement>(null)
  // Kept as typed. Trimming on each change would swallow the space between two words while the
  // user is still typing.
  const [name, setName] = useState('')
  const [description, setDescription] = useState('')
  // A description of blanks only becomes empty here, and onConfirm then leaves the key out instead
  // of sending an empty text.
  const about = description.trim()
  return (
    <FormDialog
      title="New project"
      text="Group related chats, give Vyn standing instructions for them, and keep reference files together."
      firstField={field}
      isComplete={name.trim() !== ''}
      confirm="Create project"
      confirming="Creating…"
      fallback="That project could not be created."
      onCancel={onCancel}
      onConfirm={() => onCreate({ name: name.trim(), ...(about !== '' && { description: about }) })}
    >
      {busy => (
        <>
          <TextField
            ref={field}
            label="Name"
            required
            limits={{ maximum: MAX_PROJECT_NAME_LENGTH }}
            placeholder="Q3 pricing review"
            autoComplete="off"
            disabled={busy}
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
            disabled={busy}
            value={description}
            onChange={event => setDescription(event.target.value)}
          />
        </>
      )}
    </FormDialog>
  )
}
