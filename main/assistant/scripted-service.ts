// For tests of the assistant's client: the service answers what the test says.

import { type HttpRequest, NoAnswerError } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { answerWith, type ScriptedAnswer } from '../core/scripted-http.ts'
import { createVynAiService } from './vyn-ai-service.ts'

export type AssistantAnswer = ScriptedAnswer | NoAnswerError['reason']

export const success = (data: unknown, status = 200): AssistantAnswer => ({ status, body: { ok: true, data } })
export const refusal = (status: number, error: object = {}): AssistantAnswer => ({ status, body: { ok: false, error } })

/** Gives the answers one after the other, the last one for good. */
export const scriptedService = (...answers: AssistantAnswer[]) => {
  const sent: (Omit<HttpRequest, 'body'> & { body?: unknown })[] = []
  const logged: string[] = []
  const clock = new ManualClock()
  const vynAi = createVynAiService({
    clock,
    vynApiUrl: () => 'https://pos.test/api',
    log: (level, message) => logged.push(`${level} ${message}`),
    http: async request => {
      const { body } = request
      sent.push({ ...request, body: typeof body === 'string' ? JSON.parse(body) : body })
      const answer = answers[Math.min(sent.length, answers.length) - 1] ?? 'unreachable'
      if (typeof answer === 'string') throw new NoAnswerError(answer)
      return answerWith(answer)
    },
  })
  /** Each request in short: the method, and the path below the assistant's address. */
  const asked = () => sent.map(({ method, url }) => `${method} ${url.replace('https://pos.test/api/vyn-ai', '')}`)
  return { vynAi, sent, asked, logged }
}
