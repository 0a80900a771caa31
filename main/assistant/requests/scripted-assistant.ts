// For tests of the requests: the chat page on one side, a scripted service on the other, a session between them.

import type { Dialogs } from '../../../platform/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { scriptedRequests } from '../../core/scripted-requests.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { VynAiUnavailableError } from '../failures.ts'
import { type AssistantAnswer, scriptedService } from '../scripted-service.ts'
import { registerAssistant } from './index.ts'

export const scriptedAssistant = (...answers: AssistantAnswer[]) => {
  const { ask, requests } = scriptedRequests()
  const service = scriptedService(...answers)
  const clock = new ManualClock()
  const said: string[] = []
  const broker: { active: DesktopSession | null; generation: number } = { active: posSession, generation: 1 }
  const chosen: { open: string[] | null; save: string | null } = { open: null, save: null }
  /** What happens while a dialog stands open. */
  const meanwhile = { do: () => {} }
  const dialogs: Pick<Dialogs, 'openFiles' | 'saveFile'> = {
    openFiles: async ({ title }) => {
      said.push(`open: ${title}`)
      meanwhile.do()
      return chosen.open
    },
    saveFile: async ({ suggested, filters }) => {
      said.push(`save: ${suggested} ${filters?.flatMap(({ extensions }) => extensions)}`)
      meanwhile.do()
      return chosen.save
    },
  }
  const exchange = { fails: false }
  registerAssistant({
    requests,
    broker,
    proofs: {
      withVynAiSession: async operation => {
        if (!broker.active) throw new Error('Sign in to use Vyn AI.')
        return operation(broker.active)
      },
      freshenDeveloperModeProof: async force => {
        said.push(force ? 'exchange' : 'freshen')
        if (force && exchange.fails) throw new Error('offline')
      },
      developerModeNotOffered: () => new VynAiUnavailableError('Not offered'),
    },
    vynAi: service.vynAi,
    realtime: {
      requestVynAiReconciliation: () => said.push('reconcile'),
      ensureVynAiReconciliation: () => said.push('reconcile later'),
    },
    dialogs,
    opener: { url: async url => void said.push(`browse: ${url}`) },
    liveWindow: () => null,
    clock,
    log: (_, message) => said.push(message),
  })
  return { ...service, ask, broker, chosen, clock, exchange, meanwhile, said }
}
