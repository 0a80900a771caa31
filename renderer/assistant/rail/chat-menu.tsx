/*
 * Builds the entries of a chat's menu. Renaming and deleting are handed back to the caller, while
 * archiving and moving go straight to the library. Whether the chat is archived decides the words,
 * the icon and the direction of the archive entry, and an archived chat gets no entry for moving.
 */
import { Archive, ArchiveRestore, Folder, Pencil, Trash2 } from 'lucide-react'
import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { MenuFact, MenuItem, MenuSeparator, MenuSubmenu } from '../../kit/index.ts'
import { useLibraryState, useVynAiLibrary } from '../library/use-library.ts'

/** What can be done with a chat. */
export const ChatMenuItems = ({
  chat,
  onRename,
  onDelete,
}: {
  chat: VynAiChatSummary
  onRename: () => void
  onDelete: () => void
}) => {
  const { isArchivedChat, archiveChat } = useVynAiLibrary()
  const isArchived = isArchivedChat(chat)
  return (
    <>
      <MenuItem icon={Pencil} onSelect={onRename}>
        Rename
      </MenuItem>
      {!isArchived && <MoveItem chat={chat} />}
      <MenuItem icon={isArchived ? ArchiveRestore : Archive} onSelect={() => void archiveChat(chat.id, !isArchived)}>
        {isArchived ? 'Unarchive' : 'Archive'}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} danger onSelect={onDelete}>
        Delete
      </MenuItem>
    </>
  )
}

/**
 * Offers each project and, after them, a way out of all of them, with a mark at the place where
 * the chat is now. Leaving is a move to null.
 */
const MoveItem = ({ chat: { id, project_id } }: { chat: VynAiChatSummary }) => {
  const { moveChat } = useVynAiLibrary()
  const projects = useLibraryState(state => state.projects)
  // The fixed words serve a chat whose project is not in the list. They also come out for a chat
  // without a project, but the menu then leaves the detail away.
  const current = projects.find(project => project.id === project_id)?.name ?? 'In a project'
  return (
    <MenuSubmenu icon={Folder} label="Move to project" detail={project_id === null ? undefined : current}>
      {projects.map(project => (
        <MenuItem key={project.id} chosen={project.id === project_id} onSelect={() => void moveChat(id, project.id)}>
          {project.name}
        </MenuItem>
      ))}
      <MenuItem chosen={project_id === null} onSelect={() => void moveChat(id, null)}>
        No project
      </MenuItem>
      {projects.length === 0 && <MenuFact>No projects yet</MenuFact>}
    </MenuSubmenu>
  )
}
