import {
  ATTACHMENT_ID,
  MAX_MESSAGE_ATTACHMENTS,
  MAX_MESSAGE_LENGTH,
  normalizeVynAiReference,
  VYN_AI_MAX_REFERENCES,
  VYN_AI_PERMISSION_MODES,
  type VynAiPermissionMode,
  type VynAiReference,
  type VynAiRetryableFailure,
  type VynAiSendReceipt,
} from '../../../shared/assistant/index.ts'
import { allDifferent, exactObject, fields } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { DEVELOPER_MODE_NEEDS_SIGN_IN, VYN_AI_ASSERTION_STALE, VynAiUnavailableError } from '../failures.ts'
import { chatId, fail, isAbsent, positiveProjectId } from './input.ts'
import { isUncertain, retryableFailure } from './retryable-failure.ts'
import type { AssistantRequestServices } from './session.ts'

const LONGEST_TITLE = 180
const CLIENT_TOKEN = /^[A-Za-z0-9_.-]{16,120}$/
const VYN_AI_SEND_AUTO_RETRY_DELAYS_MS = [2_000, 6_000]

const sessionChanged = () =>
  new VynAiUnavailableError('Your session changed while sending. Check the chat before sending again.')

const readMode = (value: unknown): VynAiPermissionMode =>
  VYN_AI_PERMISSION_MODES.find(mode => mode === (value ?? 'auto')) ?? fail('Choose a valid Vyn AI permission mode.')

const readAttachments = (value: unknown): string[] => {
  const ids = Array.isArray(value) ? value.filter(id => typeof id === 'string') : []
  return ids.length <= MAX_MESSAGE_ATTACHMENTS && ids.every(id => ATTACHMENT_ID.test(id)) && allDifferent(ids)
    ? ids
    : fail('Choose no more than three valid Vyn AI attachments.')
}

const readMessage = (value: unknown) => {
  const input = fields(value)
  const body = typeof input.body === 'string' ? input.body.trim() : ''
  if (body.length > MAX_MESSAGE_LENGTH) return fail('That message is too long. Vyn AI takes up to 8,000 characters.')
  const attachmentIds = readAttachments(input.attachmentIds)
  if (body === '' && attachmentIds.length === 0) return fail('Type something or attach a file to ask Vyn AI.')
  const { clientToken, title } = input
  if (typeof clientToken !== 'string' || !CLIENT_TOKEN.test(clientToken))
    return fail('Vyn AI could not identify this message. Try again.')
  const chat = isAbsent(input.chatId) ? null : chatId(input.chatId)
  return {
    chatId: chat,
    body,
    title: (typeof title === 'string' && title.trim().slice(0, LONGEST_TITLE)) || undefined,
    clientToken,
    permissionMode: readMode(input.permissionMode),
    attachmentIds,
    projectId: chat !== null || isAbsent(input.projectId) ? undefined : positiveProjectId(input.projectId),
    /** Which files there are depends on the session that sends. */
    references: input.references,
  }
}
type Message = ReturnType<typeof readMessage>

/** The files and folders that a message refers to, each once, all from the session's own workspace. */
const vynAiReferences = (value: unknown, { backend }: DesktopSession): VynAiReference[] => {
  if (value === undefined) return []
  if (!Array.isArray(value) || value.length > VYN_AI_MAX_REFERENCES)
    return fail(`Reference at most ${VYN_AI_MAX_REFERENCES} files or folders in one message.`)
  const source = backend === 'vyn' ? 'vyn_pos' : 'enterprise'
  const found = new Map<string, VynAiReference>()
  for (const entry of value) {
    exactObject(entry, ['kind', 'source', 'id', 'path', 'name'], 'One of the referenced files is invalid.')
    const reference = normalizeVynAiReference(entry)
    if (reference?.source !== source) return fail('One of the referenced files is not available from this workspace.')
    const key = `${reference.kind} ${reference.id}`
    if (!found.has(key)) found.set(key, reference)
  }
  return [...found.values()]
}

type Outcome = { receipt: VynAiSendReceipt } | { failure: unknown }

const isStale = (outcome: Outcome): boolean =>
  'failure' in outcome &&
  outcome.failure instanceof VynAiUnavailableError &&
  outcome.failure.code === VYN_AI_ASSERTION_STALE

/** Sends one message of the owner, again and again while nobody knows whether it has arrived. */
class MessageSending {
  private readonly generation: number
  /** Also when its answer was lost. */
  mayHaveArrived = false

  constructor(
    private readonly services: AssistantRequestServices,
    private readonly message: Message,
  ) {
    this.generation = services.broker.generation
  }

  async run(): Promise<Outcome> {
    const { broker, clock, log, proofs } = this.services
    const inDeveloperMode = this.message.permissionMode === 'developer-mode'
    if (inDeveloperMode) await proofs.freshenDeveloperModeProof()
    let outcome = await this.attempt()
    if (inDeveloperMode && isStale(outcome)) return this.withFreshProof()
    for (const delayMs of VYN_AI_SEND_AUTO_RETRY_DELAYS_MS) {
      // Sent again under its token it still counts as one.
      if (!('failure' in outcome && isUncertain(outcome.failure))) break
      log('info', 'Vyn AI send auto-retry', { delayMs })
      await new Promise<void>(resolve => clock.after(delayMs, resolve))
      // A renewed session is still the same one; the next user's is not.
      if (!broker.active || broker.generation !== this.generation) return { failure: sessionChanged() }
      outcome = await this.attempt()
    }
    return outcome
  }

  /** The workspace vouches for its administrator anew; if that doesn't help, only signing in does. */
  private async withFreshProof(): Promise<Outcome> {
    const needsSignIn = { failure: new VynAiUnavailableError(DEVELOPER_MODE_NEEDS_SIGN_IN) }
    try {
      await this.services.proofs.freshenDeveloperModeProof(true)
    } catch {
      return needsSignIn
    }
    const outcome = await this.attempt()
    return isStale(outcome) ? needsSignIn : outcome
  }

  private async attempt(): Promise<Outcome> {
    try {
      const receipt = await this.services.proofs.withVynAiSession(session => this.deliver(session))
      this.mayHaveArrived = true
      return { receipt }
    } catch (failure) {
      this.mayHaveArrived ||= isUncertain(failure)
      return { failure }
    }
  }

  private async deliver(session: DesktopSession): Promise<VynAiSendReceipt> {
    const { broker, proofs, vynAi } = this.services
    if (broker.generation !== this.generation) throw sessionChanged()
    const references = vynAiReferences(this.message.references, session)
    if (this.message.permissionMode === 'developer-mode') {
      const modes = (await vynAi.settings(session)).chat_permissions?.permission_modes ?? []
      if (!modes.some(({ value, available }) => value === 'developer-mode' && available))
        throw proofs.developerModeNotOffered(session)
    }
    return vynAi.send(session, { ...this.message, references })
  }
}

export const registerSend = (services: AssistantRequestServices): void => {
  services.requests.handle(
    'vynAiSend',
    readMessage,
    async (message): Promise<VynAiSendReceipt | VynAiRetryableFailure> => {
      const sending = new MessageSending(services, message)
      const outcome = await sending.run()
      // Whoever is told of a failure sees there whether the message has arrived.
      if (sending.mayHaveArrived) services.realtime.requestVynAiReconciliation()
      if ('failure' in outcome) return retryableFailure(outcome.failure, 'Vyn AI could not accept that message.')
      return outcome.receipt
    },
  )
}
