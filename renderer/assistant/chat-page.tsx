import { useRef } from 'react'
import styles from './chat-page.module.css'
import { Composer } from './composer/composer.tsx'
import { ConversationContext, useOwnConversation, useRunningConversation } from './engine/index.ts'
import { LibraryContext, useOwnLibrary } from './library/use-library.ts'
import { ChatHeader } from './page/chat-header.tsx'
import { Transcript } from './transcript/transcript.tsx'
import { useTranscriptEnd } from './transcript/transcript-end.ts'

const nothing = () => undefined

/** The assistant's page: one conversation, and around it all that the assistant offers. */
export const VynAiPage = ({
  initialChatId,
  onChatSelected,
}: {
  /** The chat that the page's address names. */
  initialChatId?: number
  /** Null for a new chat. */
  onChatSelected: (chatId: number | null) => void
}) => {
  const conversation = useOwnConversation()
  const library = useOwnLibrary(conversation)
  const end = useTranscriptEnd()
  const field = useRef<HTMLTextAreaElement>(null)

  useRunningConversation(conversation, {
    chatId: initialChatId,
    onChatSelected,
    showEnd: end.showEnd,
    focusComposer: () => field.current?.focus(),
    permissionMode: () => 'auto',
    onConversationChosen: nothing,
    onJobStarted: nothing,
    isProject: projectId => library.get().projects.some(({ id }) => id === projectId),
    expandProject: library.expandProject,
    refreshProjects: () => void library.refreshProjects(),
    stopReading: nothing,
    stopLiveVoice: nothing,
  })

  return (
    <ConversationContext value={conversation}>
      <LibraryContext value={library}>
        <div className={styles.page}>
          <section aria-label="Conversation" className={styles.column}>
            <ChatHeader />
            <Transcript end={end} />
            <Composer field={field} />
          </section>
        </div>
      </LibraryContext>
    </ConversationContext>
  )
}
