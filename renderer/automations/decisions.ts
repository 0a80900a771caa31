// What the user may decide on an automation, and exactly which revision, approval or deployment a decision means.

import type { VynAiCustomization } from '../../shared/assistant/index.ts'
import { dateTimeMs } from '../../shared/plain-checks.ts'

/**
 * This order is the order of the buttons, because decisionAvailability filters this array.
 */
const decisionKinds = ['reissue', 'reject', 'approve', 'deploy', 'rollback'] as const
/**
 * Derived from the array, so a kind added there makes the complete Records keyed by it fail to
 * compile until they cover it.
 */
export type DecisionKind = (typeof decisionKinds)[number]

/** Taken when the user begins to decide. Whatever changes afterwards must be reviewed first. */
export interface CustomizationBinding {
  customizationId: string
  revisionChecksum: string
  /**
   * Left out for a rollback, and when the record has no approval.
   */
  approvalId?: string
  /**
   * This and the two members below are set for a rollback only.
   */
  deploymentId?: string
  automationVersion?: number
  definitionChecksum?: string
}

/** The word that must be typed, exactly. */
export const confirmationWords: Partial<Record<DecisionKind, string>> = { deploy: 'DEPLOY', rollback: 'ROLLBACK' }

/**
 * The moment of expiry itself already counts as expired. The answer depends on the local clock, so
 * it can change while the record stays the same.
 */
export const approvalExpired = ({ approval }: VynAiCustomization): boolean =>
  dateTimeMs(approval?.expires_at ?? '') <= Date.now()

/**
 * Lists what may be decided now. With a fresh pending approval on a deployable revision the result
 * is reject and approve; once approved, with the state "approved" as well, it is reject and
 * deploy. An active or paused automation adds rollback.
 */
export const decisionAvailability = (customization: VynAiCustomization | null): readonly DecisionKind[] => {
  const { revision, approval, active_automation, state } = customization ?? {}
  // Without a revision or an approval nothing is offered, not even a rollback.
  if (!customization || !revision || !approval) return []
  const expired = approvalExpired(customization)
  const isOpen = ['pending', 'approved'].includes(approval.status)
  const { security, definition } = revision
  // Needed to approve and to deploy, but not to reject: a revision that fails here can still be
  // turned down.
  const deployable = security.passed && security.deployable && !definition.requires_ai
  // Reissue and reject exclude each other. A pending approval past its expiry offers reissue, even
  // though its stored status has not changed.
  const available: Record<DecisionKind, boolean> = {
    reissue: ['rejected', 'expired'].includes(approval.status) || (expired && isOpen),
    reject: isOpen && !expired,
    approve: approval.status === 'pending' && !expired && deployable,
    deploy:
      approval.status === 'approved' &&
      !expired &&
      deployable &&
      (state === 'approved' || state === 'verification_failed'),
    rollback: active_automation?.status === 'active' || active_automation?.status === 'paused',
  }
  return decisionKinds.filter(kind => available[kind])
}

/** Null when the record lacks what the decision would name. */
export const bindingFor = (
  { id, revision, approval, active_automation: active }: VynAiCustomization,
  kind: DecisionKind,
): CustomizationBinding | null => {
  if (!revision) return null
  const base = { customizationId: id, revisionChecksum: revision.checksum }
  // Without an active automation there is nothing to roll back, and the missing value itself is
  // returned.
  if (kind === 'rollback')
    return (
      active && {
        ...base,
        deploymentId: active.deployment_id,
        automationVersion: active.version,
        definitionChecksum: active.definition_checksum,
      }
    )
  if (approval) return { ...base, approvalId: approval.id }
  // A deployment must name its approval, while the other kinds can be bound to the revision alone.
  return kind === 'deploy' ? null : base
}

/** Equal for bindings that mean the same. */
export const bindingSignature = (binding: CustomizationBinding): string =>
  [
    binding.customizationId,
    binding.revisionChecksum,
    binding.approvalId,
    binding.deploymentId,
    binding.automationVersion,
    binding.definitionChecksum,
  ]
    .map(member => member ?? '')
    .join(':')

/** Whether the record shows that the decision was carried out, though its answer may have been lost. */
export const decisionSatisfied = (
  kind: DecisionKind,
  binding: CustomizationBinding,
  { id, revision, approval, deployment, active_automation: active }: VynAiCustomization,
): boolean => {
  if (id !== binding.customizationId) return false
  // Settled before the approval and the revision are compared, so a rollback is recognised even
  // when the record has since moved to another revision.
  if (kind === 'rollback') return deployment?.id === binding.deploymentId && deployment?.state === 'rolled_back'
  if (!approval || revision?.checksum !== binding.revisionChecksum) return false
  const isSameApproval = approval.id === binding.approvalId
  switch (kind) {
    case 'approve':
      return isSameApproval && approval.status === 'approved'
    case 'reject':
      return isSameApproval && approval.status === 'rejected'
    case 'reissue':
      // A reissue shows itself by a different approval ID; the bound ID would still be the old
      // approval.
      return !isSameApproval && approval.status === 'pending'
    case 'deploy':
      // All must agree: the approval is used up, the installed definition has the bound checksum,
      // and the active deployment is the record's own and verified.
      return (
        isSameApproval &&
        approval.status === 'consumed' &&
        active?.definition_checksum === binding.revisionChecksum &&
        active.deployment_id === deployment?.id &&
        deployment.state === 'verified'
      )
  }
}
