/*
 * Lets a chat be dragged from its row onto a project or out of all projects, and reports the drop
 * to the caller. The start of a drag stores the chat's id in a ref and in the drag's own data. The
 * targets then accept the drag and note which of them lies under it, and the drop clears both
 * before it calls `onMove`.
 */
import { type DragEvent, useCallback, useRef, useState } from 'react'
import { dragLeaves } from '../../kit/index.ts'

/** A project, or null for the chats outside all projects. */
type DropTarget = number | null

/** Chats are dragged onto projects, and out of them. */
export const useChatDrags = (onMove: (chatId: number, target: DropTarget) => void) => {
  const dragged = useRef<number | null>(null)
  // Wrapped in an object because null is a target too: `{ target: null }` means the place outside
  // all projects, plain null means no target at all.
  const [over, setOver] = useState<{ target: DropTarget } | null>(null)
  const end = useCallback(() => {
    dragged.current = null
    setOver(null)
  }, [])
  const chat = useCallback(
    (id: number) => ({
      draggable: true as const,
      onDragStart: ({ dataTransfer }: DragEvent) => {
        dragged.current = id
        dataTransfer.effectAllowed = 'move'
        dataTransfer.setData('text/plain', String(id))
      },
      onDragEnd: end,
    }),
    [end],
  )
  const accept = (target: DropTarget) => (event: DragEvent) => {
    // While a drag is under way the browser shows only the types of its data, not the content.
    // Plain text is therefore let through here and looked at on the drop.
    if (dragged.current === null && !event.dataTransfer.types.includes('text/plain')) return
    // Without this the browser would not allow a drop here.
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    // The event repeats for as long as the pointer is above the target, so the state is set only
    // when the target changes.
    if (over?.target !== target) setOver({ target })
  }
  return {
    isOver: (target: DropTarget) => over !== null && over.target === target,
    /** The same function at every drawing, so that no row is drawn anew for it. */
    chat,
    target: (target: DropTarget) => ({
      onDragEnter: accept(target),
      onDragOver: accept(target),
      onDragLeave: (event: DragEvent) => {
        // The next target can be entered before this one is left. The state then names the next
        // one already and must stay.
        if (dragLeaves(event)) setOver(current => (current?.target === target ? null : current))
      },
      onDrop: (event: DragEvent) => {
        event.preventDefault()
        const carried = event.dataTransfer.getData('text/plain')
        // Without a remembered id the dragged text must be a whole number from 1 up: "42" gives
        // 42, while "0", "007" or a word gives null and moves nothing.
        const id = dragged.current ?? (/^[1-9]\d*$/.test(carried) ? Number(carried) : null)
        end()
        if (id !== null) onMove(id, target)
      },
    }),
  }
}

export type ChatDrags = ReturnType<typeof useChatDrags>
