import { useEffect, useRef } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { BackgroundAiStatus, UnsentAnswer } from '../../shared/background-ai.ts'
import type { RendererSession } from '../../shared/session.ts'
import { isSignedIn } from './opened-targets.ts'

const nameOf = ({ id, text }: UnsentAnswer): string => `${id} ${text}`

/** Hands the answers that were typed into notifications and not sent to the chats that asked. */
export const useUnsentAnswers = (
  backgroundAi: OrvantaBridge['backgroundAi'],
  session: RendererSession | null,
): void => {
  /** The answers that the chats have already: a renewed session doesn't hand them over again. */
  const handed = useRef(new Map<string, UnsentAnswer>())
  useEffect(() => {
    if (!session) return
    const follow = async ({ unsentAnswers }: Pick<BackgroundAiStatus, 'unsentAnswers'>) => {
      const names = unsentAnswers.map(nameOf)
      const fresh = unsentAnswers.filter(answer => !handed.current.has(nameOf(answer)))
      const settled = [...handed.current].filter(([name]) => !names.includes(name))
      if (fresh.length + settled.length === 0) return
      for (const answer of fresh) handed.current.set(nameOf(answer), answer)
      for (const [name] of settled) handed.current.delete(name)
      const { dropAnswer, holdAnswer } = await import('../assistant/index.ts')
      if (!isSignedIn(session)) return
      for (const [, { chatId, text }] of settled) dropAnswer(chatId, text)
      for (const { chatId, text } of fresh) holdAnswer(chatId, text)
    }
    const stop = backgroundAi.onStatus(status => void follow(status))
    backgroundAi.status().then(follow, () => undefined) // The next status tells.
    return stop
  }, [backgroundAi, session])
}
