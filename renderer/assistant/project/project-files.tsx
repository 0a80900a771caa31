/*
 * Shows the files of a project and lets the user add and remove them. The section picks between
 * unread, empty and filled, and owns the one error notice, to which the list reports through
 * onError. Changes go through the library, and the files come in as props.
 */
import { File, Paperclip, X } from 'lucide-react'
import { useState } from 'react'
import { MAX_PROJECT_FILES, type VynAiProjectFile } from '../../../shared/assistant/index.ts'
import { Button, fileSize, IconButton, messageOf, Notice, Spinner, Tooltip, tellCutText } from '../../kit/index.ts'
import { useConversation, useConversationState } from '../engine/index.ts'
import { useLibraryState, useVynAiLibrary } from '../library/use-library.ts'
import { addProjectFile } from './add-project-file.ts'
import styles from './project-page.module.css'

/** What the assistant reads for every chat of the project. */
export const ProjectFiles = ({
  projectId,
  files,
  fileCount,
}: {
  projectId: number
  /** Null until they were read. */
  files: readonly VynAiProjectFile[] | null
  /**
   * Given apart from the files, so the limit can lock the button even while they are still unread.
   */
  fileCount: number
}) => {
  const conversation = useConversation()
  const library = useVynAiLibrary()
  // Lives in the conversation and not in this component, so the button is still busy when the
  // section goes away and returns during an upload.
  const isAdding = useConversationState(state => state.addingProjectFile)
  const [error, setError] = useState('')
  // With a limit of 20, a project with 19 files takes one more. A count above the limit locks the
  // button too.
  const isFull = fileCount >= MAX_PROJECT_FILES
  const add = async () => {
    // An old failure must not stand beside a new attempt. Closing the file chooser without a
    // choice is no failure and shows nothing.
    setError('')
    try {
      await addProjectFile(conversation, library, projectId)
    } catch (failure) {
      setError(messageOf(failure, 'That file could not be added.'))
    }
  }
  return (
    <section aria-label="Project files" className={styles.files}>
      <header>
        <div>
          <h2>Files</h2>
          <small>{`Reference material Vyn reads for every chat here · up to ${MAX_PROJECT_FILES}`}</small>
        </div>
        <Tooltip text={isFull ? `A project holds up to ${MAX_PROJECT_FILES} files` : 'Add a file (up to 25 MB)'}>
          <span>
            <Button size="small" icon={Paperclip} loading={isAdding} disabled={isFull} onClick={() => void add()}>
              {isAdding ? 'Adding…' : 'Add files'}
            </Button>
          </span>
        </Tooltip>
      </header>
      {error && (
        <Notice tone="danger" dismissLabel="Dismiss notice" onDismiss={() => setError('')}>
          {error}
        </Notice>
      )}
      {files === null ? (
        <Unread projectId={projectId} />
      ) : files.length === 0 ? (
        <p>No files yet. Add price lists, policies or anything Vyn should keep in mind.</p>
      ) : (
        <FileList projectId={projectId} files={files} onError={setError} />
      )}
    </section>
  )
}

/**
 * Shown while the files are null: with an error the reading has failed and can be tried again,
 * without one it is taken to be still going on.
 */
const Unread = ({ projectId }: { projectId: number }) => {
  const { loadProjectFiles } = useVynAiLibrary()
  const error = useLibraryState(state => state.filesError)
  if (error)
    return (
      <p role="status">
        {error}{' '}
        <Button variant="text" onClick={() => void loadProjectFiles(projectId)}>
          Retry
        </Button>
      </p>
    )
  return (
    <p role="status" className={styles.loading}>
      <Spinner />
      Loading files…
    </p>
  )
}

const FileList = ({
  projectId,
  files,
  onError,
}: {
  projectId: number
  files: readonly VynAiProjectFile[]
  onError: (error: string) => void
}) => {
  const { removeProjectFile } = useVynAiLibrary()
  // The id of the file that is being removed. While it is set all remove buttons are disabled, so
  // removals run one at a time, and only the button of that file looks busy.
  const [removing, setRemoving] = useState<string | null>(null)
  const remove = async (id: string) => {
    onError('')
    setRemoving(id)
    try {
      await removeProjectFile(projectId, id)
    } catch (failure) {
      onError(messageOf(failure, 'That file could not be removed.'))
    } finally {
      // Has to run after a failure too, or no file could be removed until the list is mounted
      // again.
      setRemoving(null)
    }
  }
  return (
    <ul onPointerOver={tellCutText}>
      {files.map(({ id, name, size }) => (
        <li key={id}>
          <File />
          <strong>{name}</strong>
          <small>{fileSize(size)}</small>
          <IconButton
            label={`Remove ${name}`}
            tooltip="Remove from project"
            icon={X}
            busy={removing === id}
            disabled={removing !== null}
            onClick={() => void remove(id)}
          />
        </li>
      ))}
    </ul>
  )
}
