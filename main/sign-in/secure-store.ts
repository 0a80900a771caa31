import { randomUUID } from 'node:crypto'
import type { Vault } from '../../platform/index.ts'
import { type Fields, fields, isRecord, parseJson, UUID_V4_PATTERN } from '../../shared/checks.ts'
import { type Clock, errorName, type Log, type StateFile } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { matching } from './session-rules.ts'

interface SecureStoreDependencies {
  file: StateFile
  vault: Vault
  clock: Clock
  log: Log
  randomId?: () => string
}

/** The file or the keyring failed; `cause` tells the log how. */
class SessionStoreError extends Error {
  override readonly name = 'SessionStoreError'
  constructor(cause: unknown) {
    super('Orvanta could not update its saved sign-in. Check that this computer has free disk space and try again.', {
      cause,
    })
  }
}

/** Enough to work with the record; whoever restores it checks the credentials and reads the account anew. */
const isStoredSession = (value: unknown): value is DesktopSession => {
  const { user, vyn } = fields(value)
  return isRecord(user) && (vyn === undefined || isRecord(vyn))
}

/** The file that holds this installation's device id and, encrypted, the signed-in session. */
export class SecureStore {
  private readonly file: StateFile
  private readonly vault: Vault
  private readonly clock: Clock
  private readonly log: Log
  private readonly randomId: () => string
  /** What the file held last: it may become unreadable while the application runs, and must not lose its device id. */
  private known: Fields | null = null

  constructor({ file, vault, clock, log, randomId = randomUUID }: SecureStoreDependencies) {
    this.file = file
    this.vault = vault
    this.clock = clock
    this.log = log
    this.randomId = randomId
  }

  deviceId(): Promise<string> {
    return this.change(async () => {
      const record = await this.read()
      // The servers accept no other id, so a damaged one would keep the user out for good.
      const known = matching(record.deviceId, 64, UUID_V4_PATTERN)
      if (known) return known
      const deviceId = this.randomId()
      await this.write({ ...record, deviceId })
      return deviceId
    })
  }

  saveSession(session: DesktopSession): Promise<void> {
    return this.change(async () => {
      const record = await this.read()
      if (!(await this.vault.available())) {
        if (record.encryptedSession !== undefined) await this.write(this.deviceOnly(record))
        this.log(
          'warn',
          'Orvanta kept this session in memory only because platform credential encryption is unavailable',
        )
        return
      }
      const encrypted = await this.vault.encrypt(JSON.stringify(session))
      await this.write({ ...record, encryptedSession: Buffer.from(encrypted).toString('base64') })
    })
  }

  /** The stored session as it was saved, if it can still be used or renewed. Never removes anything. */
  async restoreSession(): Promise<DesktopSession | null> {
    const { encryptedSession } = await this.file.exclusive(() => this.read())
    if (typeof encryptedSession !== 'string') return null
    if (!(await this.vault.available())) {
      this.log('warn', 'The saved sign-in waits: platform credential encryption is unavailable')
      return null
    }
    const session = await this.decrypt(encryptedSession)
    if (!session) return null
    const now = this.clock.now()
    if (session.expiresAt === undefined || Date.parse(session.expiresAt) > now) return session
    const renewable = session.backend === 'vyn' && Date.parse(`${session.vyn?.refresh_expires_at}`) > now
    return renewable && !Number.isNaN(Date.parse(session.expiresAt)) ? session : null
  }

  /** Writes what is there once more: a session that is stored next needs about as much room. */
  rewrite(): Promise<void> {
    return this.change(async () => this.write(await this.read()))
  }

  clearSession(): Promise<void> {
    return this.change(async () => this.write(this.deviceOnly(await this.read())))
  }

  private async decrypt(encoded: string): Promise<DesktopSession | null> {
    try {
      const session = parseJson(await this.vault.decrypt(Buffer.from(encoded, 'base64')))
      return isStoredSession(session) ? session : null
    } catch (failure) {
      // Another user's or a replaced key: the session is lost, and signing in writes a new one.
      this.log('warn', 'The saved sign-in could not be decrypted', { name: errorName(failure) })
      return null
    }
  }

  private async change<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await this.file.exclusive(work)
    } catch (failure) {
      throw new SessionStoreError(failure)
    }
  }

  private async read(): Promise<Fields> {
    const stored = await this.file.read()
    const record = stored.kind === 'content' ? parseJson(stored.text) : undefined
    if (isRecord(record)) this.known = record
    else if (stored.kind === 'missing') this.known = null
    return this.known ?? {}
  }

  private async write(record: Fields): Promise<void> {
    await this.file.replace(JSON.stringify(record))
    this.known = record
  }

  private deviceOnly({ deviceId }: Fields): Fields {
    return deviceId === undefined ? {} : { deviceId }
  }
}
