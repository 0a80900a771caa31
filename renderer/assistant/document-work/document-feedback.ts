/*
 * Sends what the user writes about one set of prepared documents and keeps track of whether it
 * arrived. A submit passes through `run`, where a thrown error ends up as `failure`. The request
 * in `unconfirmed` ties one attempt to the next.
 */
import { useState } from 'react'
import {
  assertVynAiDocumentFeedback,
  type VynAiDocumentFeedback,
  type VynAiDocumentTarget,
} from '../../../shared/assistant/index.ts'
import { messageOf, useOneRun } from '../../kit/index.ts'
import { useConversation } from '../engine/index.ts'

const UNCONFIRMED = 'Feedback could not be confirmed. Retry to check the same request.'

/**
 * What the user says to prepared documents. While nobody knows whether it has arrived, another attempt sends the very
 * same request, which the service then takes for one.
 */
export const useDocumentFeedback = (target: VynAiDocumentTarget) => {
  const { submitDocumentFeedback, documentFeedbackSubmitted } = useConversation()
  const [text, setText] = useState('')
  const [unconfirmed, setUnconfirmed] = useState<VynAiDocumentFeedback | null>(null)
  const [isAccepted, setIsAccepted] = useState(false)
  const { running, failure, run } = useOneRun(UNCONFIRMED)

  const submit = () =>
    run(async () => {
      const feedback = unconfirmed ?? { ...target, message: text.trim(), clientToken: crypto.randomUUID() }
      // Throws before anything is sent or held, so a refused text stays editable.
      assertVynAiDocumentFeedback(feedback)
      // A rejected call leaves open whether the request arrived, so it is treated like an answer
      // that asks for the same token.
      const answer = await submitDocumentFeedback(feedback).catch(reason => ({
        error: messageOf(reason, UNCONFIRMED),
        retry_same_token: true,
      }))
      if ('error' in answer) {
        // A definite refusal drops the request, and the next submit builds one from the current
        // text with a new token.
        setUnconfirmed(answer.retry_same_token ? feedback : null)
        throw new Error(answer.error)
      }
      setUnconfirmed(null)
      setText('')
      setIsAccepted(true)
      documentFeedbackSubmitted(answer, feedback.message)
    })
  return { text, setText, isUnconfirmed: unconfirmed !== null, isAccepted, running, failure, submit }
}

export type DocumentFeedback = ReturnType<typeof useDocumentFeedback>
