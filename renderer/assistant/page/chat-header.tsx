/*
 * Renders the top bar of the assistant: the toggle of the chat history, a heading for the open
 * chat, the state of its turn with a stop button, and the controls for other features.
 * `ChatHeader` itself just arranges them. Heading and stop button read what they show through
 * hooks, while the rail, the tasks and the opening of a project come from the caller.
 */
import { ChevronRight, PanelLeft, Square } from 'lucide-react'
import { Button, classes, IconButton, PageTitle, tellCutText } from '../../kit/index.ts'
import { useAppStore } from '../../shell/index.ts'
import { PersonaControl } from '../choices/persona-control.tsx'
import { useIsControlling } from '../control/use-control.tsx'
import { useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { useLibraryState } from '../library/use-library.ts'
import { MemoriesControl } from '../memories/memories-control.tsx'
import { VoiceControl } from '../reading/voice-control.tsx'
import type { Tasks } from '../tasks/tasks-place.ts'
import { TasksToggle } from '../tasks/tasks-toggle.tsx'
import { useBusinessName } from './account-words.ts'
import styles from './chat-header.module.css'
import { AutomationsLink, ConnectionsLink } from './header-links.tsx'
import type { Rail } from './rail-place.ts'
import { TurnStatus } from './turn-status.tsx'

/** The open chat, live or archived. Until the archived ones have been read, it is known from when it was opened. */
const useOpenChat = () => {
  const chatId = useConversationState(state => state.chatId)
  // Undefined for a chat that isn't in this list, such as an archived one; the fallbacks below
  // then apply.
  const live = useConversationState(({ chats }) => chats.find(({ id }) => id === chatId))
  const archived = useLibraryState(state => state.archived?.find(({ id }) => id === chatId))
  const last = useConversationState(({ openRow }) => openRow)
  // The lists come before `openRow`, so a title changed there wins over the one from when the chat
  // was opened.
  return { isNew: chatId === null, chat: live ?? archived ?? last }
}

const Heading = ({ onOpenProject }: { onOpenProject: (projectId: number) => void }) => {
  const { isNew, chat } = useOpenChat()
  const draftProjectId = useConversationState(state => state.draftProjectId)
  // A new conversation has no row yet, so its project comes from the draft.
  const projectId = isNew ? draftProjectId : chat?.project_id
  // Undefined when the chat has no project or the list lacks it; the breadcrumb is then left out.
  const project = useLibraryState(({ projects }) => projects.find(({ id }) => id === projectId))
  const business = useBusinessName()
  const permissions = useAppStore(({ session }) => session?.permissions.length ?? 0)
  const isControlling = useIsControlling()
  // `||` gives the fallback for an empty title as well as for a chat that isn't known.
  const title = isNew ? 'New conversation' : chat?.title || 'Vyn AI conversation'
  return (
    <div className={classes(styles.heading, isControlling && styles.givesWay)} onPointerOver={tellCutText}>
      <div>
        {project && (
          <nav aria-label="Breadcrumb">
            <button type="button" title={`Open project ${project.name}`} onClick={() => onOpenProject(project.id)}>
              {project.name}
            </button>
            <ChevronRight size={14} />
          </nav>
        )}
        <PageTitle>
          <strong>{title}</strong>
        </PageTitle>
      </div>
      <small>{`${business} · ${permissions} permission${permissions === 1 ? '' : 's'} in scope`}</small>
    </div>
  )
}

/**
 * The label names what a press will do, while `aria-expanded` tells the present state.
 */
export const RailToggle = ({ rail: { open, toggle, flip } }: { rail: Rail }) => (
  <IconButton
    ref={toggle}
    label={open ? 'Hide chat history' : 'Show chat history'}
    icon={PanelLeft}
    aria-expanded={open}
    onClick={flip}
  />
)

/** Which conversation this is, how its turn stands, and what else the assistant offers. */
export const ChatHeader = ({
  rail,
  tasks,
  onOpenProject,
}: {
  rail: Rail
  tasks: Tasks
  onOpenProject: (projectId: number) => void
}) => {
  return (
    <header className={styles.header}>
      <RailToggle rail={rail} />
      <Heading onOpenProject={onOpenProject} />
      <TurnStatus onOpenTasks={tasks.show} />
      <StopButton />
      <ConnectionsLink />
      <PersonaControl />
      <VoiceControl />
      <MemoriesControl />
      <AutomationsLink />
      <TasksToggle tasks={tasks} />
    </header>
  )
}

const StopButton = () => {
  const { stopGenerating } = useConversation()
  const isOpen = useConversationState(state => state.chatId !== null)
  const stopping = useTurn(turn => turn.stopping)
  const working = useTurn(turn => turn.working)
  // `stopping` is tested besides `working`, so the button stays, in its loading state, if the turn
  // is no longer working while the stop is still under way.
  if (!isOpen || !(working || stopping)) return null
  return (
    <Button
      size="small"
      icon={Square}
      className={styles.stop}
      loading={stopping}
      aria-label="Stop generating"
      title="Stop generating"
      onClick={stopGenerating}
    >
      <span>{stopping ? 'Stopping…' : 'Stop'}</span>
    </Button>
  )
}
