import { randomUUID } from 'node:crypto'
import type { ApprovalRecovery } from '../../shared/approvals.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { NativeApprovalSource } from './connection.ts'
import type { ApprovalJournalStore } from './journal.ts'

interface RecoveriesOptions {
  currentSession(): DesktopSession | null
  source: Pick<NativeApprovalSource, 'open'>
  journal: Pick<ApprovalJournalStore, 'list'>
}

/** Earlier decisions whose outcome isn't known. The screens learn only that there are some, not what they are about. */
export class ApprovalRecoveries {
  private readonly listed = new Map<string, { session: DesktopSession; requestId: string }>()

  constructor(private readonly options: RecoveriesOptions) {}

  async list(): Promise<ApprovalRecovery[]> {
    const { currentSession, journal, source } = this.options
    const session = currentSession()
    if (session?.backend !== 'erpnext') return []
    const connection = await source.open()
    const attempts = await journal.list(connection.capabilities.identity)
    connection.assertCurrent()
    if (currentSession() !== session) return []
    this.listed.clear()
    return attempts.map(({ requestId }, at) => {
      const recoveryId = randomUUID()
      this.listed.set(recoveryId, { session, requestId })
      return { recoveryId, label: `Previous native decision ${at + 1}` }
    })
  }

  requestOf(recoveryId: string): string {
    const found = this.listed.get(recoveryId)
    if (!found || found.session !== this.options.currentSession())
      throw new Error('Refresh the native decision recovery list.')
    return found.requestId
  }

  clear(): void {
    this.listed.clear()
  }
}
