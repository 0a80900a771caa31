import { VYN_AI_JOB_FILTERS, type VynAiJobFilter, type VynAiRetryMode } from '../../../shared/assistant/index.ts'
import { boundedPositiveInteger, exactObject, fields } from '../../../shared/checks.ts'
import { chatId, decimal, fail, isAbsent } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const RETRY_INVALID = 'That retry request is invalid.'
const LONGEST_GUIDANCE = 20_000

const readMode = (value: unknown): VynAiRetryMode => {
  if (isAbsent(value)) return 'rollback_and_retry'
  return value === 'rollback_and_retry' || value === 'retry_only' ? value : fail(RETRY_INVALID)
}

const readRetry = (value: unknown) => {
  const input = exactObject(value, ['chatId', 'messageId', 'mode', 'guidance'], RETRY_INVALID)
  const { guidance = '' } = input
  return {
    chat: chatId(input.chatId),
    message: chatId(input.messageId),
    mode: readMode(input.mode),
    guidance: typeof guidance === 'string' ? guidance.trim().slice(0, LONGEST_GUIDANCE) : fail(RETRY_INVALID),
  }
}

const readSpeech = (value: unknown) => {
  const input = exactObject(value, ['chatId', 'messageId'], 'That spoken summary request is invalid.')
  return { chat: chatId(input.chatId), message: chatId(input.messageId) }
}

const readJobQuery = (value: unknown): { chat?: number; status: VynAiJobFilter } => {
  const input = fields(value)
  const chat = isAbsent(input.chatId) ? undefined : chatId(input.chatId)
  const status = VYN_AI_JOB_FILTERS.find(filter => filter === (input.status ?? 'all'))
  return { chat, status: status ?? fail('That background task filter is not available.') }
}

const readJob = (value: unknown): number =>
  boundedPositiveInteger(decimal(fields(value).jobId)) || fail('That background task is not available.')

/** What may be done to a turn besides starting it, and to the work that goes on in the background. */
export const registerTurns = (services: AssistantRequestServices): void => {
  const { requests, vynAi } = services
  const calls = new AssistantCalls(services)
  requests.handle('vynAiRetryMessage', readRetry, ({ chat, message, mode, guidance }) =>
    calls.changeChats((session, key) => vynAi.retryMessage(session, chat, message, mode, key, guidance)),
  )
  requests.handle(
    'vynAiCancel',
    value => chatId(fields(value).chatId),
    chat => calls.changeChats((session, key) => vynAi.cancel(session, chat, key)),
  )
  requests.handle('vynAiRequestSpeech', readSpeech, ({ chat, message }) =>
    calls.change((session, key) => vynAi.requestSpeech(session, chat, message, key)),
  )
  requests.handle('vynAiJobs', readJobQuery, ({ chat, status }) =>
    calls.read(session => vynAi.jobs(session, chat, status)),
  )
  requests.handle('vynAiCancelJob', readJob, job => calls.change((session, key) => vynAi.cancelJob(session, job, key)))
}
