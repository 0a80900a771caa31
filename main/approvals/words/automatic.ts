import type { ApprovalRequest } from '../records/records.ts'
import { voiceActions } from './spoken-grammar.ts'
import { isSpeakable, nativeApprovalSummary } from './summary.ts'

/** Whether the request may be read aloud by itself: all that can be done with it can be said. */
export const automaticApprovalAvailable = (request: ApprovalRequest): boolean => {
  const available = request.actions.filter(action => action.available)
  return (
    !request.summary.document_action &&
    available.length > 0 &&
    voiceActions(request.actions).length === available.length &&
    isSpeakable(nativeApprovalSummary(request))
  )
}
