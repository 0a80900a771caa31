/*
 * Builds the row buttons for the files and the handlers that open and move an item. Downloading,
 * opening, extracting and moving go through withRow, which shares one runner, marks the row as
 * busy and turns a failure into a notice. Renaming and deleting only put a question into place,
 * for a dialog to carry out. Asking Vyn AI hands over a reference to the item and then changes the
 * page.
 */
import { Download, ExternalLink, PackageOpen, Pencil, Sparkles, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { isWithinFolder } from '../../shared/file-names.ts'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { messageOf, useFocusKept, useOneRun } from '../kit/index.ts'
import { navigate, referenceFor, referenceSourceFor, requestVynAiReferences, useAppStore } from '../shell/index.ts'
import { files } from './files-bridge.ts'
import { isZip, type RowAction } from './files-table.tsx'
import { type Place, without } from './place.ts'
import { extractionNotice } from './skip-reasons.ts'
import { changing, isFilesPageOf, refreshFiles, showNotice } from './uploads.ts'

const askVynAi = (item: WorkspaceFileItem) => {
  // Read once at the click; nothing here needs to follow later changes of the store.
  const { session, collapseSidebar } = useAppStore.getState()
  requestVynAiReferences([referenceFor(item, referenceSourceFor(session))])
  collapseSidebar()
  navigate('/vyn-ai')
}

/** What can be done with a row. Whatever transfers or moves a file runs one at a time; a second one is ignored. */
export const useRowActions = (
  { account, ask, changePlaceholders }: Place,
  { items, canWrite, vyn }: { items: readonly WorkspaceFileItem[]; canWrite: boolean; vyn: boolean },
) => {
  const { running, run } = useOneRun('')
  useFocusKept(running)
  /** Whose action ran last. */
  const [row, setRow] = useState('')
  // Failures end here and do not reach the caller, which is why move can drop the promise.
  const withRow = ({ name }: WorkspaceFileItem, action: () => Promise<unknown>, fallback: string) =>
    run(async () => {
      // Set inside the run, so an action that is ignored does not take the busy mark from the row
      // at work.
      setRow(name)
      showNotice('')
      try {
        await action()
      } catch (failure) {
        // A late failure is not shown once the user has left this account's files.
        if (isFilesPageOf(account)) showNotice(messageOf(failure, fallback))
      }
    })

  const download = (item: WorkspaceFileItem) =>
    withRow(item, () => files().download({ item }), 'The file could not be downloaded.')
  const open = (item: WorkspaceFileItem) => withRow(item, () => files().open({ item }), 'The file could not be opened.')
  const extract = (item: WorkspaceFileItem) =>
    withRow(
      item,
      async () => {
        const { items: extracted, skipped } = await changing(files().unzip({ item }))
        // With nothing skipped the text is empty, which leaves no warning.
        if (isFilesPageOf(account)) showNotice(extractionNotice(extracted.length, skipped), 'warning')
        refreshFiles()
      },
      'The archive could not be extracted.',
    )
  const move = (name: string, folder: string) => {
    const item = items.find(one => one.name === name)
    // Nothing is sent for a row that is no longer listed, without write access, for a drop on the
    // folder the item is already in, or for a folder dropped within itself.
    if (!item || !canWrite || item.folder === folder || (item.isFolder && isWithinFolder(folder, name))) return
    void withRow(
      item,
      async () => {
        await changing(files().move({ names: [name], folder }))
        // The item has left its old name, so a placeholder kept under that name would show a
        // folder that is gone.
        changePlaceholders(folders => without(folders, name))
        refreshFiles()
      },
      'The move could not be completed.',
    )
  }

  const isFile = ({ isFolder }: WorkspaceFileItem) => !isFolder
  const actions: (RowAction | false)[] = [
    { icon: Sparkles, tooltip: 'Ask Vyn AI about this', name: 'Ask Vyn AI about', run: askVynAi },
    { icon: Download, tooltip: 'Download', name: 'Download', offered: isFile, run: download },
    { icon: ExternalLink, tooltip: 'Open', name: 'Open', offered: isFile, run: open },
    canWrite &&
      !vyn && { icon: PackageOpen, tooltip: 'Extract into a folder', name: 'Extract', offered: isZip, run: extract },
    canWrite && { icon: Pencil, tooltip: 'Rename', name: 'Rename', run: item => ask({ ask: 'rename', item }) },
    canWrite && { icon: Trash2, tooltip: 'Delete', name: 'Delete', run: item => ask({ ask: 'delete', item }) },
  ]
  // The row keeps its name after the run, so running decides whether it counts as busy. Actions
  // that are ruled out stand as false in the list and are filtered here.
  return { actions: actions.filter(action => action !== false), busyRow: running ? row : null, open, move }
}
