import { useEffect, useRef } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { BackgroundAiStatus, UnsentAnswer } from '../../shared/background-ai.ts'
import type { RendererSession } from '../../shared/session.ts'
import { vynAiAccountScope } from '../shell/index.ts'
import { isSignedIn } from './opened-targets.ts'

const nameOf = ({ id, text }: UnsentAnswer): string => `${id} ${text}`

/** Hands the answers that were typed into notifications and not sent to the chats that asked. */
export const useUnsentAnswers = (
  backgroundAi: OrvantaBridge['backgroundAi'],
  session: RendererSession | null,
): void => {
  /**
   * The answers that each account's chats have got: a renewed session doesn't hand them over again. Null stands for one
   * that the user has taken from there.
   */
  const handed = useRef(new Map<string, Map<string, UnsentAnswer | null>>())
  useEffect(() => {
    if (!session) return
    const account = vynAiAccountScope(session)
    const answers = handed.current.get(account) ?? new Map<string, UnsentAnswer | null>()
    handed.current.set(account, answers)
    const follow = async ({ unsentAnswers }: Pick<BackgroundAiStatus, 'unsentAnswers'>) => {
      const names = unsentAnswers.map(nameOf)
      const fresh = unsentAnswers.filter(answer => !answers.has(nameOf(answer)))
      const settled = [...answers].filter(([name]) => !names.includes(name)).flatMap(([, answer]) => answer ?? [])
      if (fresh.length + settled.length === 0) return
      for (const answer of fresh) answers.set(nameOf(answer), answer)
      const { dropAnswer, holdAnswer } = await import('../assistant/index.ts')
      if (!isSignedIn(session)) {
        for (const answer of fresh) answers.delete(nameOf(answer))
        return
      }
      for (const answer of settled) {
        const name = nameOf(answer)
        if (answers.get(name) !== answer) continue
        // While a session is renewed none may be known. The same one may come again, but not to a user who has it.
        if (dropAnswer(answer.chatId, answer.text)) answers.delete(name)
        else answers.set(name, null)
      }
      for (const { chatId, text } of fresh) holdAnswer(chatId, text)
    }
    const stop = backgroundAi.onStatus(status => void follow(status))
    backgroundAi.status().then(follow, () => undefined) // The next status tells.
    return stop
  }, [backgroundAi, session])
}
