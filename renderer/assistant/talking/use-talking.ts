// The page makes its spoken conversation with `useOwnLiveVoice` and gives it to its parts through the context, as it does
// with its written one.

import { createContext, useContext, useSyncExternalStore } from 'react'
import type { LiveVoicePermissionMode } from '../../../shared/live-voice.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { useAppStore, vynAiAccountScope } from '../../shell/index.ts'
import { type LiveConversation, useLiveVoice, useVoiceShortcutListening, useVynAiLiveVoice } from '../../voice/index.ts'
import { effectivePermissionMode } from '../choices/permission-modes.ts'
import {
  type Conversation,
  type ConversationState,
  useConversation,
  useConversationState,
  useTurn,
} from '../engine/index.ts'
import type { PageVoice } from '../reading/use-page-voice.ts'

/** That of the open chat, as far as it is known. What Developer Mode adds can't be said aloud. */
const voicePermissionMode = (state: ConversationState): LiveVoicePermissionMode => {
  const { chatId, conversationPermission: held } = state
  const mode = (held && held.chatId === chatId && held.mode) || effectivePermissionMode(state)
  return mode === 'developer-mode' ? 'full-access' : mode
}

export const useOwnLiveVoice = (conversation: Conversation, pageVoice: PageVoice): LiveConversation => {
  const { get, subscribe } = conversation
  const chatId = useSyncExternalStore(subscribe, () => get().chatId)
  const permissionMode = useSyncExternalStore(subscribe, () => voicePermissionMode(get()))
  const scope = useAppStore(({ session }) => session && vynAiAccountScope(session))
  return useVynAiLiveVoice({
    bridge: desktopBridge().liveVoice ?? null,
    scope,
    chatId,
    permissionMode,
    page: {
      chatId: () => get().chatId,
      permissionMode: () => voicePermissionMode(get()),
      volume: () => pageVoice.voice.get().settings.volume,
      onBeforeStart() {
        pageVoice.readAloud.stop()
        pageVoice.voice.stopNote()
      },
      onChat: conversation.followLiveVoice,
    },
  })
}

export const LiveVoiceContext = createContext<LiveConversation | null>(null)

export const usePageLiveVoice = (): LiveConversation => {
  const live = useContext(LiveVoiceContext)
  if (!live) throw new Error('There is no spoken conversation around this part of the page.')
  return live
}

/** Whether a conversation by voice runs. Nothing else may be heard meanwhile. */
export const useIsTalking = (): boolean => useLiveVoice(usePageLiveVoice(), ({ active }) => active)

/** The page knows all that a conversation is started with, and does nothing else now. */
export const useMayStartTalking = (): boolean => {
  const isTurnIdle = useTurn(({ sending, stopping }) => !sending && !stopping)
  const isKnown = useConversationState(
    ({ settingsLoading, chatLoading, chatId, conversationPermission }) =>
      !settingsLoading && !chatLoading && (chatId === null || conversationPermission?.chatId === chatId),
  )
  return isTurnIdle && isKnown
}

/** The global shortcut begins a conversation on this page, whatever it shows. */
export const TalkingOnShortcut = ({ live }: { live: LiveConversation }) => {
  const { change } = useConversation()
  const mayStart = useMayStartTalking()
  const isIdle = useLiveVoice(live, ({ active }) => !active && live.isAvailable())
  const session = useAppStore(state => state.session && vynAiAccountScope(state.session))
  useVoiceShortcutListening({
    bridge: desktopBridge().voiceShortcut ?? null,
    session,
    ready: mayStart && isIdle,
    start(requestId) {
      // A project would cover the conversation.
      change({ projectPageId: null })
      void live.start(requestId)
    },
  })
  return null
}
