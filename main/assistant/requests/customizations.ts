/*
 * Serves the requests about customizations: reading them and their executions, and approving,
 * rejecting, reissuing, deploying and rolling back. A decision names what was looked at by id and
 * checksum and brings its own idempotency key, so it runs through calls.read, which makes no key,
 * rather than calls.change. Decisions are checked in full before the call, whereas the three plain
 * reads check only the shape first and leave ids and limits until there is a session. Approve,
 * deploy and rollback are also registered with the pressed option.
 */
import {
  isVynAiCustomizationChecksum,
  isVynAiCustomizationId,
  MAX_CUSTOMIZATIONS,
  MAX_REASON_LENGTH,
  type VynAiDeployDecision,
  type VynAiRevisionDecision,
  type VynAiRollbackDecision,
} from '../../../shared/assistant/index.ts'
import { boundedPositiveInteger, exactObject } from '../../../shared/checks.ts'
import type { HandlerOptions } from '../../core/index.ts'
import { VYN_AI_IDEMPOTENCY_KEY } from '../client/transport.ts'
import { fail } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const readTarget = (value: unknown): string =>
  isVynAiCustomizationId(value) ? value.toLowerCase() : fail('That customization is not available.')
/**
 * The checksum is passed on exactly as given, without the lower-casing that ids get.
 */
const readChecksum = (value: unknown): string =>
  isVynAiCustomizationChecksum(value) ? value : fail('Refresh this customization before continuing.')
const readKey = (value: unknown): string =>
  typeof value === 'string' && VYN_AI_IDEMPOTENCY_KEY.test(value)
    ? value
    : fail('Orvanta could not safely identify this customization operation.')
/**
 * No limit stays undefined and is left to the client. boundedPositiveInteger gives 0 for a value
 * out of range, so 0 or anything above MAX_CUSTOMIZATIONS ends in the sentence.
 */
const readLimit = (value: unknown): number | undefined =>
  value === undefined
    ? undefined
    : boundedPositiveInteger(value, MAX_CUSTOMIZATIONS) || fail('That customization history limit is invalid.')

const readReason = (value: unknown): string => {
  // Null marks a value of the wrong type, to keep it apart from the empty text that stands for no
  // reason given.
  const reason = value === undefined ? '' : typeof value === 'string' ? value.trim() : null
  return reason !== null && reason.length <= MAX_REASON_LENGTH
    ? reason
    : fail('The decision reason may be at most 2,000 characters.')
}

const REVIEWED = ['customizationId', 'revisionChecksum', 'idempotencyKey']

/**
 * The outer call settles which extra fields are allowed: readRevision('reason') accepts a reason,
 * while readRevision() refuses the whole input if it has one.
 */
const readRevision =
  (...others: 'reason'[]) =>
  (value: unknown): VynAiRevisionDecision => {
    const input = exactObject(value, [...REVIEWED, ...others], 'That customization operation is invalid.')
    const reason = readReason(input.reason)
    // Spreading false adds nothing, so an empty or blank reason leaves no reason field in the
    // decision.
    return {
      customizationId: readTarget(input.customizationId),
      revisionChecksum: readChecksum(input.revisionChecksum),
      idempotencyKey: readKey(input.idempotencyKey),
      ...(reason !== '' && { reason }),
    }
  }

const readDeployment = (value: unknown): VynAiDeployDecision => {
  // The two deployment fields are taken out first because readRevision() accepts nothing beyond
  // the three in REVIEWED and would refuse the rest with them.
  const { approvalId, confirmation, ...reviewed } = exactObject(
    value,
    [...REVIEWED, 'approvalId', 'confirmation'],
    'That deployment request is invalid.',
  )
  const revision = readRevision()(reviewed)
  // The confirmation must match exactly; 'deploy' or 'DEPLOY ' with a space is refused. The check
  // also narrows the type to the literal that the decision needs.
  if (!isVynAiCustomizationId(approvalId) || confirmation !== 'DEPLOY')
    return fail('Review the current approval and type DEPLOY before deploying.')
  return { ...revision, approvalId: approvalId.toLowerCase(), confirmation }
}

const readRollback = (value: unknown): VynAiRollbackDecision => {
  const input = exactObject(
    value,
    ['customizationId', 'confirmation', 'deploymentId', 'automationVersion', 'definitionChecksum', 'idempotencyKey'],
    'That rollback request is invalid.',
  )
  const { confirmation, deploymentId } = input
  // 0 is the sign of an invalid version here, not a version, and is refused with the confirmation
  // below.
  const automationVersion = boundedPositiveInteger(input.automationVersion)
  if (confirmation !== 'ROLLBACK' || !isVynAiCustomizationId(deploymentId) || automationVersion === 0)
    return fail('Review the active deployment and type ROLLBACK before rolling it back.')
  return {
    customizationId: readTarget(input.customizationId),
    confirmation,
    deploymentId: deploymentId.toLowerCase(),
    automationVersion,
    definitionChecksum: readChecksum(input.definitionChecksum),
    idempotencyKey: readKey(input.idempotencyKey),
  }
}

/** What changes how an automation runs is the person's own act: the page could write the words by itself. */
const pressed: HandlerOptions = { byPerson: () => 'recently' }

/** The automations that the assistant proposes. The screen makes the key of a decision, one for all its attempts. */
export const registerCustomizations = (services: AssistantRequestServices): void => {
  const { requests, vynAi } = services
  const calls = new AssistantCalls(services)
  // What only reads is refused after the session's own checks: nobody signed in comes first.
  requests.handle(
    'vynAiCustomizations',
    value => (value === undefined ? {} : exactObject(value, ['limit'], 'That customization list request is invalid.')),
    ({ limit }) => calls.read(async session => vynAi.customizations(session, readLimit(limit))),
  )
  // The arrow is async so that a sentence thrown by readTarget becomes a rejection of the call
  // rather than an exception inside it.
  requests.handle(
    'vynAiCustomization',
    value => exactObject(value, ['customizationId'], 'That customization request is invalid.'),
    ({ customizationId }) => calls.read(async session => vynAi.customization(session, readTarget(customizationId))),
  )
  requests.handle(
    'vynAiCustomizationExecutions',
    value => exactObject(value, ['customizationId', 'limit'], 'That execution history request is invalid.'),
    ({ customizationId, limit }) =>
      calls.read(async session =>
        vynAi.customizationExecutions(session, readTarget(customizationId), readLimit(limit)),
      ),
  )
  requests.handle(
    'vynAiCustomizationApprove',
    readRevision('reason'),
    decision => calls.read(session => vynAi.approveCustomization(session, decision)),
    pressed,
  )
  // Rejecting takes the same fields as approving, but without the pressed option.
  requests.handle('vynAiCustomizationReject', readRevision('reason'), decision =>
    calls.read(session => vynAi.rejectCustomization(session, decision)),
  )
  requests.handle('vynAiCustomizationApprovalReissue', readRevision(), decision =>
    calls.read(session => vynAi.reissueCustomizationApproval(session, decision)),
  )
  requests.handle(
    'vynAiCustomizationDeploy',
    readDeployment,
    decision => calls.read(session => vynAi.deployCustomization(session, decision)),
    pressed,
  )
  requests.handle(
    'vynAiCustomizationRollback',
    readRollback,
    decision => calls.read(session => vynAi.rollbackCustomization(session, decision)),
    pressed,
  )
}
