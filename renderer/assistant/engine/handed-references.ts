import { VYN_AI_MAX_REFERENCES, type VynAiReference } from '../../../shared/assistant/index.ts'

/** Files and folders that other pages hand over, until it is known whether the account may refer to any. */
export class HandedReferences {
  private held: readonly VynAiReference[] = []
  private access: { resolved: boolean; enabled: boolean } = { resolved: false, enabled: false }

  constructor(private readonly accept: (references: readonly VynAiReference[]) => void) {}

  hand(references: readonly VynAiReference[]): void {
    this.held = [...this.held, ...references].slice(-VYN_AI_MAX_REFERENCES)
    this.settle()
  }

  setAccess(access: { resolved: boolean; enabled: boolean }): void {
    this.access = access
    this.settle()
  }

  /** The user has gone elsewhere. */
  forget(): void {
    this.held = []
  }

  private settle(): void {
    if (!this.access.resolved || this.held.length === 0) return
    const references = this.held
    this.held = []
    if (this.access.enabled) this.accept(references)
  }
}
