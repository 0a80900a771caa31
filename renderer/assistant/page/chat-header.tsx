import { Square } from 'lucide-react'
import { Button } from '../../kit/index.ts'
import { useAppStore } from '../../shell/index.ts'
import { useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { useBusinessName } from './account-words.ts'
import styles from './chat-header.module.css'
import { TurnStatus } from './turn-status.tsx'

const useConversationTitle = (): string =>
  useConversationState(({ chatId, chats }) => {
    if (chatId === null) return 'New conversation'
    return chats.find(({ id }) => id === chatId)?.title || 'Vyn AI conversation'
  })

/** Which conversation this is, how its turn stands, and what else the assistant offers. */
export const ChatHeader = () => {
  const title = useConversationTitle()
  const business = useBusinessName()
  const permissions = useAppStore(({ session }) => session?.permissions.length ?? 0)
  return (
    <header className={styles.header}>
      <div className={styles.heading}>
        <h1 title={title}>{title}</h1>
        <p>{`${business} · ${permissions} permission${permissions === 1 ? '' : 's'} in scope`}</p>
      </div>
      <TurnStatus />
      <StopButton />
    </header>
  )
}

const StopButton = () => {
  const { stopGenerating } = useConversation()
  const isOpen = useConversationState(state => state.chatId !== null)
  const stopping = useTurn(turn => turn.stopping)
  const working = useTurn(turn => turn.working)
  if (!isOpen || !(working || stopping)) return null
  return (
    <Button size="small" icon={Square} loading={stopping} aria-label="Stop generating" onClick={stopGenerating}>
      {stopping ? 'Stopping…' : 'Stop'}
    </Button>
  )
}
