// The assistant's work on this computer. The page makes its view of it with `useOwnControl` and gives it to its parts
// through the context, as it does with its conversation.

import { createContext, useContext, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { DesktopActionUpdate } from '../../../shared/computer-control/records.ts'
import {
  type AnswerPress,
  ChatControl,
  type ChatControlState,
  VynAiComputerControlConsent,
  VynAiComputerControlStrip,
  VynAiDesktopActionCard,
} from '../../computer-control/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { type Conversation, useConversationState } from '../engine/index.ts'
import { useEscape } from '../page/rail-place.ts'

const useStateOf = <T,>({ get, subscribe }: ChatControl, select: (state: ChatControlState) => T): T =>
  useSyncExternalStore(subscribe, () => select(get()))

/** While the assistant works here, whatever chat it is for, Escape stops it. */
export const useOwnControl = (conversation: Conversation): ChatControl => {
  const [control] = useState(
    () => new ChatControl(desktopBridge().computerControl ?? null, error => conversation.change({ error })),
  )
  useEffect(() => control.start(), [control])
  const mayStop = useStateOf(control, ({ session, consent }) => session !== null && consent === null)
  useEscape(mayStop, control.stop)
  return control
}

export const ControlContext = createContext<ChatControl | null>(null)

const usePageControl = (): ChatControl => {
  const control = useContext(ControlContext)
  if (!control) throw new Error('Nothing around this part of the page knows of computer control.')
  return control
}

/** Select plain values or what the state itself holds. */
export const useControl = <T,>(select: (state: ChatControlState) => T): T => useStateOf(usePageControl(), select)

/** The question to the person, whatever chat is open. */
export const ControlConsent = ({ control }: { control: ChatControl }) => {
  const request = useStateOf(control, ({ consent }) => consent)
  const lastPress = useRef<AnswerPress | null>(null)
  if (!request) return null
  const decide = (decision: Parameters<ChatControl['decide']>[1]) => control.decide(request.id, decision)
  return <VynAiComputerControlConsent key={request.id} request={request} lastPress={lastPress} onDecide={decide} />
}

/** Whether the assistant works on this computer for the open chat. */
export const useIsControlling = (): boolean => {
  const chatId = useConversationState(state => state.chatId)
  return useControl(({ session }) => session !== null && session.chat_id === chatId)
}

export const ControlStatus = () => {
  const control = usePageControl()
  const session = useControl(state => state.session)
  const stopping = useControl(state => state.stopping)
  return session && <VynAiComputerControlStrip compact session={session} stopping={stopping} onStop={control.stop} />
}

const none: readonly DesktopActionUpdate[] = []

/** What was done on this computer for the open chat. */
export const ControlSteps = () => {
  const chatId = useConversationState(state => state.chatId)
  const steps = useControl(state => (chatId !== null && state.steps[chatId]) || none)
  return <VynAiDesktopActionCard actions={steps} consent={useControl(({ consent }) => consent)} />
}
