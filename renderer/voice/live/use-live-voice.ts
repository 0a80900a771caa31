import { useEffect, useState, useSyncExternalStore } from 'react'
import { LiveAvatarConnection } from './avatar-connection.ts'
import type { LiveConversationState } from './conversation-state.ts'
import { LiveConversation, type LiveVoicePage } from './live-conversation.ts'
import type { LiveVoiceBridge } from './live-session.ts'

/** The spoken conversation of the page. Its parts read it with `useLiveVoice`. */
export const useVynAiLiveVoice = ({
  bridge,
  scope,
  chatId,
  permissionMode,
  page,
}: {
  bridge: LiveVoiceBridge | null
  /** The signed-in account: another one ends the conversation. */
  scope: string | null
  /** Of the page at present; another one ends a conversation that was started elsewhere. */
  chatId: number | null
  permissionMode: string
  /** The first one given stays. */
  page: LiveVoicePage
}): LiveConversation => {
  const [live] = useState(
    () => new LiveConversation({ bridge, page, createAvatar: callbacks => new LiveAvatarConnection(callbacks) }),
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account begins anew
  useEffect(() => live.show(), [live, scope])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads them itself, as they are now
  useEffect(() => live.followPage(), [live, chatId, permissionMode])
  return live
}

/** Select plain values or what the state itself holds. */
export const useLiveVoice = <T>({ subscribe, get }: LiveConversation, select: (state: LiveConversationState) => T): T =>
  useSyncExternalStore(subscribe, () => select(get()))
