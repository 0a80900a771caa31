/*
 * Shows at most one dialog, chosen by the question held in place, and carries out the change it
 * confirms. A handler awaits its bridge call, adjusts the placeholder folders where that applies,
 * then refreshes the listing and sets the question back to null, which closes the dialog. A
 * failure that is thrown on skips those last steps, so the question stays set.
 */
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { failureKind } from '../kit/index.ts'
import { files } from './files-bridge.ts'
import { FilesConfirmDialog, FilesPromptDialog } from './files-dialogs.tsx'
import { type Place, without } from './place.ts'
import { changing, isFilesPageOf, isUploadingInto, refreshFiles } from './uploads.ts'

/** The dialogs for a new folder, another name and a deletion, and what they lead to. */
export const FilesQuestions = ({ place, vyn }: { place: Place; vyn: boolean }) => {
  const { account, folder, question, ask, changePlaceholders } = place
  const close = () => ask(null)
  const done = () => {
    refreshFiles()
    close()
  }

  const createFolder = async (name: string) => {
    const { item } = await changing(files().createFolder({ name, parent: folder }))
    // The page may show another account by the time the answer comes. Writing to this place then
    // would replace what is held for the new account.
    if (!isFilesPageOf(account)) return
    // Taking out the same name first keeps one entry when the folder is already listed.
    if (vyn) changePlaceholders(folders => [...without(folders, item.name), item])
    done()
  }
  const rename = async ({ name, fileName, isFolder }: WorkspaceFileItem, typed: string) => {
    if (typed === fileName) return close()
    const { item } = await changing(files().rename({ name, fileName: typed }))
    if (!isFilesPageOf(account)) return
    // Looked up by the old name, as the returned item may carry a new one.
    if (vyn && isFolder) changePlaceholders(folders => folders.map(one => (one.name === name ? item : one)))
    done()
  }
  const remove = async ({ name }: WorkspaceFileItem) => {
    // Thrown before the call, so nothing is deleted while uploads into the folder run.
    if (isUploadingInto(name)) throw new Error('Files are still being uploaded to this folder.')
    try {
      await changing(files().delete({ names: [name] }))
    } catch (failure) {
      // An earlier try has done it, whose answer was lost.
      if (failureKind(failure) !== 'gone') throw failure
    }
    changePlaceholders(folders => without(folders, name))
    done()
  }

  if (!question) return null
  if (question.ask === 'new folder')
    return (
      <FilesPromptDialog
        title="New folder"
        label="Folder name"
        confirmLabel="Create folder"
        onCancel={close}
        onConfirm={createFolder}
      />
    )
  // The questions left are rename and delete, and both carry an item.
  const { item } = question
  const kind = item.isFolder ? 'folder' : 'file'
  if (question.ask === 'rename')
    return (
      <FilesPromptDialog
        title={`Rename ${kind}`}
        label="New name"
        initialValue={item.fileName}
        confirmLabel="Rename"
        onCancel={close}
        onConfirm={typed => rename(item, typed)}
      />
    )
  return (
    <FilesConfirmDialog
      title={`Delete this ${kind}?`}
      description={
        <>
          <strong>{item.fileName}</strong> {item.isFolder && 'and everything inside it '}
          will be removed from your workspace. This cannot be undone.
        </>
      }
      confirmLabel="Delete"
      onCancel={close}
      onConfirm={() => remove(item)}
    />
  )
}
