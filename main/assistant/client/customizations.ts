import {
  isVynAiCustomizationChecksum,
  isVynAiCustomizationId,
  MAX_AUTOMATION_EXECUTIONS,
  MAX_CUSTOMIZATIONS,
  normalizeVynAiCustomization,
  normalizeVynAiCustomizationList,
  normalizeVynAiExecutionList,
  type VynAiAutomationExecution,
  type VynAiCustomization,
  type VynAiDeployDecision,
  type VynAiRevisionDecision,
  type VynAiRollbackDecision,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

const LIMIT = 50
const DECISION_TIMEOUT = 60_000

export interface OneCustomization {
  customization: VynAiCustomization
}

const bounded = (limit: number, maximum: number): number =>
  Number.isSafeInteger(limit) ? Math.min(Math.max(limit, 1), maximum) : LIMIT

const customizationId = (id: string): string =>
  isVynAiCustomizationId(id) ? id : refuse('That customization is not available.')

const normalizedCustomization = (answer: unknown, id: string): OneCustomization => {
  const customization = normalizeVynAiCustomization(fields(answer).customization)
  return customization?.id === id.toLowerCase()
    ? { customization }
    : refuse('Vyn returned an invalid customization preview.', true)
}

interface DecisionBody {
  revision_checksum?: string
  definition_checksum?: string
  [others: string]: unknown
}

/** The automations that the assistant proposes. A decision names exactly what the user has reviewed. */
export const customizationMethods = (transport: AssistantTransport) => {
  const decide = async (
    session: DesktopSession,
    { customizationId: id, idempotencyKey: key }: { customizationId: string; idempotencyKey: string },
    action: string,
    body: DecisionBody,
  ): Promise<OneCustomization> => {
    const { revision_checksum: revision, definition_checksum: definition } = body
    const areSound = [revision, definition].every(one => one === undefined || isVynAiCustomizationChecksum(one))
    if (!isVynAiCustomizationId(id) || !areSound) return refuse('The reviewed customization target is invalid.')
    const path = `/customizations/${id}/${action}`
    const answer = await transport.request(session, 'POST', path, { body, key, timeout: DECISION_TIMEOUT })
    const decided = normalizedCustomization(answer, id)
    return revision === undefined || decided.customization.revision?.checksum === revision
      ? decided
      : refuse('Vyn returned a different customization revision.', true)
  }

  const reviewed = ({ revisionChecksum, reason }: VynAiRevisionDecision) => ({
    revision_checksum: revisionChecksum,
    ...(reason && { reason }),
  })

  return {
    async customizations(session: DesktopSession, limit = LIMIT): Promise<{ customizations: VynAiCustomization[] }> {
      const most = bounded(limit, MAX_CUSTOMIZATIONS)
      const answer = await transport.request(session, 'GET', `/customizations${query({ limit: most })}`)
      const customizations = normalizeVynAiCustomizationList(fields(answer).customizations, most)
      return customizations ? { customizations } : refuse('Vyn returned an invalid customization list.', true)
    },

    async customization(session: DesktopSession, id: string): Promise<OneCustomization> {
      const path = `/customizations/${customizationId(id)}`
      return normalizedCustomization(await transport.request(session, 'GET', path), id)
    },

    async customizationExecutions(
      session: DesktopSession,
      id: string,
      limit = LIMIT,
    ): Promise<{ executions: VynAiAutomationExecution[] }> {
      const most = bounded(limit, MAX_AUTOMATION_EXECUTIONS)
      const path = `/customizations/${customizationId(id)}/executions${query({ limit: most })}`
      const answer = await transport.request(session, 'GET', path)
      const executions = normalizeVynAiExecutionList(fields(answer).executions, most)
      return executions ? { executions } : refuse('Vyn returned an invalid automation execution history.', true)
    },

    approveCustomization: (session: DesktopSession, decision: VynAiRevisionDecision) =>
      decide(session, decision, 'approve', reviewed(decision)),

    rejectCustomization: (session: DesktopSession, decision: VynAiRevisionDecision) =>
      decide(session, decision, 'reject', reviewed(decision)),

    reissueCustomizationApproval: (session: DesktopSession, decision: VynAiRevisionDecision) =>
      decide(session, decision, 'approval/reissue', { revision_checksum: decision.revisionChecksum }),

    deployCustomization: (session: DesktopSession, decision: VynAiDeployDecision) =>
      decide(session, decision, 'deploy', {
        approval_id: decision.approvalId,
        revision_checksum: decision.revisionChecksum,
        confirmation: decision.confirmation,
      }),

    rollbackCustomization: (session: DesktopSession, decision: VynAiRollbackDecision) =>
      decide(session, decision, 'rollback', {
        confirmation: decision.confirmation,
        deployment_id: decision.deploymentId,
        automation_version: decision.automationVersion,
        definition_checksum: decision.definitionChecksum,
      }),
  }
}
