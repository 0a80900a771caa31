/*
 * Shows one folder of the business's files and lets an account that may write upload, move and
 * manage what is in it. The place holds the folder, the open question and the folders just made;
 * the listing follows from the account, folder and settled search. Rows merge that listing with
 * the folders just made. Pressed and dropped uploads both end in one function, which fixes the
 * target folder and the extraction when it is called. Runs and notices live outside the component,
 * so they outlast a page that is drawn anew.
 */
import { FolderOpen, FolderPlus, FolderUp, SearchX, Upload } from 'lucide-react'
import { type CSSProperties, useEffect, useState } from 'react'
import { isBlockedFileName } from '../../shared/assistant/blocked-files.ts'
import { FILES_ROOT_FOLDER } from '../../shared/file-names.ts'
import {
  FILE_NOT_PERMITTED,
  type FilesListing,
  folderCrumbs,
  type WorkspaceFileItem,
} from '../../shared/workspace-files.ts'
import {
  Button,
  CheckBox,
  classes,
  comeIntoView,
  messageOf,
  Notice,
  RecordList,
  RecordListFailure,
  RecordListHeader,
  RecordListLoading,
  RecordListNotice,
  RecordListPagination,
  RecordListState,
  RecordListToolbar,
  useOneRun,
} from '../kit/index.ts'
import { ListSearch } from '../record-frame/index.ts'
import { filesAccount, publishWorkspaceFilesOff, useAppStore, useDebouncedValue } from '../shell/index.ts'
import { useFileDrops } from './file-drops.ts'
import styles from './files.module.css'
import { files } from './files-bridge.ts'
import { useFilesListing } from './files-queries.ts'
import { FilesQuestions } from './files-questions.tsx'
import { FilesTable } from './files-table.tsx'
import { FilesUnavailableState } from './files-unavailable.tsx'
import { FolderPath } from './folder-path.tsx'
import { usePlace } from './place.ts'
import { useRowActions } from './row-actions.ts'
import { FilesUploadPanel } from './upload-panel.tsx'
import {
  cancelUpload,
  clearUploads,
  isFilesPageOf,
  openUploads,
  retryUpload,
  showNotice,
  startUpload,
  useUploads,
} from './uploads.ts'

/**
 * Made once, as building a collator costs far more than comparing with it.
 */
const byFileName = new Intl.Collator()

/** Folders first, by name; files as the back end sorts them. */
const rowsOf = (listed: readonly WorkspaceFileItem[], made: readonly WorkspaceFileItem[]): WorkspaceFileItem[] => {
  // The filters and the spread make new arrays, so sorting never reorders the cached listing.
  const folders = listed.filter(({ isFolder }) => isFolder)
  // A remembered folder gives way to the listed one of the same name: with “A” made and “A”
  // listed, one row is shown.
  const known = new Set(folders.map(({ name }) => name))
  return [
    ...[...made.filter(({ name }) => !known.has(name)), ...folders].sort((left, right) =>
      byFileName.compare(left.fileName, right.fileName),
    ),
    ...listed.filter(({ isFolder }) => !isFolder),
  ]
}

/**
 * Tells the total over all pages, not the number of rows on show.
 */
const describe = ({ total }: FilesListing, search: string): string =>
  search === ''
    ? `${total} ${total === 1 ? 'item' : 'items'} in this folder`
    : `${total} ${total === 1 ? 'result' : 'results'} for “${search}”`

/** Follows each file by itself, so that the list isn't drawn anew for it. */
const UploadProgress = ({ extract }: { extract: boolean }) => {
  // Taken without a selector, so each change to an entry redraws this component and leaves the
  // page around it alone.
  const { entries, run, unmade } = useUploads()
  // Takes the box as it is when the retry is pressed, not as it was when the upload began.
  const retry = (ids: readonly string[]) => void retryUpload(ids, extract)
  return (
    <FilesUploadPanel
      entries={entries}
      running={run !== null}
      isComplete={unmade.length === 0}
      onRetry={id => retry([id])}
      onRetryFailed={() => retry(entries.filter(({ status }) => status === 'failed').map(({ id }) => id))}
      onCancel={cancelUpload}
      onClear={clearUploads}
    />
  )
}

/** The business's documents and folders, one folder at a time. */
export const FilesPage = ({ canWrite: mayWrite }: { canWrite: boolean }) => {
  // May be missing for a moment; each use below allows for that.
  const session = useAppStore(state => state.session)
  const account = filesAccount(session)
  const vyn = session?.backend === 'vyn'
  // Vyn POS names its root with an empty string, so a check for a missing folder must not treat ''
  // as none.
  const root = vyn ? '' : FILES_ROOT_FOLDER
  const place = usePlace(account, root)
  const { folder, placeholderFolders } = place

  const [search, setSearch] = useState('')
  // Trimmed before the delay, so a blank typed at the end asks for nothing new.
  const settled = useDebouncedValue(search.trim())
  // An emptied field shows the folder at once.
  const settledSearch = search.trim() === '' ? '' : settled
  const [extractAfterUpload, setExtractAfterUpload] = useState(false)

  // Selects a boolean, which changes only when a run starts or ends, not with each file.
  const uploading = useUploads(state => state.run !== null)
  const notice = useUploads(state => state.notice)
  // The arrow passes on what openUploads returns, and React runs it as the cleanup when the
  // account changes or the page goes. With braces around the call the uploads would not hear that
  // the page was left.
  useEffect(() => openUploads(account), [account])

  // Vyn POS folders are asked for without pages.
  const { listing, pages, ...reading } = useFilesListing(account, folder, settledSearch, { paged: !vyn })
  const unavailable = listing?.unavailable
  // Files that are switched off take all writing away, whatever the account may do otherwise.
  const canWrite = mayWrite && !unavailable
  useEffect(() => {
    // Runs again for a renewed session too, so the new session also learns that its files are off.
    if (unavailable && session) publishWorkspaceFilesOff(session, unavailable.reason)
  }, [unavailable, session])

  // Empty until the first answer, so folders just made can already be rows. They are left out of a
  // search, which they might not match, and out of folders other than their own.
  const listed = listing?.items ?? []
  const items = rowsOf(listed, settledSearch === '' ? placeholderFolders.filter(one => one.folder === folder) : [])
  // The actions are worked out once for all rows; their number also sets the width of the column
  // through a style property below.
  const { actions, busyRow, open, move } = useRowActions(place, { items, canWrite, vyn })
  // The search is emptied so that the folder's content shows instead of the old results; a notice
  // about the folder left behind goes too.
  const openFolder = (path: string) => {
    place.go(path)
    setSearch('')
    showNotice('')
  }

  // The folder is that of the drawing in which the press or drop took place. If the user opens
  // another while the dialog is up, the files still go to the first.
  const upload = (paths: readonly string[]) => startUpload(paths, { folder, extract: extractAfterUpload })
  /** The system's dialogs leave the page usable, and come a moment after the press. */
  const choosing = useOneRun('')
  // While one dialog is open a further press does nothing. The fallback text is empty because
  // failures are caught inside and never reach it.
  const choose = (ask: () => Promise<readonly string[]>, fallback: string) =>
    choosing.run(async () => {
      try {
        // Not awaited: the run ends with the choice, and from then on the state of the upload
        // disables the buttons.
        void upload(await ask())
      } catch (failure) {
        // The user may have left or changed accounts while the dialog was open; the notice is
        // meant only for the page of the account that asked.
        if (isFilesPageOf(account)) showNotice(messageOf(failure, fallback))
      }
    })
  const uploadFiles = () => choose(() => files().selectFiles(), 'Files could not be chosen.')
  const uploadFolder = () =>
    choose(async () => {
      const path = await files().selectFolder()
      // No choice becomes an empty list, so both dialogs hand on the same type.
      return path === null ? [] : [path]
    }, 'The folder could not be chosen.')
  const uploadDropped = async (dropped: FileList, folders: readonly string[]) => {
    const names = Array.from(dropped, file => file.name)
    // Refuses only when each item is a blocked file: “run.exe” alone is turned away, “run.exe”
    // with a folder goes on, and so does a folder named “chart.js”. The length is checked because
    // every is true for an empty list.
    if (names.length > 0 && names.every(name => isBlockedFileName(name) && !folders.includes(name))) {
      showNotice(names.length === 1 ? FILE_NOT_PERMITTED : 'Those file types are not permitted for security reasons.')
      return
    }
    const paths = await files().dropPaths(dropped)
    // No path came back for any item, an empty drop included, so the user is pointed to the
    // dialog.
    if (paths.length === 0) showNotice('Orvanta could not read the dropped files. Use Upload files instead.')
    else await upload(paths)
  }
  const drops = useFileDrops({
    // What is dropped on a dialog isn't meant for the folder behind it.
    canWrite: canWrite && place.question === null,
    onMove: move,
    // Started without waiting, since a drop handler has nobody to hand the promise to.
    onFiles: (...dropped) => void uploadDropped(...dropped),
  })

  const start = { name: root, label: 'Files' }
  // In Vyn POS the root has no name of its own in a path, so it is put in front: “A/B” gives Files
  // and then the crumbs of “A/B”.
  const steps = vyn ? [start, ...folderCrumbs(folder)] : folderCrumbs(folder)
  // The listing's own crumbs win; until they arrive the path is worked out here, so the heading
  // doesn't stay empty while a folder loads.
  const crumbs = listing?.breadcrumbs ?? (folder === root ? [start] : steps)

  // The states below exclude each other in this order: loading, failure, files switched off, rows,
  // no match, empty folder. The drop handlers of the page sit on the outermost element. A folder's
  // row stops only the drop of a row, so system files dropped on it still reach the page and are
  // uploaded into the folder on show.
  return (
    <div {...drops.page} className={styles.page}>
      <RecordList
        className={classes(styles.files, drops.dropActive && styles.dropActive)}
        style={{ '--action-count': actions.length } as CSSProperties}
      >
        <RecordListHeader
          className={styles.header}
          title={
            <FolderPath crumbs={crumbs} dropTarget={drops.dropTarget} dropProps={drops.folder} onOpen={openFolder} />
          }
          // An empty line keeps the place until the figure is there.
          description={
            !unavailable && <span aria-live="polite">{listing ? describe(listing, settledSearch) : '\u00a0'}</span>
          }
          actions={
            <>
              <ListSearch
                label="Search files"
                placeholder="Search files and folders"
                value={search}
                onChange={setSearch}
              />
              {canWrite && (
                <>
                  <Button icon={FolderPlus} onClick={() => place.ask({ ask: 'new folder' })}>
                    New folder
                  </Button>
                  <Button icon={FolderUp} disabled={uploading} onClick={uploadFolder}>
                    Upload folder
                  </Button>
                  <Button variant="primary" icon={Upload} disabled={uploading} onClick={uploadFiles}>
                    Upload files
                  </Button>
                </>
              )}
            </>
          }
        />
        {canWrite && (
          <RecordListToolbar className={styles.toolbar}>
            <CheckBox checked={extractAfterUpload} onChange={setExtractAfterUpload}>
              Extract after upload
            </CheckBox>
            <small>Zips are kept as one file unless this is ticked. Up to 20 files per batch, 26 MB each.</small>
            <small>Drop files or folders anywhere on this list to upload them here.</small>
          </RecordListToolbar>
        )}
        {notice && (
          <div key={notice.text} ref={notice.tone === 'danger' ? comeIntoView : undefined} className={styles.notice}>
            <Notice tone={notice.tone} dismissLabel="Dismiss notice" onDismiss={() => showNotice('')}>
              {notice.text}
            </Notice>
          </div>
        )}
        <RecordListNotice problem={reading.problem} />
        <UploadProgress extract={extractAfterUpload} />
        {reading.loading ? (
          <RecordListLoading title="Loading your files…" />
        ) : reading.error ? (
          <RecordListFailure error={reading.error} retry={reading.retry} />
        ) : unavailable ? (
          <FilesUnavailableState reason={unavailable.reason} />
        ) : items.length > 0 ? (
          <FilesTable
            items={items}
            vyn={vyn}
            searching={settledSearch !== ''}
            actions={actions}
            busyRow={busyRow}
            onOpen={item => (item.isFolder ? openFolder(item.name) : void open(item))}
            rowProps={({ name, isFolder }) => ({
              ...drops.row(name),
              ...(isFolder && drops.folder(name)),
              className: classes(drops.dropTarget === name && styles.dropTarget),
            })}
          />
        ) : settledSearch !== '' ? (
          <RecordListState icon={SearchX} title="Nothing matches" description="Try a different search." />
        ) : (
          <RecordListState
            icon={FolderOpen}
            title="This folder is empty"
            description={
              canWrite
                ? 'Upload files, drop them here, or create a folder to get started.'
                : 'Files uploaded to your workspace will appear here.'
            }
          />
        )}
        {!unavailable && listing && pages.count > 1 && (
          <RecordListPagination
            page={pages.current}
            pages={pages.count}
            onPrevious={() => pages.turnTo(pages.current - 1)}
            onNext={() => pages.turnTo(pages.current + 1)}
          />
        )}
        <FilesQuestions place={place} vyn={vyn} />
      </RecordList>
    </div>
  )
}
