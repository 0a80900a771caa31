/*
 * Supplies the mention menu with its search and applies a choice to the conversation. A text is
 * searched through the desktop bridge, an empty one lists a folder; a choice rewrites the draft
 * and adds the reference.
 */
import type { WorkspaceFileItem } from '../../../shared/workspace-files.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { referenceFor, referenceSourceFor, useAppStore } from '../../shell/index.ts'
import { useConversation, withReference } from '../engine/index.ts'
import { applyMention, type MentionQuery } from './mention-text.ts'
import type { SearchMentions } from './use-mention-menu.ts'

/** Without a text the items of the topmost folder. Fails with the reason when the account may open none. */
const searchFiles: SearchMentions = async (kind, text) => {
  const { files } = desktopBridge()
  const wanted = text.trim()
  if (wanted !== '') return (await files.search({ text: wanted, kind, limit: 8 })).items
  // The listing starts from `''` on this backend and from `Home` on others.
  const isVyn = useAppStore.getState().session?.backend === 'vyn'
  const { unavailable, items } = await files.list({ folder: isVyn ? '' : 'Home' })
  if (unavailable) throw new Error(unavailable.reason)
  // The listing isn't given `kind`, as the search is, so the other kind is taken out here.
  return items.filter(({ isFolder }) => isFolder === (kind === 'folder'))
}

/** What the mention menu of the composer asks for. */
export const useMentions = () => {
  const { get, change } = useConversation()
  const choose = (query: MentionQuery, item: WorkspaceFileItem): void => {
    const { draft, references } = get()
    const mention = applyMention(draft, query, item)
    const source = referenceSourceFor(useAppStore.getState().session)
    // Draft, caret and references go in one change, so no state in between has the name without
    // its reference.
    change({
      draft: mention.draft,
      pendingCaret: mention.caret,
      references: withReference(references, referenceFor(item, source)),
    })
  }
  return { search: searchFiles, onChoose: choose }
}
