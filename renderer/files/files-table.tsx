/*
 * Draws a folder's content or a search result as a table, with a link that opens the item and a
 * set of action buttons on a row. It holds no state: the caller passes the items, the actions, the
 * row that is busy and the drag handlers, and clicks go back through onOpen and run. An item's
 * name serves as its row id, so busyRow is compared with it, while fileName is the text that is
 * shown.
 */
import { FileArchive, FileText, Folder, type LucideIcon } from 'lucide-react'
import type { HTMLAttributes } from 'react'
import { isZipFileName } from '../../shared/file-names.ts'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import {
  cells,
  classes,
  PlainIconButton,
  RecordListHead,
  RecordListHeadCell,
  RecordListRow,
  RecordListRowLink,
  RecordListTable,
  Spinner,
  Tooltip,
} from '../kit/index.ts'
import { RecordRows } from '../record-frame/index.ts'
import { modifiedLabel, sizeLabel } from './file-labels.ts'
import styles from './files.module.css'

export interface RowAction {
  icon: LucideIcon
  tooltip: string
  /** The accessible name, before the file's own. */
  name: string
  /** Offered for every row when absent. A row without it leaves its place free. */
  offered?: (item: WorkspaceFileItem) => boolean
  /**
   * The result is not awaited here; the table learns that a row is busy only from busyRow.
   */
  run: (item: WorkspaceFileItem) => void
}

/**
 * A folder named like an archive does not count, so it gets the folder icon and no offer to
 * extract.
 */
export const isZip = ({ isFolder, fileName }: WorkspaceFileItem): boolean => !isFolder && isZipFileName(fileName)

const iconOf = (item: WorkspaceFileItem): LucideIcon => (item.isFolder ? Folder : isZip(item) ? FileArchive : FileText)

export const FilesTable = ({
  items,
  vyn,
  searching,
  actions,
  busyRow,
  onOpen,
  rowProps,
}: {
  items: readonly WorkspaceFileItem[]
  /**
   * Only changes how the size is worded.
   */
  vyn: boolean
  /** What is found lies in other folders, which are then named. */
  searching: boolean
  actions: readonly RowAction[]
  /**
   * The name of the item whose action is running, or null when there is none.
   */
  busyRow: string | null
  onOpen: (item: WorkspaceFileItem) => void
  /** Dragging and dropping. */
  rowProps: (item: WorkspaceFileItem) => HTMLAttributes<HTMLDivElement>
}) => (
  <RecordListTable label="Files" rowCount={items.length + 1}>
    <RecordListHead>
      <RecordListHeadCell>Name</RecordListHeadCell>
      <RecordListHeadCell>Size</RecordListHeadCell>
      <RecordListHeadCell>Modified</RecordListHeadCell>
      <RecordListHeadCell numeric>Actions</RecordListHeadCell>
    </RecordListHead>
    <RecordRows rows={items.map(item => ({ id: item.name, item }))}>
      {({ id, item }, place) => {
        // Shows the spinner instead of the icon and disables the row's buttons. The link is
        // disabled for a file only, so a busy folder can still be opened.
        const busy = busyRow === id
        const Icon = iconOf(item)
        // A search hit in Home/In shows "Home/In", and one with an empty folder shows "Files".
        // Outside a search the MIME type comes first, then "Folder". A file without a type gives a
        // falsy value, and the second line and the description are left out.
        const detail = searching ? item.folder || 'Files' : item.mimeType || (item.isFolder && 'Folder')
        // The rest is spread on the row, and its draggable flag also decides whether the link gets
        // the grab style.
        const { className, ...drag } = rowProps(item)
        return (
          <RecordListRow
            key={id}
            {...place}
            {...drag}
            className={className}
            aria-label={`${item.isFolder ? 'Folder' : 'File'} ${item.fileName}`}
          >
            <span role="cell">
              <RecordListRowLink
                aria-label={item.fileName}
                aria-description={detail || undefined}
                disabled={busy && !item.isFolder}
                className={classes(drag.draggable && styles.grab)}
                // The second half of a double click would open what the folder has put under the pointer.
                onClick={({ detail }) => detail > 1 || onOpen(item)}
              >
                <span className={cells.primary}>
                  <span className={cells.avatar}>{busy ? <Working /> : <Icon />}</span>
                  <span>
                    <strong>{item.fileName}</strong>
                    {detail && <small aria-hidden="true">{detail}</small>}
                  </span>
                </span>
              </RecordListRowLink>
            </span>
            <span role="cell" className={styles.plain}>
              {sizeLabel(item, vyn)}
            </span>
            <span role="cell" className={styles.plain}>
              {modifiedLabel(item.modified)}
            </span>
            <span role="cell" className={styles.actions}>
              {actions.map(({ icon, tooltip, name, offered, run }, column) => {
                // Only an explicit false hides the button; a missing test gives undefined and
                // passes. The hidden one still uses up its index, so the third action stays in
                // grid column 3 when the second is not offered.
                if (offered?.(item) === false) return null
                return (
                  <Tooltip key={tooltip} text={tooltip}>
                    <PlainIconButton
                      label={`${name} ${item.fileName}`}
                      title={undefined}
                      icon={icon}
                      disabled={busy}
                      style={{ gridColumn: column + 1 }}
                      onClick={() => run(item)}
                    />
                  </Tooltip>
                )
              })}
            </span>
          </RecordListRow>
        )
      }}
    </RecordRows>
  </RecordListTable>
)

/**
 * Gives the spinner a name for screen readers, since it takes the place of the icon.
 */
const Working = () => (
  <span role="img" aria-label="Working">
    <Spinner />
  </span>
)
