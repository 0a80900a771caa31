/*
 * Throws when the shared config rules voice conversations out for the given build.
 */
import { supportsVoiceConversations } from '../../shared/config.ts'

export const assertVoiceConversationsAvailable = (isMas: boolean): void => {
  if (!supportsVoiceConversations(isMas))
    throw new Error('Voice conversations are unavailable in this Mac App Store build.')
}
