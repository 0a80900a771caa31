/*
 * Turns the page's one dialog value into the dialog for it, or into nothing. The kind picks the
 * branch and brings along the chat or project it is about. The library does the work, while the
 * parent owns the value and hears through onClose that the dialog is done.
 */
import type { VynAiChatSummary, VynAiProject } from '../../../shared/assistant/index.ts'
import { VynAiConfirmDialog } from '../library/confirm-dialog.tsx'
import { VynAiProjectDialog } from '../library/project-dialog.tsx'
import { useVynAiLibrary } from '../library/use-library.ts'

/** One at a time. */
export type PageDialog =
  | { kind: 'new-project' }
  | { kind: 'delete-chat'; chat: VynAiChatSummary }
  | { kind: 'delete-project'; project: VynAiProject }

export const PageDialogs = ({
  dialog,
  onClose,
  onOpenProject,
}: {
  dialog: PageDialog | null
  onClose: () => void
  onOpenProject: (projectId: number) => void
}) => {
  const { createProject, deleteChat, deleteProject } = useVynAiLibrary()
  switch (dialog?.kind) {
    case 'new-project':
      return (
        <VynAiProjectDialog
          onCancel={onClose}
          onCreate={async input => {
            // The id exists only once the project was created, so closing and opening wait for it.
            // A failure skips both and goes back to the dialog as a rejected promise.
            const { id } = await createProject(input)
            onClose()
            onOpenProject(id)
          }}
        />
      )
    case 'delete-chat':
      return (
        <VynAiConfirmDialog
          danger
          title="Delete this chat?"
          description={`“${dialog.chat.title}” and everything Vyn AI said in it will be removed. This cannot be undone.`}
          confirmLabel="Delete chat"
          onCancel={onClose}
          onConfirm={async () => {
            // Closing waits for the deletion, so a failure leaves the dialog open.
            await deleteChat(dialog.chat.id)
            onClose()
          }}
        />
      )
    case 'delete-project':
      return (
        <VynAiConfirmDialog
          danger
          title={`Delete “${dialog.project.name}”?`}
          description="The project's instructions and files are removed. Its chats are kept and move back to your chat list."
          confirmLabel="Delete project"
          onCancel={onClose}
          onConfirm={async () => {
            await deleteProject(dialog.project.id)
            onClose()
          }}
        />
      )
  }
  return null
}
