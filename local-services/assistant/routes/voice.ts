/*
 * Opens two kinds of voice session: one for an approval, tied to a context by its digest, and one
 * for live conversation in a chat. Both routes check the request first and then give
 * `assistant.voice.admit` a function that builds the session from a caller and a session id. What
 * `admit` returns is spread into the answer beside the accepted choices. Two GET routes tell
 * clients what is on offer, and the conversation route looks up its voices in the same catalogue
 * that it publishes.
 */
import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import { ApprovalVoice, contextDigest } from '../approval-voice.ts'
import type { Assistant } from '../assistant.ts'
import { LiveVoice } from '../live-voice.ts'
import { have, invalid, ownerOf } from './common.ts'

/**
 * Sent to clients as it is. A voice added here is accepted by `/voice-sessions` at once, and the
 * default ids must name entries of the lists below.
 */
const catalogue = {
  catalog_version: '1',
  available: true,
  conversation: true,
  read_only_data: true,
  commands: false,
  approvals: false,
  default_voice_profile_id: 'clara',
  default_avatar_profile_id: 'ingrid',
  voices: [
    { id: 'clara', label: 'Clara', locale: 'en-US' },
    { id: 'martin', label: 'Martin', locale: 'en-US' },
  ],
  avatars: [{ id: 'ingrid', label: 'Ingrid', framing: 'head-and-shoulders' }],
}

export const voiceRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  app.get('/approval-voice-capabilities', context => context.json(posData({ approval_voice_v1: true })))

  app.post('/approval-voice-sessions', async context => {
    const { purpose, context: about, context_digest } = await readBody(context, 'purpose', 'context', 'context_digest')
    if (purpose !== 'native_approval') throw invalid('purpose', 'The purpose is invalid.')
    // The digest is computed anew from the context received, so both must belong together. Only
    // the digest goes on to the session, not the context.
    if (context_digest !== contextDigest(about)) throw invalid('context_digest', 'The context was changed.')
    const access = assistant.voice.admit(
      (caller, session_id) => new ApprovalVoice(caller, assistant, { session_id, context_digest }),
    )
    return context.json(posData({ purpose, context_digest, ...access }))
  })

  app.get('/voice-capabilities', context => context.json(posData(catalogue)))

  app.post('/voice-sessions', async context => {
    const owner = ownerOf(context)
    const wishes = ['chat_id', 'permission_mode', 'voice_transport_version', 'visual_mode', 'voice_profile_id'] as const
    const asked = await readBody(context, ...wishes, 'client_call_id', 'avatar_profile_id')
    const { chat_id, visual_mode, voice_profile_id, client_call_id, avatar_profile_id = null } = asked
    if (asked.voice_transport_version !== 2) throw invalid('voice_transport_version', 'This version is not supported.')
    if (visual_mode !== 'audio' && visual_mode !== 'avatar') throw invalid('visual_mode', 'The view is invalid.')
    // The default from the catalogue is not filled in here: without a `voice_profile_id` no voice
    // is found.
    const voice = have(
      catalogue.voices.find(({ id }) => id === voice_profile_id),
      'voice',
    ).id
    // The mode goes into a new chat only; a chat that exists is taken up as it is.
    const mode = assistant.mode(context, asked.permission_mode)
    // Comes after the checks of version, view and voice, so a request that fails them leaves no
    // empty chat behind.
    const chat =
      chat_id === undefined
        ? assistant.chats.create(owner, 'Live conversation', mode, null)
        : assistant.chats.find(owner, Number(chat_id))
    if (!chat) throw invalid('chat_id', 'This chat is not available.')
    const wantsAvatar = visual_mode === 'avatar'
    const access = assistant.voice.admit(
      (caller, sessionId) => new LiveVoice(caller, assistant, { sessionId, chat, voice, wantsAvatar }),
    )
    // The client's own choices go back to it, with null for an avatar profile that was left out.
    const chosen = { visual_mode, voice_profile_id, client_call_id, avatar_profile_id }
    return context.json(posData({ chat_id: chat.id, ...chosen, ...access }))
  })
}
