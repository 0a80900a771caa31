// Whose assistant the session opens, and which of its chats was open last.

import { boundedPositiveInteger, fields } from '../../shared/plain-checks.ts'
import type { RendererSession } from '../../shared/session.ts'
import { useAppStore } from './app-store.ts'
import { vynAiAccountScope } from './same-account.ts'

/** Whether the workspace offers the assistant at all. */
export const sessionHintsVynAi = (session: RendererSession | null): boolean =>
  session !== null && (session.backend === 'vyn' || session.vynAiAvailable === true)

/** Whether the session names the business on whose behalf the assistant works. */
export const hasVynAiAuthority = ({ vynAiScope }: RendererSession): boolean =>
  vynAiScope !== undefined &&
  Number.isSafeInteger(vynAiScope.businessId) &&
  ((vynAiScope.source === 'native' && vynAiScope.businessId > 0) ||
    (vynAiScope.source === 'enterprise' && vynAiScope.businessId >= 0))

export const currentVynAiAccount = (): string | null => {
  const { session } = useAppStore.getState()
  return session && vynAiAccountScope(session)
}

const SELECTED_CHAT = 'orvanta:vyn-ai:selected-chat:v1'

/** Null stands for the start page. */
export const rememberVynAiChat = (session: RendererSession, chatId: number | null): void => {
  if (!hasVynAiAuthority(session) || (chatId !== null && !boundedPositiveInteger(chatId))) return
  try {
    window.localStorage.setItem(SELECTED_CHAT, JSON.stringify({ scope: vynAiAccountScope(session), chatId }))
  } catch {
    // Without storage the assistant opens with its start page.
  }
}

export const rememberedVynAiChat = (session: RendererSession): number | null => {
  if (!hasVynAiAuthority(session)) return null
  try {
    const stored = window.localStorage.getItem(SELECTED_CHAT)
    if (!stored || stored.length > 4096) return null
    const { scope, chatId } = fields(JSON.parse(stored))
    return scope === vynAiAccountScope(session) ? boundedPositiveInteger(chatId) || null : null
  } catch {
    // Unreadable storage and damaged records mean the same: nothing is remembered.
    return null
  }
}

/** The chat that a path opens. */
export const chatOfPath = (path: string): number | null =>
  boundedPositiveInteger(Number(/^\/vyn-ai\/chats\/([1-9]\d*)$/.exec(path)?.[1])) || null

export const isChatPath = (path: string): boolean => path === '/vyn-ai' || chatOfPath(path) !== null

export const chatPath = (chatId: number | null): string => (chatId === null ? '/vyn-ai' : `/vyn-ai/chats/${chatId}`)
