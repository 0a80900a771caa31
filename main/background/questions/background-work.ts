import type { BackgroundPolicy } from '../../../shared/assistant/index.ts'
import type { VynAiService } from '../../assistant/index.ts'
import { backgroundScope, type DesktopSession } from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import { type BackgroundAiStore, newBackgroundAiData } from './background-ai-data.ts'

export interface BackgroundWorkOptions {
  store: BackgroundAiStore
  remote: Pick<VynAiService, 'automationSettings'>
  currentSession(): DesktopSession | null
  withSession: VynAiAccess['withVynAiSession']
}

/**
 * Whose work is done in the background, and what is kept of it. Every change of the account or of its switches moves the
 * generation: work that began before it ends at its next look and touches nothing.
 */
export class BackgroundWork {
  data = newBackgroundAiData()
  generation = 0
  disposed = false

  constructor(private readonly options: BackgroundWorkOptions) {}

  allowed(): boolean {
    const { scope, preferences } = this.data
    return !this.disposed && preferences.enabled && !preferences.paused && scope !== null && this.scope() === scope
  }

  scope(): string | null {
    return backgroundScope(this.options.currentSession())
  }

  save(): Promise<void> {
    return this.options.store.save(this.data)
  }

  assertCurrent(scope: string, generation: number): void {
    if (this.disposed || this.generation !== generation || this.scope() !== scope)
      throw new Error('The signed-in account or background settings changed.')
  }

  call<T>(scope: string, generation: number, operation: (session: DesktopSession) => Promise<T>): Promise<T> {
    return this.options.withSession(async session => {
      this.assertCurrent(scope, generation)
      if (backgroundScope(session) !== scope) throw new Error('The signed-in account changed.')
      const answer = await operation(session)
      this.assertCurrent(scope, generation)
      return answer
    })
  }

  async readPolicy(session: DesktopSession): Promise<BackgroundPolicy> {
    const policy = await this.options.remote.automationSettings(session)
    // A workspace's proof names no business: it is good for that of its owner alone.
    const business = session.vyn?.business_id ?? 0
    if (business > 0 && policy.business_id !== business)
      throw new Error('Background AI returned an invalid account scope.')
    return policy
  }
}
