// The page makes its voice with `useOwnVoice` and gives it to its parts through the context, as it does with its
// conversation.

import { createContext, useContext, useEffect, useState, useSyncExternalStore } from 'react'
import type { OrvantaBridge } from '../../../bridge/index.ts'
import { VoicePlayer } from '../../audio/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { type ChatVoice, SpeechQueue, useVynAiVoice } from '../../voice/index.ts'
import type { Conversation } from '../engine/index.ts'
import { ReadAloud, type ReadingState } from './read-aloud.ts'

export interface PageVoice {
  voice: ChatVoice
  readAloud: ReadAloud
}

const createReadAloud = ({ voice: engine, vynAi }: OrvantaBridge, conversation: Conversation, voice: ChatVoice) => {
  // The queue and `ReadAloud` must share this one player.
  const player = new VoicePlayer()
  const queue = new SpeechQueue({
    voice: engine,
    player,
    // A function, not a value: a volume changed later is found when the queue asks again, without
    // building a new queue.
    volume: () => voice.get().settings.volume,
    voiceId: () => voice.get().settings.voice,
    onError: error => conversation.change({ error }),
  })
  return new ReadAloud({ conversation, service: vynAi, voice, queue, player })
}

export const useOwnVoice = (conversation: Conversation): PageVoice => {
  const bridge = desktopBridge()
  // Only a changed id draws the page anew; other changes of the conversation select the same
  // number.
  const chatId = useSyncExternalStore(conversation.subscribe, () => conversation.get().chatId)
  const voice = useVynAiVoice({ bridge, chatId, onError: error => conversation.change({ error }) })
  // The initializer runs for the first render only, so the pair keeps its identity, and the
  // context's readers aren't redrawn because of it.
  const [pageVoice] = useState(() => ({ voice, readAloud: createReadAloud(bridge, conversation, voice) }))
  // What `start` returns becomes the effect's cleanup, run when the page goes away.
  useEffect(() => pageVoice.readAloud.start(), [pageVoice])
  return pageVoice
}

export const VoiceContext = createContext<PageVoice | null>(null)

/**
 * Null outside a provider, so callers have to check before they use it.
 */
export const usePageVoice = (): PageVoice | null => useContext(VoiceContext)

/** Select plain values or what the state itself holds. */
export const useReading = <T>({ readAloud }: PageVoice, select: (state: ReadingState) => T): T =>
  useSyncExternalStore(readAloud.subscribe, () => select(readAloud.get()))
