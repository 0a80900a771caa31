import { randomUUID } from 'node:crypto'
import type { ApprovalRecovery } from '../../shared/approvals.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { NativeApprovalSource } from './connection.ts'
import { type ApprovalJournalStore, JournalLostError } from './journal.ts'

interface RecoveriesOptions {
  currentSession(): DesktopSession | null
  source: Pick<NativeApprovalSource, 'open'>
  journal: Pick<ApprovalJournalStore, 'list'>
  /** The key of a decision that is on its way, and tells its outcome by itself. */
  deciding(): string | null
}

/** Earlier decisions whose outcome isn't known. The screens learn only that there are some, not what they are about. */
export class ApprovalRecoveries {
  /** By the key of each decision. An id stays for as long as the account is signed in. */
  private readonly listed = new Map<string, { recoveryId: string; requestId: string }>()

  constructor(private readonly options: RecoveriesOptions) {}

  async list(): Promise<ApprovalRecovery[]> {
    const { currentSession, deciding, journal, source } = this.options
    if (currentSession()?.backend !== 'erpnext') return []
    try {
      const connection = await source.open()
      const attempts = await journal.list(connection.capabilities.identity)
      connection.assertCurrent()
      return attempts
        .filter(({ key }) => key !== deciding())
        .map(({ key, requestId }, at) => {
          const { recoveryId } = this.listed.get(key) ?? { recoveryId: randomUUID() }
          this.listed.set(key, { recoveryId, requestId })
          return { recoveryId, label: `Previous native decision ${at + 1}` }
        })
    } catch (cause) {
      if (cause instanceof JournalLostError) throw cause
      throw new Error('Previous native decision receipts could not be loaded.', { cause })
    }
  }

  requestOf(recoveryId: string): string {
    const found = [...this.listed.values()].find(each => each.recoveryId === recoveryId)
    if (!found) throw new Error('Refresh the native decision recovery list.')
    return found.requestId
  }

  clear(): void {
    this.listed.clear()
  }
}
