/*
 * Draws the collapsible list of archived chats in the rail. The chats come from the caller, while
 * the library's state tells whether they have been read, are being read or could not be read, and
 * one function picks what to show from these.
 */
import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { useLibraryState, useVynAiLibrary } from '../library/use-library.ts'
import { ChatRows } from './chat-row.tsx'
import { RailLoading, RailNote, RailProblem, RailSection } from './rail-section.tsx'

export const VynAiArchived = ({ chats, searching }: { chats: readonly VynAiChatSummary[]; searching: boolean }) => {
  const { toggleArchived, loadArchived } = useVynAiLibrary()
  const wasRead = useLibraryState(state => state.archived !== null)
  const isLoading = useLibraryState(state => state.archivedLoading)
  const error = useLibraryState(state => state.archivedError)
  const open = useLibraryState(state => state.archivedOpen)

  const content = () => {
    // This and the next check apply only before the first successful reading. After it, a new
    // loading or a failure leaves the rows in place.
    if (!wasRead && isLoading) return <RailLoading>Loading archived chats…</RailLoading>
    if (!wasRead && error) return <RailProblem onAction={() => void loadArchived(true)}>{error}</RailProblem>
    if (chats.length > 0) return <ChatRows label="Archived" chats={chats} archived />
    return <RailNote>{searching ? 'No archived chats match.' : 'Nothing archived.'}</RailNote>
  }
  return (
    <RailSection label="Archived chats" title="Archived" count={chats.length} open={open} onToggle={toggleArchived}>
      {content()}
    </RailSection>
  )
}
