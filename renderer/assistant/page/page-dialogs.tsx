import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { VynAiConfirmDialog } from '../library/confirm-dialog.tsx'
import { VynAiProjectDialog } from '../library/project-dialog.tsx'
import { useVynAiLibrary } from '../library/use-library.ts'

/** One at a time. */
export type PageDialog = { kind: 'new-project' } | { kind: 'delete-chat'; chat: VynAiChatSummary }

export const PageDialogs = ({ dialog, onClose }: { dialog: PageDialog | null; onClose: () => void }) => {
  const { createProject, deleteChat } = useVynAiLibrary()
  switch (dialog?.kind) {
    case 'new-project':
      return (
        <VynAiProjectDialog
          onCancel={onClose}
          onCreate={async input => {
            await createProject(input)
            onClose()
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
            await deleteChat(dialog.chat.id)
            onClose()
          }}
        />
      )
  }
  return null
}
