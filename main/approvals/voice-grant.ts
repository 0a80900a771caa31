/*
 * Returns a function that obtains a voice session for one approval context. It notes the account
 * and the audio lease when called, and both must still hold before the service is asked what it
 * offers and again before the session is started.
 */
import type { VynAiAccess } from '../session/index.ts'
import type { AudioSessionArbiter } from '../voice/index.ts'
import type { ApprovalVoiceContext } from './words/voice-context.ts'

interface VoiceGrantOptions {
  access: Pick<VynAiAccess, 'vynAi' | 'withVynAiSession'>
  /** Null when nobody is signed in. */
  accountName(): string | null
  audio: AudioSessionArbiter
  assertEligible(mode: 'voice'): void
}

/** Asks the assistant's service to speak about one request, for the review and the account of this moment alone. */
export const createVoiceGrants =
  ({ access, accountName, audio, assertEligible }: VoiceGrantOptions) =>
  (context: ApprovalVoiceContext, digest: string, key: string): Promise<unknown> => {
    const account = accountName()
    const lease = audio.current
    // Signing out, changing the account or losing the lease each make this false. A lease of
    // another kind never passes.
    const holds = () => account !== null && accountName() === account && lease?.kind === 'approval' && audio.owns(lease)
    return access.withVynAiSession(async signedIn => {
      if (!holds()) throw new Error('The approval session changed while connecting.')
      assertEligible('voice')
      const { approval_voice_v1: offered } = await access.vynAi.approvalVoiceCapabilities(signedIn)
      if (!offered)
        throw new Error('Spoken native approvals are unavailable. Review this request in the native application.')
      // Checked a second time because any of this may have changed while the capabilities were
      // fetched.
      if (!holds()) throw new Error('The approval review ended while connecting.')
      assertEligible('voice')
      const input = { purpose: 'native_approval', context, context_digest: digest } as const
      return access.vynAi.startApprovalVoice(signedIn, input, key)
    })
  }
