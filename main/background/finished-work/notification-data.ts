/*
 * Defines what is remembered of notifications and keeps it in a state file. For each account scope
 * there is a cursor and a list of bindings that leads from a tag back to its work. Loading checks
 * the stored content piece by piece and drops what doesn't fit; saving replaces the whole file.
 */
import { documentWorkCursor, documentWorkUuid } from '../../../shared/assistant/index.ts'
import { boundedPositiveInteger, fields, isRecord, parseJson } from '../../../shared/plain-checks.ts'
import { isSha256, type StateFile, sha256 } from '../../core/index.ts'

/**
 * Beyond this the oldest go first: with 201 bindings the first is dropped, and a click on its
 * notification then does nothing.
 */
const MAX_BINDINGS = 200

/** What a notification was about. */
export interface DocumentNotificationBinding {
  tag: string
  chatId: number
  iterationId: string
}

export interface NotifiedAccount {
  /** The place in the list of completed work up to which the user was told. */
  cursor: string
  /** The oldest first. */
  bindings: DocumentNotificationBinding[]
}

export interface DocumentNotificationData {
  version: 1
  accounts: Record<string, NotifiedAccount>
}

/**
 * A new object each time, because readData fills in the accounts of the one it gets.
 */
export const emptyDocumentNotifications = (): DocumentNotificationData => ({ version: 1, accounts: {} })

/** The same for each attempt to tell of one completion. */
export const documentNoticeTag = (scope: string, cursor: string): string => sha256(`${scope}:${cursor}`).slice(0, 32)

export const isDocumentNoticeTag = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{32}$/.test(value)

export const latestBindings = (bindings: DocumentNotificationBinding[]): DocumentNotificationBinding[] =>
  bindings.slice(-MAX_BINDINGS)

const isBinding = (value: unknown): value is DocumentNotificationBinding => {
  const { tag, chatId, iterationId } = fields(value)
  return isDocumentNoticeTag(tag) && boundedPositiveInteger(chatId) !== 0 && documentWorkUuid(iterationId)
}

/**
 * Another version or a malformed top level gives empty data, so telling starts again from cursor
 * '0'.
 */
const readData = (value: unknown): DocumentNotificationData => {
  const { version, accounts } = fields(value)
  const data = emptyDocumentNotifications()
  if (version !== 1 || !isRecord(accounts)) return data
  for (const [scope, account] of Object.entries(accounts)) {
    const { cursor, bindings } = fields(account)
    // A bad account is left out without harming the others, and a bad binding is dropped without
    // losing the account's cursor.
    if (isSha256(scope) && documentWorkCursor(cursor) && Array.isArray(bindings))
      data.accounts[scope] = { cursor, bindings: latestBindings(bindings.filter(isBinding)) }
  }
  return data
}

export class DocumentNotificationStore {
  constructor(private readonly file: StateFile) {}

  /** A damaged file counts as none. */
  async load(): Promise<DocumentNotificationData> {
    const stored = await this.file.read()
    // Not treated as empty: that would start again at '0', and the next save would replace a file
    // that may still be good.
    if (stored.kind === 'unreadable')
      throw new Error(`The document notifications could not be read (${stored.reason}).`)
    return readData(stored.kind === 'content' ? parseJson(stored.text) : null)
  }

  /** Writes the data as it is now. */
  save(data: DocumentNotificationData): Promise<void> {
    // Turned into text before waiting for the file, so later changes to the object can't slip into
    // this write.
    const text = JSON.stringify(data)
    return this.file.exclusive(() => this.file.replace(text))
  }
}
