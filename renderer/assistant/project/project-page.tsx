import { FolderOpen, Plus, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import type { VynAiProject } from '../../../shared/assistant/index.ts'
import { Button, IconButton, PageTitle, tellCutText } from '../../kit/index.ts'
import { useConversation } from '../engine/index.ts'
import { useLibraryState } from '../library/use-library.ts'
import { ProjectFiles } from './project-files.tsx'
import { ProjectForm } from './project-form.tsx'
import styles from './project-page.module.css'

const counted = (count: number, what: string): string => `${count} ${what}${count === 1 ? '' : 's'}`

/** A project in place of the conversation: what the assistant is to know in all of its chats. */
export const VynAiProjectPage = ({
  project,
  historyToggle,
  onDelete,
}: {
  project: VynAiProject
  historyToggle: ReactNode
  /** The user wants to delete the project. Whoever hears it asks once more. */
  onDelete: () => void
}) => {
  const { startNewChat } = useConversation()
  const files = useLibraryState(state => state.files.get(project.id)) ?? null
  const fileCount = files?.length ?? project.file_count
  return (
    <section aria-label={project.name} className={styles.page}>
      <header className={styles.header}>
        {historyToggle}
        <div onPointerOver={tellCutText}>
          <PageTitle>
            <FolderOpen />
            <strong>{project.name}</strong>
          </PageTitle>
          <p>{`Project · ${counted(project.chat_count, 'chat')} · ${counted(fileCount, 'file')}`}</p>
        </div>
        <Button size="small" icon={Plus} onClick={() => startNewChat({ projectId: project.id })}>
          New chat in project
        </Button>
        <IconButton label="Delete project" icon={Trash2} onClick={onDelete} />
      </header>
      <div className={styles.scroller}>
        <div className={styles.content}>
          {/* What is being written belongs to this project alone. */}
          <ProjectForm key={`form ${project.id}`} project={project} />
          <ProjectFiles key={`files ${project.id}`} projectId={project.id} files={files} fileCount={fileCount} />
        </div>
      </div>
    </section>
  )
}
