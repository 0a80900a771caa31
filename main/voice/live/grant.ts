/*
 * Turns the service's unchecked answer into a connection access and the facts the page may see.
 * The view is compared first, then the chosen profiles and call, then access and chat, so the
 * first mismatch decides the error. Nothing here opens a connection.
 */
import { isLiveVoiceProfileId } from '../../../shared/assistant/index.ts'
import type { LiveVoiceStarted, LiveVoiceStartInput } from '../../../shared/live-voice.ts'
import { fields } from '../../../shared/plain-checks.ts'
import { isPositiveId, LIVE_VOICE_SAMPLE_RATE } from '../../../shared/voice.ts'
import { usableAccess, type VoiceAccess } from '../relay/index.ts'

export interface LiveVoiceGrant {
  access: VoiceAccess
  /** What the screens are told of it. */
  started: LiveVoiceStarted
}

/** Fails unless the service granted what was asked for. */
export const readLiveVoiceGrant = (grant: unknown, input: LiveVoiceStartInput, now: number): LiveVoiceGrant => {
  const { sessionId, chatId, visualMode = 'audio', voiceProfileId, avatarProfileId, clientCallId } = input
  const invalid = () => new Error('Live voice returned an invalid session.')
  if (!grant) throw invalid()
  // A view left out on either side counts as 'audio', so an older-style grant without one still
  // matches an audio request.
  const { visual_mode = 'audio', voice_profile_id: voice, avatar_profile_id: avatar, ...rest } = fields(grant)
  const { client_call_id: call, chat_id } = rest
  if (visual_mode !== visualMode) throw new Error('The selected voice view is not available.')

  // A choice that was left open accepts any valid profile, and one that was made must be echoed
  // exactly. A null avatar passes, a null voice doesn't.
  const isAsChosen =
    (voice === undefined || isLiveVoiceProfileId(voice)) &&
    (avatar === undefined || avatar === null || isLiveVoiceProfileId(avatar)) &&
    (voiceProfileId === undefined || voice === voiceProfileId) &&
    (visualMode === 'audio' || avatarProfileId === undefined || avatar === avatarProfileId) &&
    (clientCallId === undefined || call === clientCallId)
  if (!isAsChosen) throw new Error('The live voice selection changed while connecting.')

  const access = usableAccess(grant, now)
  // A null chatId accepts whichever positive id the service assigned.
  if (!access || !isPositiveId(chat_id) || (chatId !== null && chat_id !== chatId)) throw invalid()
  return {
    access,
    started: {
      sessionId,
      chatId: chat_id,
      sampleRate: LIVE_VOICE_SAMPLE_RATE,
      ...(voice !== undefined && { voiceProfileId: voice }),
      ...(avatar !== undefined && { avatarProfileId: avatar }),
      ...(typeof call === 'string' && call !== '' && { clientCallId: call }),
    },
  }
}
