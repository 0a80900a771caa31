// Two kinds of drags meet on the page: its own rows, which move, and files of the system, which are uploaded. Each is
// told by its type, and neither is ever taken for the other.

import { type DragEvent, useState } from 'react'
import { dragLeaves } from '../kit/index.ts'

const ROW_DRAG_TYPE = 'application/x-orvanta-file'

const isRowDrag = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes(ROW_DRAG_TYPE)

/** A file and a folder look alike in the list of files. This can be asked only while the drop is being told. */
const foldersIn = ({ dataTransfer }: DragEvent): string[] =>
  [...(dataTransfer.items ?? [])]
    .map(item => item.webkitGetAsEntry())
    .flatMap(entry => (entry?.isDirectory ? [entry.name] : []))

export const useFileDrops = ({
  canWrite,
  onMove,
  onFiles,
}: {
  canWrite: boolean
  onMove: (name: string, folder: string) => void
  /** With the names of those that are folders. */
  onFiles: (files: FileList, folders: readonly string[]) => void
}) => {
  const [dropActive, setDropActive] = useState(false)
  const [dropTarget, setDropTarget] = useState<string | null>(null)
  return {
    /** Files of the system are over the page. */
    dropActive,
    /** The folder under a dragged row. */
    dropTarget,
    row: (name: string) => ({
      draggable: canWrite,
      onDragStart: ({ dataTransfer }: DragEvent) => {
        dataTransfer.setData(ROW_DRAG_TYPE, name)
        dataTransfer.effectAllowed = 'move'
      },
    }),
    folder: (path: string) => ({
      onDragOver: (event: DragEvent) => {
        if (!canWrite || !isRowDrag(event)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
        setDropTarget(path)
      },
      onDragLeave: (event: DragEvent) => {
        if (dragLeaves(event)) setDropTarget(null)
      },
      onDrop: (event: DragEvent) => {
        if (!isRowDrag(event)) return
        event.preventDefault()
        event.stopPropagation()
        setDropTarget(null)
        onMove(event.dataTransfer.getData(ROW_DRAG_TYPE), path)
      },
    }),
    page: {
      onDragOver: (event: DragEvent) => {
        if (!canWrite || isRowDrag(event)) return
        event.preventDefault()
        setDropActive(true)
      },
      onDragLeave: (event: DragEvent) => {
        if (dragLeaves(event)) setDropActive(false)
      },
      onDrop: (event: DragEvent) => {
        if (isRowDrag(event)) return
        event.preventDefault()
        setDropActive(false)
        if (canWrite) onFiles(event.dataTransfer.files, foldersIn(event))
      },
    },
  }
}
