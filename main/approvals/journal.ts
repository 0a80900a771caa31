import type { Os, Vault } from '../../platform/index.ts'
import { fields, isRecord, z } from '../../shared/checks.ts'
import { errorName, type Log, type StateFile } from '../core/index.ts'
import type { NativeDocument } from './native-document.ts'
import { type ApprovalIdentity, approvalIdentity } from './records/records.ts'
import { approvalDigest, approvalUuid, text, textOrEmpty, utcTime } from './records/texts.ts'

const MAX_ATTEMPTS = 100
const MAX_ENCRYPTED_CHARACTERS = 4_194_304

/** A decision that was about to be sent: it may have been made. */
export interface ApprovalAttempt {
  /** The idempotency key of this decision, for ever. */
  key: string
  identity: ApprovalIdentity
  requestId: string
  challengeId: string
  actionId: string
  actionLabel: string
  reason: string
  /** When the confirmation ended that it was sent with: the site makes it before that time or never. */
  expiresAt: string
  /** What it was about. Entries of earlier versions don't tell. */
  document?: NativeDocument | undefined
}

/** The decisions that were stored can't be read any more, and have been put aside. */
export class JournalLostError extends Error {
  override readonly name = 'JournalLostError'
  constructor() {
    super(
      'Earlier native decisions that waited for their receipts can no longer be read on this computer. Check in the native application whether they were made. New requests can be reviewed again.',
    )
  }
}

/** Entries of earlier versions don't tell. They were sent before this version began, so their time has passed. */
const LONG_AGO = new Date(0).toISOString()

const texts = z.object({
  requestId: text(),
  actionLabel: text(240),
  reason: textOrEmpty(2_000),
  expiresAt: utcTime.default(LONG_AGO),
  document: z.object({ doctype: text(140), name: text() }).optional(),
})

const attempt = (value: unknown): ApprovalAttempt => {
  const { key, identity, challengeId, actionId } = fields(value)
  const read = texts.safeParse(value)
  if (!read.success) throw new Error('Invalid stored approval.')
  return {
    key: approvalUuid(key),
    identity: approvalIdentity(identity),
    challengeId: approvalUuid(challengeId),
    actionId: approvalDigest(actionId),
    ...read.data,
  }
}

/** The same person on the same device: a renewed session is still theirs. */
const isOwn = (own: ApprovalIdentity, { identity }: ApprovalAttempt): boolean =>
  identity.site === own.site && identity.actor === own.actor && identity.device === own.device

/**
 * Every decision that was sent and whose receipt hasn't been seen. It is on the disk before the decision leaves, so
 * that after a crash none is ever sent a second time.
 */
export class ApprovalJournalStore {
  constructor(
    private readonly file: StateFile,
    private readonly vault: Vault,
    private readonly os: Os,
    private readonly log: Log,
  ) {}

  find(identity: ApprovalIdentity, requestId: string): Promise<ApprovalAttempt | undefined> {
    return this.file.exclusive(async () =>
      (await this.load()).find(each => isOwn(identity, each) && each.requestId === requestId),
    )
  }

  list(identity: ApprovalIdentity): Promise<ApprovalAttempt[]> {
    return this.file.exclusive(async () => (await this.load()).filter(each => isOwn(identity, each)))
  }

  put(value: ApprovalAttempt): Promise<void> {
    return this.file.exclusive(async () => {
      const added = attempt(value)
      const attempts = await this.load()
      const isTaken = (each: ApprovalAttempt) =>
        each.key === added.key || (isOwn(added.identity, each) && each.requestId === added.requestId)
      if (attempts.some(isTaken)) throw new Error('An earlier native decision still needs its receipt checked.')
      if (attempts.length >= MAX_ATTEMPTS)
        throw new Error('Check pending native decision receipts before starting another review.')
      await this.save([...attempts, added])
    })
  }

  remove(key: string): Promise<void> {
    return this.file.exclusive(async () => {
      approvalUuid(key)
      await this.save((await this.load()).filter(each => each.key !== key))
    })
  }

  private async load(): Promise<ApprovalAttempt[]> {
    const stored = await this.file.read()
    if (stored.kind === 'missing') return []
    if (stored.kind === 'unreadable')
      throw new Error(`The native approval recovery record could not be read (${stored.reason}).`)
    if (!(await this.vault.available()))
      throw new Error('Native approval recovery requires the operating system credential store.')
    try {
      const attempts = await this.read(stored.text)
      if (attempts.length === 0) await this.file.remove()
      return attempts
    } catch (failure) {
      // Written with a key that the keyring no longer has, or damaged: it would keep every request from being decided.
      this.log('warn', 'Native approval record put aside', { name: errorName(failure) })
      await this.file.putAside()
      throw new JournalLostError()
    }
  }

  private async read(text: string): Promise<ApprovalAttempt[]> {
    const envelope: unknown = JSON.parse(text)
    const invalid = () => new Error('The native approval recovery record is invalid.')
    if (!isRecord(envelope) || envelope.version !== 1) throw invalid()
    const { encrypted } = envelope
    if (typeof encrypted !== 'string' || encrypted.length > MAX_ENCRYPTED_CHARACTERS) throw invalid()
    const attempts: unknown = JSON.parse(await this.vault.decrypt(new Uint8Array(Buffer.from(encrypted, 'base64'))))
    if (!Array.isArray(attempts) || attempts.length > MAX_ATTEMPTS) throw invalid()
    return attempts.map(attempt)
  }

  private async save(attempts: ApprovalAttempt[]): Promise<void> {
    if (attempts.length === 0) return this.file.remove()
    if (!(await this.vault.available()))
      throw new Error('Native approval recovery requires secure operating system encryption.')
    const encrypted = Buffer.from(await this.vault.encrypt(JSON.stringify(attempts))).toString('base64')
    await this.file.replaceDurably(JSON.stringify({ version: 1, encrypted }), this.os)
  }
}
