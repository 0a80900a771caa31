// Where a notification or a global shortcut leads. The main process keeps the target until a screen asks for it.

import { useEffect } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { DocumentReviewTarget } from '../../shared/opened-targets.ts'
import type { RendererSession } from '../../shared/session.ts'
import { currentVynAiAccount, isChatPath, navigate, showVynAiChat, vynAiAccountScope } from '../shell/index.ts'

/** A renewal makes another record of the same account. */
export const isSignedIn = (expected: RendererSession): boolean => currentVynAiAccount() === vynAiAccountScope(expected)

/**
 * Asks for a target at once and whenever one is announced. Where asking uses it up, the answer counts for `account` also
 * when a renewal has ended the watch meanwhile.
 */
const watchTarget = <Target>(
  onAnnounced: (listener: () => void) => () => void,
  take: () => Promise<Target | null>,
  follow: (target: Target) => void,
  account?: RendererSession,
): (() => void) => {
  let watching = true
  const ask = async () => {
    if (!watching) return
    const target = await take().catch(() => null)
    if (target && (watching || (account && isSignedIn(account)))) follow(target)
  }
  const stop = onAnnounced(() => void ask())
  // Development mounts everything twice: the watch that ends at once must not use the target up.
  queueMicrotask(() => void ask())
  return () => {
    watching = false
    stop()
  }
}

type VoiceShortcut = OrvantaBridge['voiceShortcut']

/** Brings the assistant onto the screen when the global voice shortcut was pressed. */
export const useVoiceShortcutNavigation = (
  voiceShortcut: VoiceShortcut,
  session: RendererSession | null,
  path: string,
): void => {
  useEffect(() => {
    if (!voiceShortcut || !session) return
    return watchTarget(voiceShortcut.onRequested, voiceShortcut.pending, () => {
      if (!isChatPath(path)) navigate('/vyn-ai')
    })
  }, [voiceShortcut, session, path])
}

/** Follows what the person opened outside the window, as far as the session goes. */
export const useOpenedTargets = (
  { approvalInbox, backgroundAi, vynAi }: OrvantaBridge,
  session: RendererSession | null,
  reviewDocument: (target: DocumentReviewTarget, session: RendererSession) => void,
): void => {
  useEffect(() => {
    if (session?.backend !== 'erpnext') return
    return watchTarget(
      approvalInbox.onNavigate,
      approvalInbox.takeNavigation,
      () => navigate('/native-approvals'),
      session,
    )
  }, [approvalInbox, session])

  useEffect(() => {
    if (!session) return
    return watchTarget(
      vynAi.onDocumentNavigate,
      vynAi.takeDocumentNavigation,
      target => {
        reviewDocument(target, session)
        showVynAiChat(target.chatId)
      },
      session,
    )
  }, [vynAi, session, reviewDocument])

  useEffect(() => {
    if (!session) return
    return watchTarget(
      backgroundAi.onNavigate,
      backgroundAi.takeNavigation,
      ({ chatId }) => showVynAiChat(chatId),
      session,
    )
  }, [backgroundAi, session])
}
