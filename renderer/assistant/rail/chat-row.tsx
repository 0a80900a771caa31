import { Ellipsis } from 'lucide-react'
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { classes, PlainIconButton, RowsMenuButton } from '../../kit/index.ts'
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
import { chatDate, chatTimeLabel } from './chat-times.ts'
import { useRail } from './rail-context.ts'
import { RenameField } from './rename-field.tsx'

const dotNames = { working: 'Working', waiting: 'Waiting for your answer', failed: 'Did not finish' }

const useTurnState = ({ id, status }: VynAiChatSummary) => {
  const running = useConversationState(state => state.activityByChat.get(id)?.status)
  const label = chatStatusLabel(running ?? status)
  if (running !== undefined || workingStatus(status)) return { state: 'working', label } as const
  if (waitingStatus(status)) return { state: 'waiting', label } as const
  return { state: terminalFailureStatus(status) ? ('failed' as const) : null, label }
}

export const VynAiChatRow = ({ chat, archived = false }: { chat: VynAiChatSummary; archived?: boolean }) => {
  const { id, title, activity } = chat
  const { renaming, setRenaming, drags, menu, today } = useRail()
  const { openChat } = useConversation()
  const { renameChat } = useVynAiLibrary()
  const isOpen = useConversationState(({ chatId, projectPageId }) => projectPageId === null && chatId === id)
  const { state, label } = useTurnState(chat)
  const time = chatTimeLabel(chat, today)

  const row = useRef<HTMLLIElement>(null)
  /** Who has ended it by a key goes on from the row. */
  const endRenaming = () => {
    const hadFocus = row.current?.contains(document.activeElement)
    flushSync(() => setRenaming(null))
    if (hadFocus) row.current?.querySelector('button')?.focus()
  }
  const rename = (wanted: string) => {
    void renameChat(id, wanted)
    endRenaming()
  }

  if (renaming === id)
    return (
      <li ref={row}>
        <RenameField title={title} onSubmit={rename} onCancel={endRenaming} />
      </li>
    )
  return (
    <li ref={row} className={classes(styles.row, isOpen && styles.open)} {...(!archived && drags.chat(id))}>
      <button type="button" aria-current={isOpen ? 'page' : undefined} onClick={() => void openChat(id)}>
        <strong>{title}</strong>
        {state && <StatusDot state={state} name={dotNames[state]} title={label} />}
        {time && <time dateTime={chatDate(chat) ?? undefined}>{time}</time>}
        {state === 'working' && activity && <small>{activity}</small>}
      </button>
      <RowsMenuButton menu={menu} row={id}>
        <PlainIconButton label="Chat options" icon={Ellipsis} className={styles.options} />
      </RowsMenuButton>
    </li>
  )
}

export const ChatRows = ({
  label,
  chats,
  archived,
}: {
  label: string
  chats: readonly VynAiChatSummary[]
  archived?: boolean
}) => (
  <ul aria-label={label} className={styles.rows}>
    {chats.map(chat => (
      <VynAiChatRow key={chat.id} chat={chat} archived={archived} />
    ))}
  </ul>
)
