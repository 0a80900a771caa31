/*
 * Builds a policy out of any value, whether parsed from a file or merged from a change, and keeps
 * what is valid in it. Fields and list entries are judged one by one, so a bad one costs only
 * itself. The caller passes the time, against which grants are checked.
 */
import {
  type AllowedApp,
  appKey,
  COMPUTER_CONTROL_MAX_ALLOWED_APPS,
  type ComputerControlGrant,
  type ComputerControlPolicy,
  normalizeAllowedApp,
  normalizeComputerControlMode,
} from '../../../shared/computer-control/index.ts'
import { boundedPositiveInteger, dateTimeMs, isNonBlankText, isRecord } from '../../../shared/plain-checks.ts'
import { isSha256 } from '../../core/index.ts'

/**
 * Three to 61 characters, starting with a small letter: 'os.open' passes, 'ab' and 'Abc' do not.
 */
export const COMMAND_ID = /^[a-z][a-z0-9_.]{2,60}$/
const MAX_COMMANDS = 50
const MAX_GRANTS = 200

export const defaultPolicy = (): ComputerControlPolicy => ({
  version: 1,
  mode: 'off',
  apps: [],
  commands: [],
  grants: [],
})

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const normalizeGrant = (value: unknown): ComputerControlGrant | null => {
  if (!isRecord(value)) return null
  const { account, chat_id, app, scope, granted_at, expires_at } = value
  // Zero means that the value was no usable chat id.
  const chat = boundedPositiveInteger(chat_id)
  if (
    !isSha256(account) ||
    chat === 0 ||
    !isNonBlankText(app, Number.MAX_SAFE_INTEGER) ||
    (scope !== 'observe' && scope !== 'act')
  )
    return null
  // An unreadable expires_at passes here if it is a string. unexpired drops it afterwards, because
  // a comparison with NaN is false.
  if (typeof granted_at !== 'string' || typeof expires_at !== 'string' || Number.isNaN(dateTimeMs(granted_at)))
    return null
  return { account, chat_id: chat, app: appKey(app), scope, granted_at, expires_at }
}

/** A grant without a date that can be read has expired. */
export const unexpired = (grants: readonly ComputerControlGrant[], now: number): ComputerControlGrant[] =>
  grants.filter(({ expires_at }) => dateTimeMs(expires_at) > now)

const normalizeApps = (values: unknown[]): AllowedApp[] => {
  const kept = new Map<string, AllowedApp>()
  for (const app of values.map(normalizeAllowedApp)) {
    // Once the list is full, later apps are passed over. Of two with the same key the first stays.
    if (!app || kept.size === COMPUTER_CONTROL_MAX_ALLOWED_APPS) continue
    const key = appKey(app.name)
    if (!kept.has(key)) kept.set(key, app)
  }
  return [...kept.values()]
}

/** What of any value is a policy. The rest allows nothing. */
export const normalizePolicy = (value: unknown, now: number): ComputerControlPolicy => {
  if (!isRecord(value)) return defaultPolicy()
  const commands = listOf(value.commands).filter(id => typeof id === 'string' && COMMAND_ID.test(id)) as string[]
  const grants = listOf(value.grants)
    .map(normalizeGrant)
    .filter(grant => grant !== null)
  // Commands keep the first 50, grants the last 200, since PolicyStore appends new grants at the
  // end. Duplicates and expired grants go before the cut, so they take no places. Fields not named
  // here are lost.
  return {
    version: 1,
    mode: normalizeComputerControlMode(value.mode) ?? 'off',
    apps: normalizeApps(listOf(value.apps)),
    commands: [...new Set(commands)].slice(0, MAX_COMMANDS),
    grants: unexpired(grants, now).slice(-MAX_GRANTS),
  }
}
