/*
 * Describes a proposed rule from its first revision to its runs. Revision and approval concern the
 * newest rule, while `active` and `running` concern the deployed one, so the two sides can differ.
 */
import type { Sale } from '../../business/records.ts'
import type { Owner } from '../records.ts'
import type { Rule } from './rule.ts'

export interface Automation {
  id: string
  owner: Owner
  rule: Rule
  state: 'drafting' | 'awaiting_approval' | 'approved' | 'deployed' | 'verification_failed' | 'rolled_back'
  /**
   * The checksum is made from the rule, and a decision must quote it.
   */
  revision: { id: string; number: number; checksum: string; diff: string | null }
  approval: {
    id: string
    status: 'pending' | 'approved' | 'rejected' | 'consumed'
    expires_at: string
    decided_at: string | null
  } | null
  deployment: {
    id: string
    state: 'verified' | 'failed' | 'rolled_back'
    deployed_at: string | null
    rolled_back_at: string | null
  } | null
  /**
   * The id lasts over several deployments; deployment, version and checksum are replaced with
   * each.
   */
  active: {
    id: string
    deployment_id: string
    status: 'active' | 'retired'
    version: number
    definition_checksum: string
  } | null
  /** The rule that is deployed, which a newer revision doesn't change. */
  running: Rule | null
  /** Invoices that came since the deployment and may still meet the conditions. */
  waiting: Set<Sale>
  /**
   * The newest comes first.
   */
  runs: Run[]
  createdAt: string
  updatedAt: string
}

export interface Run {
  id: string
  event_id: string
  deployment_id: string
  automation_version: number
  definition_checksum: string
  state: 'queued' | 'running' | 'succeeded' | 'failed' | 'uncertain'
  attempt: number
  reference: string | null
  fault: string | null
  createdAt: string
  startedAt: string | null
  endedAt: string | null
}
