import { dateTimeMs, hasOnlyKeys, isRecord, UUID_V4_PATTERN } from '../../../shared/checks.ts'

/** What a site pushes when the requests of its user have changed. It says nothing of them. */
export interface ApprovalWake {
  schema_version: 1
  type: 'approval_inbox_changed'
  id: string
  occurred_at: string
}

export const isApprovalWake = (value: unknown): value is ApprovalWake => {
  if (!isRecord(value) || !hasOnlyKeys(value, ['schema_version', 'type', 'id', 'occurred_at'])) return false
  const { schema_version, type, id, occurred_at } = value
  return (
    schema_version === 1 &&
    type === 'approval_inbox_changed' &&
    typeof id === 'string' &&
    UUID_V4_PATTERN.test(id) &&
    typeof occurred_at === 'string' &&
    occurred_at.length <= 40 &&
    !Number.isNaN(dateTimeMs(occurred_at))
  )
}
