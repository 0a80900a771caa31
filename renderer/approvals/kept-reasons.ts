import { create } from 'zustand'
import { currentVynAiAccount } from '../shell/index.ts'

/** What was typed for requests that aren't decided on yet. A review may end at any moment; its reason is still there. */
const useReasons = create<{ reasons: Record<string, string> }>()(() => ({ reasons: {} }))

const keyOf = (requestId: string): string => `${currentVynAiAccount()} ${requestId}`

export const keepReason = (requestId: string, reason: string): void => {
  useReasons.setState(({ reasons }) => ({ reasons: { ...reasons, [keyOf(requestId)]: reason } }))
}

export const useKeptReason = (requestId: string): string => useReasons(state => state.reasons[keyOf(requestId)] ?? '')
