/*
 * Turns the facts told of one event into a full audit entry: it stamps the clock's time, fills an
 * absent chat, action, tool or app with null and shortens the summary.
 */
import { type AuditEntry, COMPUTER_CONTROL_MAX_SUMMARY } from '../../../shared/computer-control/index.ts'
import type { Clock } from '../../core/index.ts'
import type { AuditLog } from '../policy/audit-log.ts'
import { truncate } from '../rules/truncate.ts'

/** What is told of one event; the rest is null or left out. */
type AuditFacts = Pick<AuditEntry, 'outcome' | 'summary'> & { [Key in keyof AuditEntry]?: AuditEntry[Key] }
export type Audit = (facts: AuditFacts) => void

export const createAudit =
  (log: Pick<AuditLog, 'append'>, clock: Pick<Clock, 'now'>): Audit =>
  ({ outcome, summary, chat_id = null, action_id = null, tool = null, app = null, sha256, reason, flags = [] }) => {
    // Not awaited, so telling of an event never holds up the teller. The last three fields are
    // spread in only when they hold something: empty flags leave no `flags` key.
    void log.append({
      at: new Date(clock.now()).toISOString(),
      chat_id,
      action_id,
      tool,
      app,
      outcome,
      summary: truncate(summary, COMPUTER_CONTROL_MAX_SUMMARY),
      ...(sha256 ? { sha256 } : {}),
      ...(reason ? { reason } : {}),
      ...(flags.length > 0 ? { flags } : {}),
    })
  }
