import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import { ApprovalVoice, contextDigest } from '../approval-voice.ts'
import type { Assistant } from '../index.ts'
import { invalid } from './common.ts'

export const voiceRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  app.get('/approval-voice-capabilities', context => context.json(posData({ approval_voice_v1: true })))

  app.post('/approval-voice-sessions', async context => {
    const { purpose, context: about, context_digest } = await readBody(context, 'purpose', 'context', 'context_digest')
    if (purpose !== 'native_approval') throw invalid('purpose', 'The purpose is invalid.')
    if (context_digest !== contextDigest(about)) throw invalid('context_digest', 'The context was changed.')
    const access = assistant.voice.admit(
      (caller, session_id) => new ApprovalVoice(caller, assistant.conditions, { session_id, context_digest }),
    )
    return context.json(posData({ purpose, context_digest, ...access }))
  })
}
