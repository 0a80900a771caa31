import { fields } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { friendlyLiveVoice } from './refusals.ts'
import type { AssistantTransport } from './transport.ts'

export interface ApprovalVoiceInput {
  purpose: 'native_approval'
  /** The request to be read aloud, and its digest. */
  context: object
  context_digest: string
}

/** Spoken reviews of a workspace's approvals. */
export const approvalVoiceMethods = (transport: AssistantTransport) => ({
  async approvalVoiceCapabilities(session: DesktopSession): Promise<{ approval_voice_v1: boolean }> {
    const answer = await transport.request(session, 'GET', '/approval-voice-capabilities')
    return { approval_voice_v1: fields(answer).approval_voice_v1 === true }
  },

  /** The grant as the service answered it; whoever connects with it checks it. */
  startApprovalVoice(session: DesktopSession, input: ApprovalVoiceInput, key: string): Promise<unknown> {
    return transport.request(session, 'POST', '/approval-voice-sessions', { body: input, key }, friendlyLiveVoice)
  },
})
