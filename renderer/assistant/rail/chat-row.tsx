/*
 * Draws a list of chats as rows, each with its title, time, state and menu button, or with a text
 * field while its title is being written. The list reads the shared values from the rail's context
 * and turns them into plain props, so that a memoised row can be skipped when nothing of its own
 * has changed. Opening a chat goes to the conversation and renaming to the library, while the
 * menu, dragging and the end of renaming go through the context's actions.
 */
import { Ellipsis } from 'lucide-react'
import { memo, useRef } from 'react'
import { flushSync } from 'react-dom'
import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { chatTimeLabel, classes, PlainIconButton } from '../../kit/index.ts'
import {
  terminalFailureStatus,
  useConversation,
  useConversationState,
  waitingStatus,
  workingStatus,
} from '../engine/index.ts'
import { useVynAiLibrary } from '../library/use-library.ts'
import { chatStatusLabel } from '../page/page-words.ts'
import { StatusDot } from '../status-dot.tsx'
import styles from './chat-row.module.css'
import { chatDate } from './chat-times.ts'
import { type RowActions, useRailRows } from './rail-context.ts'
import { RenameField } from './rename-field.tsx'

/**
 * The keys are the states that the hook below gives. Its fourth result, null, draws no dot.
 */
const dotNames = { working: 'Working', waiting: 'Waiting for your answer', failed: 'Did not finish' }

/**
 * Activity known to the conversation comes before the status from the list. A chat with such
 * activity counts as working whatever that status says, though the label still puts it into words.
 * Without it, the list's status decides between working, waiting, failed and null.
 */
const useTurnState = (id: number, status: string) => {
  const running = useConversationState(state => state.activityByChat.get(id)?.status)
  const label = chatStatusLabel(running ?? status)
  if (running !== undefined || workingStatus(status)) return { state: 'working', label } as const
  if (waitingStatus(status)) return { state: 'waiting', label } as const
  return { state: terminalFailureStatus(status) ? ('failed' as const) : null, label }
}

/** Takes only plain values: the list is read anew all the time, and most of its chats are as before. */
export const VynAiChatRow = memo(
  ({
    id,
    title,
    status,
    activity,
    date,
    archived,
    today,
    renaming,
    menuOpen,
    actions,
  }: Pick<VynAiChatSummary, 'id' | 'title' | 'status'> & {
    activity: string | null | undefined
    date: string | null
    archived: boolean
    today: number
    renaming: boolean
    menuOpen: boolean
    actions: RowActions
  }) => {
    const { openChat } = useConversation()
    const { renameChat } = useVynAiLibrary()
    // A project page takes the place of the conversation, so no row counts as open while one is
    // shown, even if a chat id is still set.
    const isOpen = useConversationState(({ chatId, projectPageId }) => projectPageId === null && chatId === id)
    const { state, label } = useTurnState(id, status)
    const time = chatTimeLabel(date, today)
    const row = useRef<HTMLLIElement>(null)
    /** Who has ended it by a key goes on from the row. */
    const endRenaming = () => {
      // Must be asked before the field goes away, because removing the focused element takes the
      // focus with it.
      const hadFocus = row.current?.contains(document.activeElement)
      // Draws the row at once. With an ordinary update its buttons would not be there yet when the
      // next line looks for the first of them, the one that opens the chat.
      flushSync(() => actions.stopRenaming())
      if (hadFocus) row.current?.querySelector('button')?.focus()
    }
    const rename = (wanted: string) => {
      // Not waited for: the field closes at once, whatever becomes of the renaming.
      void renameChat(id, wanted)
      endRenaming()
    }

    if (renaming)
      return (
        <li ref={row}>
          <RenameField title={title} onSubmit={rename} onCancel={endRenaming} />
        </li>
      )
    return (
      <li ref={row} className={classes(styles.row, isOpen && styles.open)} {...(!archived && actions.drag(id))}>
        <button type="button" aria-current={isOpen ? 'page' : undefined} onClick={() => void openChat(id)}>
          <strong>{title}</strong>
          {state && <StatusDot state={state} name={dotNames[state]} title={label} />}
          {time && <time dateTime={date ?? undefined}>{time}</time>}
          {state === 'working' && activity && <small>{activity}</small>}
        </button>
        <PlainIconButton
          label="Chat options"
          icon={Ellipsis}
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          className={styles.options}
          onClick={event => actions.toggleMenu(id, event.currentTarget)}
        />
      </li>
    )
  },
)

export const ChatRows = ({
  label,
  chats,
  archived = false,
}: {
  label: string
  chats: readonly VynAiChatSummary[]
  archived?: boolean
}) => {
  // `renaming` and `menuOf` hold one id each, so at most one chat is renamed and one menu is open.
  // They reach the rows as booleans: when the menu passes from chat 3 to chat 5, this prop changes
  // for those two rows alone.
  const { today, renaming, menuOf, actions } = useRailRows()
  return (
    <ul aria-label={label} className={styles.rows}>
      {chats.map(chat => (
        <VynAiChatRow
          key={chat.id}
          id={chat.id}
          title={chat.title}
          status={chat.status}
          activity={chat.activity}
          date={chatDate(chat)}
          archived={archived}
          today={today}
          renaming={renaming === chat.id}
          menuOpen={menuOf === chat.id}
          actions={actions}
        />
      ))}
    </ul>
  )
}
