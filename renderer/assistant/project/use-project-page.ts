import { useSyncExternalStore } from 'react'
import type { VynAiProject } from '../../../shared/assistant/index.ts'
import type { Conversation } from '../engine/index.ts'
import type { Library } from '../library/library.ts'

/** The project that is shown in place of the conversation, if any. */
export const useProjectPage = (conversation: Conversation, library: Library): VynAiProject | undefined => {
  const projectId = useSyncExternalStore(conversation.subscribe, () => conversation.get().projectPageId)
  return useSyncExternalStore(library.subscribe, () => library.get().projects.find(({ id }) => id === projectId))
}
