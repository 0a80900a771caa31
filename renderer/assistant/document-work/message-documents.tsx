import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { useConversationState } from '../engine/index.ts'
import { VynAiDocumentWorkCard } from './document-work-card.tsx'

/** The documents of a reply. A later reply that tells how they went on takes them over, unless it was retried. */
export const MessageDocuments = ({
  message: { id, document_work: work, superseded_at },
}: {
  message: VynAiMessage
}) => {
  const chatId = useConversationState(state => state.chatId)
  const isTakenOver = useConversationState(
    ({ messages }) =>
      work !== undefined &&
      messages.some(
        later => later.id > id && !later.superseded_at && later.document_work?.iteration_id === work.iteration_id,
      ),
  )
  if (!work || superseded_at || chatId === null || isTakenOver) return null
  return <VynAiDocumentWorkCard key={`${chatId} ${work.iteration_id}`} work={work} chatId={chatId} />
}
