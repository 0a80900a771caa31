/*
 * Chooses what the window shows: a screen for a missing bridge, a splash while booting, the login
 * page without a session, or the workspace with one. Booting, session and connection are read from
 * the app store, so a change there switches the screen. The hooks in ConnectedApp stand before its
 * early returns and so run whichever screen is up. A document to review enters through
 * useOpenedTargets, is held by useAssistant and reaches the workspace as part of `assistant`.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { DocumentReviewTarget } from '../../shared/opened-targets.ts'
import type { RendererSession } from '../../shared/session.ts'
import { findDesktopBridge } from '../desktop-bridge.ts'
import { RetryButton } from '../kit/index.ts'
import { LoginPage } from '../session/index.ts'
import {
  chatPath,
  isChatPath,
  lazyPage,
  navigate,
  pathname,
  personOf,
  rememberVynAiChat,
  useAppStore,
  useLocation,
  usePeriodOfToday,
  useShortcutSources,
  vynAiAccountScope,
} from '../shell/index.ts'
import { ControlQuestion } from './control-question.tsx'
import { useOpenedTargets, useVoiceShortcutNavigation } from './opened-targets.ts'
import { useSessionSource, useSignInAndOut } from './session-life.ts'
import { BridgeUnavailable, Splash } from './state-screens.tsx'
import { useUnsentAnswers } from './unsent-answers.ts'
import { UpdateBanner } from './update-banner/update-banner.tsx'

const SESSION_EXPIRED = {
  tone: 'warning',
  text: 'Your Orvanta session has expired. Please sign in again.',
} as const

/**
 * The import sits inside the function, so the workspace's module isn't requested until that
 * function is called.
 */
const Workspace = lazyPage(async () => (await import('./workspace.tsx')).Workspace, Splash)

/** Answers that may have been asked for before the screens were there; by default those of the bridge. */
interface EarlyAnswers {
  restore?: OrvantaBridge['session']['restore']
  config?: OrvantaBridge['config']
}

export const App = (early: EarlyAnswers) => {
  const bridge = findDesktopBridge()
  useEffect(() => {
    // Without a bridge ConnectedApp is not mounted, and none of its hooks can end the booting
    // state.
    if (!bridge) useAppStore.getState().setBooting(false)
  }, [bridge])
  return bridge ? <ConnectedApp bridge={bridge} {...early} /> : <BridgeUnavailable />
}

const ConnectedApp = ({ bridge, restore, config = bridge.config }: EarlyAnswers & { bridge: OrvantaBridge }) => {
  const booting = useAppStore(state => state.booting)
  const session = useAppStore(state => state.session)
  const expired = useAppStore(state => state.connection === 'expired')
  const { pathname: path } = useLocation()
  const { signedIn, signOut, signingOut, failure } = useSignInAndOut(bridge.session)
  const { assistant, reviewDocument } = useAssistant(session)

  useShortcutSources()
  usePeriodOfToday()
  const { unrestored, restoring, tryAgain } = useSessionSource(bridge.session, restore)
  useOpenedTargets(bridge, session, reviewDocument)
  useUnsentAnswers(bridge.backgroundAi, session)
  useVoiceShortcutNavigation(bridge.voiceShortcut, session, path)

  if (booting) return <Splash />
  if (!session) {
    const again = <RetryButton busy={restoring} retry={() => void tryAgain()} />
    // The first that holds wins. If the connection has expired and the session couldn't be
    // restored either, only the expiry is told, without the retry button.
    const notice = failure
      ? ({ tone: 'danger', text: failure } as const)
      : expired
        ? SESSION_EXPIRED
        : unrestored && ({ tone: 'warning', text: unrestored, action: again } as const)
    return (
      <>
        <LoginPage bridge={bridge} config={config} notice={notice || undefined} onAuthenticated={signedIn} />
        <UpdateBanner />
      </>
    )
  }
  // Nothing that one person has opened or written there is left for the next.
  const person = personOf(session)
  // React drops the state below a key that changes, so another person gets both parts mounted
  // anew. The word before the second key keeps these siblings from sharing one.
  return (
    <>
      <Workspace key={person} session={session} assistant={assistant} signingOut={signingOut} onLogout={signOut} />
      <ControlQuestion key={`asks ${person}`} />
    </>
  )
}

/** What the chat page needs of its surroundings, for the account that is signed in. */
const useAssistant = (session: RendererSession | null) => {
  const [review, setReview] = useState<{ target: DocumentReviewTarget; scope: string }>()
  // Null without a session, which equals neither a review's string nor the undefined of no review,
  // so nothing is then offered for review.
  const scope = session && vynAiAccountScope(session)

  // The scope comes from the holder passed in, not from this render's session. So the callback
  // needs no dependencies and stays the same function for the hook that receives it.
  const reviewDocument = useCallback((target: DocumentReviewTarget, holder: RendererSession) => {
    setReview({ target, scope: vynAiAccountScope(holder) })
  }, [])

  const assistant = useMemo(
    () => ({
      onChatSelected: (chatId: number | null) => {
        // Read from the store at the moment of the call, while `scope` is still that of the render
        // which made this callback. The two differ once the account has changed.
        const current = useAppStore.getState().session
        // A page that is on its way out must not lead the next account, or another page, to its chat.
        if (!current || vynAiAccountScope(current) !== scope || !isChatPath(pathname())) return
        rememberVynAiChat(current, chatId)
        // Replaces the history entry, so going back leaves the chat instead of stepping through
        // each one selected.
        navigate(chatPath(chatId), { replace: true })
      },
      documentReview: review?.scope === scope ? review?.target : undefined,
      onCloseDocumentReview: () => setReview(undefined),
    }),
    [scope, review],
  )
  return { assistant, reviewDocument }
}
