/*
 * Joins the conversation's chats with the library's projects and archive and draws them as one
 * side panel. On each render the live chats are worked out first, then split into those in a known
 * project and the rest, and narrowed by the search. Only the search text, the menu and the chat
 * being renamed are the rail's own state. Rows reach the last two through `RailContext`: they ask
 * for a menu or end a rename there, while the one menu, drawn here, starts a rename or a delete.
 */
import { MessageSquare, Plus, Search } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { Button, classes, RowsMenu, TextField, Told, tellCutText } from '../../kit/index.ts'
import { useConversation, useConversationState } from '../engine/index.ts'
import { useLibraryState, useVynAiLibrary } from '../library/use-library.ts'
import { SidePanel } from '../side-panel.tsx'
import { startOfDay } from '../times.ts'
import { VynAiArchived } from './archived-section.tsx'
import { useChatDrags } from './chat-drags.ts'
import { ChatMenuItems } from './chat-menu.tsx'
import { ChatRows } from './chat-row.tsx'
import { groupChats } from './chat-times.ts'
import { VynAiProjects } from './projects-section.tsx'
import styles from './rail.module.css'
import { RailContext } from './rail-context.ts'
import { RailLoading, RailNote, RailProblem } from './rail-section.tsx'

/** What decides where a chat stands. While its title is written it must not go elsewhere: the text would be lost. */
const placeOf = ({ project_id, last_activity_at, created_at }: VynAiChatSummary) => ({
  project_id,
  last_activity_at,
  created_at,
})

/**
 * Told to assistive technology while a search is on; 0, 1 and more are worded apart, as in "1 chat
 * found".
 */
const foundLabel = (count: number) =>
  count === 0 ? 'No chats found' : `${count} ${count === 1 ? 'chat' : 'chats'} found`

/** All conversations of the user: in projects, by time, and archived. */
export const VynAiRail = ({
  open,
  onClose,
  onNewProject,
  onOpenProject,
  onDeleteChat,
}: {
  open: boolean
  onClose: () => void
  onNewProject: () => void
  /** Without it a project's name only shows its chats. */
  onOpenProject?: (projectId: number) => void
  /** The user wants to delete the chat. Whoever hears it asks once more. */
  onDeleteChat: (chat: VynAiChatSummary) => void
}) => {
  const { startNewChat, retryChats } = useConversation()
  const { moveChat, clearError, findChat } = useVynAiLibrary()
  /** The chat and the button that the menu belongs to, also while it closes. */
  const [menu, setMenu] = useState<{ chatId: number; button: HTMLElement; open: boolean } | null>(null)
  // Keeps the chat and the button, as the menu needs both while it closes. Setting null would take
  // it away at once.
  const closeMenu = () => setMenu(last => last && { ...last, open: false })
  /** The chat whose title is being written, as it was when that began. */
  const [renaming, setRenaming] = useState<VynAiChatSummary | null>(null)
  const [search, setSearch] = useState('')
  const allChats = useConversationState(state => state.chats)
  // Selects the start of the day rather than the time itself, so the value stays the same from one
  // midnight to the next however often `now` moves on.
  const today = useConversationState(state => startOfDay(state.now))
  const historyError = useConversationState(state => state.historyError)
  const projects = useLibraryState(state => state.projects)
  // May be missing, in which case the archive counts as empty wherever it is used below.
  const archived = useLibraryState(state => state.archived)
  const error = useLibraryState(state => state.error)

  // A chat can be in the library's archive while the conversation's copy still has no
  // `archived_at`. Checking both keeps it from being listed twice.
  const archivedIds = new Set(archived?.map(({ id }) => id))
  // The chat being renamed gets its current data but the place it had when the writing began. If
  // it is used or moved meanwhile, its row stays where it is until the rename ends.
  const chats = allChats
    .filter(({ id, archived_at }) => archived_at === null && !archivedIds.has(id))
    .map(chat => (renaming?.id === chat.id ? { ...chat, ...placeOf(renaming) } : chat))
  // A `projectId` of null comes from the "Chats" heading and takes the chat out of its project.
  // Dropping a chat where it already is, or an id that is not among the live chats, asks nothing
  // of the library.
  const drags = useChatDrags((id, projectId) => {
    const chat = chats.find(one => one.id === id)
    if (chat && chat.project_id !== projectId) void moveChat(id, projectId)
  })
  // Set while rendering, so React starts over before the children are drawn with the old value.
  // The check for null is what keeps this from repeating without end.
  if (!open && renaming !== null) setRenaming(null)
  // Null as soon as the menu begins to close, although `menu` itself is kept.
  const menuOf = menu?.open ? menu.chatId : null
  // The same object from render to render as long as `drags.chat` stays the same; the setters
  // never change.
  const actions = useMemo(
    () => ({
      stopRenaming: () => setRenaming(null),
      // The same row's button closes its open menu. Another row's button moves the menu there and
      // opens it, whatever it was before.
      toggleMenu: (chatId: number, button: HTMLElement) =>
        setMenu(last => ({ chatId, button, open: !(last?.open && last.chatId === chatId) })),
      drag: drags.chat,
    }),
    [drags.chat],
  )
  // Looked up again on each render, so the menu has the chat's current title and goes away when
  // the chat is no longer found.
  const menuChat = menu && findChat(menu.chatId)

  // An empty search is contained in each title, so `matches` then lets all chats through and needs
  // no special case.
  const needle = search.trim().toLowerCase()
  const matches = ({ title }: VynAiChatSummary) => title.toLowerCase().includes(needle)
  // Null is never in this set, so chats without a project count as unfiled. So do chats whose
  // project is not in the list: with projects 5 and 6, a chat of project 7 appears under "Chats"
  // instead of nowhere.
  const projectIds = new Set<number | null>(projects.map(({ id }) => id))
  const unfiled = chats.filter(({ project_id }) => !projectIds.has(project_id))
  const found = chats.filter(matches)

  return (
    <RailContext value={{ today, renaming: renaming?.id ?? null, menuOf, actions }}>
      <SidePanel
        label="Vyn AI chat history"
        side="left"
        open={open}
        title="Vyn AI"
        text="Your conversations"
        closeLabel="Close chat panel"
        onClose={onClose}
      >
        <div className={styles.tools}>
          <Button icon={Plus} wide onClick={() => startNewChat()}>
            New chat
          </Button>
          <TextField
            label="Search chats"
            quietLabel
            icon={Search}
            placeholder="Search chats"
            autoComplete="off"
            value={search}
            onChange={event => setSearch(event.target.value)}
          />
        </div>
        <Told>{needle === '' ? '' : foundLabel(found.length + (archived?.filter(matches).length ?? 0))}</Told>
        <div className={styles.list} onPointerOver={tellCutText}>
          <VynAiProjects
            chatsOf={id => found.filter(({ project_id }) => project_id === id)}
            searching={needle !== ''}
            drags={drags}
            onNewProject={onNewProject}
            onOpenProject={onOpenProject}
          />
          <div className={classes(styles.chatsHead, drags.isOver(null) && styles.target)} {...drags.target(null)}>
            <MessageSquare size={14} />
            <h3>Chats</h3>
            {drags.isOver(null) && <small>Drop to move out of its project</small>}
          </div>
          <Unfiled
            hasChats={chats.length > 0}
            unfiled={unfiled}
            found={unfiled.filter(matches)}
            search={search.trim()}
            today={today}
          />
          <VynAiArchived chats={archived?.filter(matches) ?? []} searching={needle !== ''} />
          {historyError && <RailProblem onAction={retryChats}>{historyError}</RailProblem>}
          {error && (
            <RailProblem role="alert" action="Dismiss" onAction={clearError}>
              {error}
            </RailProblem>
          )}
        </div>
        {menuChat && (
          <RowsMenu
            open={open && menu.open}
            anchor={menu.button}
            label={`Options for ${menuChat.title}`}
            width={240}
            onClose={closeMenu}
          >
            <ChatMenuItems
              chat={menuChat}
              onRename={() => setRenaming(menuChat)}
              onDelete={() => onDeleteChat(menuChat)}
            />
          </RowsMenu>
        )}
      </SidePanel>
    </RailContext>
  )
}

/** The chats outside all projects. */
const Unfiled = ({
  hasChats,
  unfiled,
  found,
  search,
  today,
}: {
  /**
   * Counts chats in projects too, which tells an empty history from one that is wholly filed.
   */
  hasChats: boolean
  /**
   * Before the search, while `found` is what the search leaves of it. Comparing the two tells "all
   * in projects" from "no match".
   */
  unfiled: readonly VynAiChatSummary[]
  found: readonly VynAiChatSummary[]
  search: string
  today: number
}) => {
  // While loading, the note replaces even chats that are already known. The checks after it go
  // from the widest reason to the narrowest, and their order matters: with no chats at all,
  // `unfiled` and `found` are empty as well.
  const isLoading = useConversationState(state => state.historyLoading)
  const failed = useConversationState(state => state.historyError !== '')
  if (isLoading) return <RailLoading>Loading chats…</RailLoading>
  // There may be many: the reason stands below.
  if (!hasChats && failed) return null
  if (!hasChats)
    return (
      <RailNote>
        No conversations yet.
        <br />
        Start with a question.
      </RailNote>
    )
  if (unfiled.length === 0) return <RailNote>Every chat is in a project.</RailNote>
  if (found.length === 0) return <RailNote>{`No chats match “${search}”.`}</RailNote>
  // The groups depend on `today`, so a chat passes from "Today" to "Yesterday" at midnight without
  // having changed.
  return groupChats(found, today).map(({ label, chats }) => (
    <section key={label} className={styles.group}>
      <h4>{label}</h4>
      <ChatRows label={label} chats={chats} />
    </section>
  ))
}
