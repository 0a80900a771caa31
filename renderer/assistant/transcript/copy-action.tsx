/*
 * Draws the action that hands a message's text to the conversation's `copy`, together with the
 * message's id. The conversation state holds a single copied id, so at most one message's action
 * reads Copied at a time.
 */
import { Check, Copy } from 'lucide-react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { useConversation, useConversationState } from '../engine/index.ts'
import { RowAction } from './row-action.tsx'

/** Puts the message's text into the clipboard. */
export const CopyAction = ({
  message: { id, body, role },
  plain = false,
}: {
  message: VynAiMessage
  /**
   * Leaves out the icon; the words still change to Copied.
   */
  plain?: boolean
}) => {
  const { copy } = useConversation()
  const isCopied = useConversationState(state => state.copiedMessage === id)
  return (
    <RowAction
      icon={plain ? undefined : isCopied ? Check : Copy}
      aria-label={`${isCopied ? 'Copied' : 'Copy'} ${role === 'owner' ? 'your' : 'Vyn AI'} message`}
      onClick={() => void copy(id, body, 'Orvanta could not copy that message.')}
    >
      {isCopied ? 'Copied' : 'Copy'}
    </RowAction>
  )
}
