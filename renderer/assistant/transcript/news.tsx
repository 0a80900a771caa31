import { useEffect, useRef, useState } from 'react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import quiet from '../../styles/quiet.module.css'
import { speechTextForReadAloud } from '../../voice/index.ts'
import { systemNoticeBody, type TurnSignal, useConversationState, useTurn } from '../engine/index.ts'
import { useIsTalking } from '../talking/use-talking.ts'

/** Long enough to be told; then it stands in the transcript alone. */
const STANDS_MS = 5_000

/** What a new message says, without the buttons below it. */
const wordsOf = (message: VynAiMessage): string => {
  if (message.internal || message.role === 'owner') return ''
  if (message.role === 'system') return systemNoticeBody(message)
  const { failure, body, question } = message
  const parts = [failure?.public_reason, ...speechTextForReadAloud(body).chunks, question?.prompt]
  return [...new Set(parts)].filter(Boolean).join(' ')
}

/** The end of a turn is told by its reply or notice. */
const stateInWords = ({ state, severity, meta }: TurnSignal): string => {
  if (['sending', 'queued', 'working', 'stopping'].includes(state)) return 'Vyn AI is working.'
  if (['idle', 'blocked', 'not_started', 'waiting_question'].includes(state)) return ''
  return severity === 'none' ? '' : meta
}

/**
 * Tells those who can't see the chat what is new in it, each thing once: that a turn runs, what holds it up, and what
 * came of it. What the chat held when it was opened isn't news.
 */
export const News = () => {
  const [news, setNews] = useState<readonly { id: number; text: string }[]>([])
  const count = useRef(0)
  const tell = (text: string) => {
    if (text !== '') setNews(told => [...told, { id: ++count.current, text }])
  }

  const chatId = useConversationState(state => state.chatId)
  const isLoading = useConversationState(state => state.chatLoading)
  const messages = useConversationState(state => state.messages)
  const isTalking = useIsTalking()
  const known = useRef({ chatId, isLoading: true, last: 0 })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only messages are news
  useEffect(() => {
    const before = known.current
    known.current = { chatId, isLoading, last: Math.max(0, ...messages.map(({ id }) => id)) }
    // In a conversation by voice they are heard anyway.
    if (isLoading || before.isLoading || chatId !== before.chatId || isTalking) return
    for (const message of messages) if (message.id > before.last) tell(wordsOf(message))
  }, [messages, chatId, isLoading])

  const signal = useTurn(turn => turn.signal)
  const told = isLoading ? '' : stateInWords(signal)
  // How long it has lasted changes all the time, and a turn that runs isn't news at each of its steps.
  const state = told === signal.meta ? signal.state : told
  // biome-ignore lint/correctness/useExhaustiveDependencies: told anew when the state is another one
  useEffect(() => tell(told), [state])

  const hint = useConversationState(({ composerHint }) => composerHint)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each hint once
  useEffect(() => tell(hint), [hint])

  useEffect(() => {
    if (news.length === 0) return
    const timer = setTimeout(() => setNews([]), STANDS_MS)
    return () => clearTimeout(timer)
  }, [news])

  return (
    <div aria-live="polite" className={quiet.quiet}>
      {news.map(({ id, text }) => (
        <p key={id}>{text}</p>
      ))}
    </div>
  )
}
