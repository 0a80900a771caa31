/*
 * Draws the projects in the rail, each as a collapsible block with its chats onto which other
 * chats can be dropped. The projects, their loading and failure, and which of them are expanded
 * come from the library, while the chats come through a function of the caller. The section
 * chooses between loading, failure, a note and the list, and passes the drag helpers down, so that
 * each block can take drops and mark itself while a chat is above it.
 */
import { ChevronRight, Folder, FolderOpen, Plus } from 'lucide-react'
import type { VynAiChatSummary, VynAiProject } from '../../../shared/assistant/index.ts'
import { classes, PlainIconButton } from '../../kit/index.ts'
import quiet from '../../styles/quiet.module.css'
import { useConversation, useConversationState } from '../engine/index.ts'
import { useLibraryState, useVynAiLibrary } from '../library/use-library.ts'
import type { ChatDrags } from './chat-drags.ts'
import { ChatRows } from './chat-row.tsx'
import styles from './rail.module.css'
import { RailLoading, RailNote, RailProblem, RailSection } from './rail-section.tsx'

/** Every project with its chats. During a search only those where it finds any, all of them open. */
export const VynAiProjects = ({
  chatsOf,
  searching,
  drags,
  onNewProject,
  onOpenProject,
}: {
  /**
   * Must give only the matches during a search, because a project for which it gives nothing is
   * then hidden.
   */
  chatsOf: (projectId: number) => readonly VynAiChatSummary[]
  searching: boolean
  drags: ChatDrags
  onNewProject: () => void
  /**
   * When it is left out, a click on a project's name expands or collapses the project instead.
   */
  onOpenProject?: (projectId: number) => void
}) => {
  const { toggleProjects, refreshProjects } = useVynAiLibrary()
  const projects = useLibraryState(state => state.projects)
  const isLoading = useLibraryState(state => state.projectsLoading)
  const error = useLibraryState(state => state.projectsError)
  const open = useLibraryState(state => state.projectsOpen)
  // With three projects and matches in one, only that one is drawn. The heading still counts all
  // three.
  const shown = searching ? projects.filter(({ id }) => chatsOf(id).length > 0) : projects

  const content = () => {
    // This and the next check ask for an empty list, so projects that are already there stay on
    // view during a refresh and after one that failed.
    if (projects.length === 0 && isLoading) return <RailLoading>Loading projects…</RailLoading>
    if (projects.length === 0 && error)
      return <RailProblem onAction={() => void refreshProjects()}>{error}</RailProblem>
    // Reached with projects in the library too, when a search has hidden them all; the words tell
    // the two cases apart.
    if (shown.length === 0) return <RailNote>{searching ? 'No project chats match.' : 'No projects yet.'}</RailNote>
    return shown.map(project => (
      <Project
        key={project.id}
        project={project}
        chats={chatsOf(project.id)}
        searching={searching}
        drags={drags}
        onOpen={onOpenProject}
      />
    ))
  }
  return (
    <RailSection
      label="Projects"
      title="Projects"
      count={projects.length}
      open={open}
      onToggle={toggleProjects}
      action={<PlainIconButton label="New project" icon={Plus} onClick={onNewProject} />}
    >
      {content()}
    </RailSection>
  )
}

/**
 * The number beside the name is the project's own `chat_count` and not the length of `chats`, so a
 * search does not change it.
 */
const Project = ({
  project: { id, name, description, chat_count },
  chats,
  searching,
  drags,
  onOpen,
}: {
  project: VynAiProject
  chats: readonly VynAiChatSummary[]
  searching: boolean
  drags: ChatDrags
  onOpen?: (projectId: number) => void
}) => {
  const { startNewChat } = useConversation()
  const { toggleProject } = useVynAiLibrary()
  const isExpanded = useLibraryState(state => state.expandedProjects.has(id))
  const isShown = useConversationState(state => state.projectPageId === id)
  // The drop handlers sit on the whole block, so its chats and its note belong to the target as
  // well as its name.
  const isUnderChat = drags.isOver(id)
  // A search opens the project without touching the stored set, so each one is as before when the
  // search ends. Toggling during a search does change the set, but shows only afterwards.
  const open = isExpanded || searching
  return (
    <div
      className={classes(styles.project, isShown && styles.shown, isUnderChat && styles.target)}
      {...drags.target(id)}
    >
      <div className={styles.name}>
        <PlainIconButton
          label={`${open ? 'Collapse' : 'Expand'} ${name}`}
          icon={ChevronRight}
          aria-expanded={open}
          className={styles.expand}
          onClick={() => toggleProject(id)}
        />
        <button
          type="button"
          title={description || name}
          aria-current={isShown ? 'page' : undefined}
          onClick={() => (onOpen ?? toggleProject)(id)}
        >
          {open ? <FolderOpen /> : <Folder />}
          <strong>{name}</strong>
          <small>
            {chat_count}
            <span className={quiet.quiet}> {chat_count === 1 ? 'chat' : 'chats'}</span>
          </small>
        </button>
        <PlainIconButton
          label={`New chat in ${name}`}
          title="New chat in this project"
          icon={Plus}
          className={styles.newChat}
          onClick={() => startNewChat({ projectId: id })}
        />
      </div>
      {open &&
        (chats.length > 0 ? (
          <ChatRows label={`Chats in ${name}`} chats={chats} />
        ) : (
          <RailNote>{isUnderChat ? 'Drop to move here' : 'No chats yet'}</RailNote>
        ))}
    </div>
  )
}
