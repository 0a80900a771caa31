// What the notices of the assistant service say and offer: messages of the chat that neither side has written.

import type {
  VynAiAdmissionNotice,
  VynAiMessage,
  VynAiMessageFailure,
  VynAiRecoveryNotice,
} from '../../../shared/assistant/index.ts'
import { TURN_TEXTS, type TurnAction } from './turn-texts.ts'

/** What can be done about a message that was not run. */
export const admissionActions = ({ code, retry_at }: VynAiAdmissionNotice): TurnAction[] => {
  switch (code) {
    case 'allowance_exhausted_daily':
    case 'allowance_below_minimum':
    case 'allowance_exhausted_window':
      return retry_at ? ['try_again_after'] : []
    case 'access_revoked':
      return ['reconnect']
    case 'identity_missing':
      return ['contact_admin']
    case 'chat_unavailable':
      return ['new_chat']
    case 'not_started_timeout':
    case 'cancelled_request':
      return ['send_again']
    default:
      return []
  }
}

const recoveryActions = ({ code }: VynAiRecoveryNotice): TurnAction[] => {
  if (code === 'access_revoked') return ['reconnect']
  return code === 'chat_unavailable' ? ['new_chat'] : ['send_again']
}

export const systemNoticeActions = ({ admission, recovery }: VynAiMessage): TurnAction[] => {
  if (admission) {
    const actions = admission.terminal ? admissionActions(admission) : []
    return actions.map(action => (action === 'contact_admin' ? 'copy_admin_request' : action))
  }
  return recovery ? recoveryActions(recovery) : []
}

/** Empty for a notice that is not shown. */
export const systemNoticeBody = ({ body, recovery }: VynAiMessage): string =>
  body.trim() || (recovery ? TURN_TEXTS.recovery[recovery.code] : '')

/** Whether the failed turn says that there is nothing to undo. */
export const vynAiFailureLeftRecordsUnchanged = (failure: VynAiMessageFailure | undefined): boolean =>
  /\b(?:no (?:document|records?) (?:was|were)|nothing was) changed\b/i.test(failure?.confirmed_state ?? '')
