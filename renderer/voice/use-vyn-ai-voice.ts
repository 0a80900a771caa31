import { useEffect, useState, useSyncExternalStore } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import { type ChatVoice, type ChatVoiceState, createChatVoice } from './chat-voice.ts'

/** The voice state of the page, for the chat that is open. Its parts read it with `useChatVoiceState`. */
export const useVynAiVoice = ({
  bridge,
  chatId,
  onError,
}: {
  bridge: Pick<OrvantaBridge, 'voice'>
  /** Null for a new chat. */
  chatId: number | null
  /** The first one given stays. */
  onError: (message: string) => void
}): ChatVoice => {
  const [voice] = useState(() => createChatVoice({ voice: bridge.voice, onError }))
  useEffect(() => voice.start(), [voice])
  useEffect(() => void voice.showChat(chatId), [voice, chatId])
  return voice
}

/** Select plain values or what the state itself holds. */
export const useChatVoiceState = <T>({ subscribe, get }: ChatVoice, select: (state: ChatVoiceState) => T): T =>
  useSyncExternalStore(subscribe, () => select(get()))
