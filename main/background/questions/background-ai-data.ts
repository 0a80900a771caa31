import { type BackgroundClarification, clarificationUuid } from '../../../shared/assistant/index.ts'
import type { BackgroundAiPreferences } from '../../../shared/background-ai.ts'
import { boundedPositiveInteger, fields, hasOnlyKeys, isRecord, parseJson } from '../../../shared/plain-checks.ts'
import { isSha256, type StateFile, sha256 } from '../../core/index.ts'

const MAX_NOTIFICATIONS = 500

export const backgroundAiDefaults: Readonly<BackgroundAiPreferences> = {
  enabled: false,
  paused: false,
  launchAtLogin: false,
}

/** Ties one question, in one wording, to its notification and to the one answer that may be sent from there. */
export interface ClarificationBinding {
  /** Names the notification. */
  tag: string
  scope: string
  clarificationId: string
  revision: number
  ownerUserId: number
  businessId: number
  chatId: number
  messageId: number
  accountKey: string | null
  /** The same for each attempt to send the answer. */
  answerToken: string
  /** In milliseconds since the epoch, like `presentedAt`. */
  createdAt: number
  /** The digest of the answer that was tried first. */
  answerHash?: string
  presentedAt?: number
  answered?: boolean
}

export interface BackgroundAiData {
  version: 1
  /** The account that all of this belongs to; null until one has changed its preferences. */
  scope: string | null
  preferences: BackgroundAiPreferences
  /** The work is paused here, and the service hasn't confirmed it yet. */
  pausePending: boolean
  /** The oldest first. */
  notifications: ClarificationBinding[]
}

export const newBackgroundAiData = (scope: string | null = null): BackgroundAiData => ({
  version: 1,
  scope,
  preferences: { ...backgroundAiDefaults },
  pausePending: false,
  notifications: [],
})

/** The newest bindings, as many as the file keeps. */
export const latestBindings = (bindings: ClarificationBinding[]): ClarificationBinding[] =>
  bindings.slice(-MAX_NOTIFICATIONS)

/** By which a trimmed answer is known again. */
export const replyHash = sha256

export const isNoticeTag = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{16}$/.test(value)

const validBinding = (value: unknown): value is ClarificationBinding => {
  const binding = fields(value)
  const { accountKey, answerHash, answered, presentedAt } = binding
  const counts = ['revision', 'ownerUserId', 'businessId', 'chatId', 'messageId', 'createdAt']
  return (
    isNoticeTag(binding.tag) &&
    isSha256(binding.scope) &&
    clarificationUuid(binding.clarificationId) &&
    clarificationUuid(binding.answerToken) &&
    counts.every(key => boundedPositiveInteger(binding[key]) !== 0) &&
    (accountKey === null || (typeof accountKey === 'string' && accountKey !== '' && accountKey.length <= 240)) &&
    (answerHash === undefined || isSha256(answerHash)) &&
    (presentedAt === undefined || boundedPositiveInteger(presentedAt) !== 0) &&
    (answered === undefined || typeof answered === 'boolean')
  )
}

/** Whether this is still the question that the notification asked. */
export const currentBinding = (row: BackgroundClarification, binding: ClarificationBinding): boolean =>
  row.id === binding.clarificationId &&
  row.owner_user_id === binding.ownerUserId &&
  row.business_id === binding.businessId &&
  row.chat_id === binding.chatId &&
  row.message_id === binding.messageId &&
  row.revision === binding.revision &&
  row.account_key === binding.accountKey

const preferenceKeys = ['enabled', 'paused', 'launchAtLogin'] as const

/** The preferences that are to change. */
export const backgroundAiPreferences = (value: unknown): Partial<BackgroundAiPreferences> => {
  const isChange =
    isRecord(value) &&
    Object.keys(value).length > 0 &&
    hasOnlyKeys(value, preferenceKeys) &&
    Object.values(value).every(flag => typeof flag === 'boolean')
  if (!isChange) throw new Error('Choose valid background AI settings.')
  return { ...value }
}

/** A damaged file, and one of another format, counts as none; a damaged binding alone is left out. */
export const normalizeBackgroundAiData = (value: unknown): BackgroundAiData => {
  const { version, scope, preferences, pausePending, notifications } = fields(value)
  const { enabled, paused, launchAtLogin } = fields(preferences)
  const areFlags = typeof enabled === 'boolean' && typeof paused === 'boolean' && typeof launchAtLogin === 'boolean'
  if (version !== 1 || !isSha256(scope) || !areFlags) return newBackgroundAiData()
  return {
    version,
    scope,
    preferences: { enabled, paused, launchAtLogin },
    pausePending: pausePending === true,
    notifications: latestBindings(Array.isArray(notifications) ? notifications.filter(validBinding) : []),
  }
}

export class BackgroundAiStore {
  constructor(private readonly file: StateFile) {}

  async load(): Promise<BackgroundAiData> {
    const stored = await this.file.read()
    if (stored.kind === 'unreadable')
      throw new Error(`The background AI settings could not be read (${stored.reason}).`)
    return normalizeBackgroundAiData(stored.kind === 'content' ? parseJson(stored.text) : null)
  }

  /** Writes the data as it is now, whatever becomes of it while earlier writes run. */
  save(data: BackgroundAiData): Promise<void> {
    const text = JSON.stringify(data)
    return this.file.exclusive(() => this.file.replace(text))
  }
}
