/*
 * Reads which voices and avatars are on offer and starts a voice session with one of them.
 * Starting reads the catalogue anew each time, fills in its defaults, checks the choice against it
 * and only then posts. Both requests hand friendlyLiveVoice to the transport to word their
 * failures.
 */
import { parseLiveVoiceCapabilities, type VynAiLiveVoiceCatalog } from '../../../shared/assistant/index.ts'
import type { LiveVoiceStartInput } from '../../../shared/live-voice.ts'
import { compact } from '../../../shared/plain-checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { friendlyLiveVoice } from './refusals.ts'
import type { AssistantTransport } from './transport.ts'

const TRANSPORT_VERSION = 2

/** Conversations by voice. */
export const liveVoiceMethods = (transport: AssistantTransport) => {
  const liveVoiceCapabilities = async (session: DesktopSession): Promise<VynAiLiveVoiceCatalog> =>
    parseLiveVoiceCapabilities(
      await transport.request(session, 'GET', '/voice-capabilities', undefined, friendlyLiveVoice),
    )

  return {
    liveVoiceCapabilities,

    /** The grant as the service answered it; whoever connects with it checks it. */
    async startLiveVoice(session: DesktopSession, input: LiveVoiceStartInput): Promise<unknown> {
      const { sessionId, chatId, permissionMode, visualMode = 'audio', clientCallId } = input
      const catalogue = await liveVoiceCapabilities(session)
      const { available, voices, avatars } = catalogue
      const hasAvatar = visualMode === 'avatar'
      const voice = input.voiceProfileId ?? catalogue.default_voice_profile_id
      // Stays undefined for audio, even if the input names an avatar, so the choice has no effect
      // there.
      const avatar = hasAvatar ? (input.avatarProfileId ?? catalogue.default_avatar_profile_id) : undefined
      // A default of null matches no listed id, so avatar mode without a chosen or default avatar
      // is refused.
      const isOffered =
        available && voices.some(({ id }) => id === voice) && (!hasAvatar || avatars.some(({ id }) => id === avatar))
      if (!isOffered)
        throw new Error('The selected live voice or avatar is no longer available. Choose an available option.')
      const body = compact({
        chat_id: chatId ?? undefined,
        permission_mode: permissionMode,
        voice_transport_version: TRANSPORT_VERSION,
        visual_mode: visualMode,
        voice_profile_id: voice,
        client_call_id: clientCallId,
        avatar_profile_id: avatar,
      })
      // The caller's sessionId is the idempotency key, so a repeated start with the same id
      // carries the same key.
      return transport.request(session, 'POST', '/voice-sessions', { body, key: sessionId }, friendlyLiveVoice)
    },
  }
}
