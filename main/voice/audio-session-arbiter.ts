import type { Stop } from '../../platform/index.ts'

/** Dictation on this computer, a live conversation, or the spoken review of an approval. */
type AudioUse = 'local' | 'live' | 'approval'

export interface AudioLease {
  readonly kind: AudioUse
  readonly sessionId: string
  readonly cancel: () => void
}

/** The one owner of microphone and voice in the process. */
export class AudioSessionArbiter {
  private owner: AudioLease | null = null
  private readonly free = new Set<() => void>()

  get current(): AudioLease | null {
    return this.owner
  }

  acquire(kind: AudioUse, sessionId: string, cancel: () => void): AudioLease {
    if (this.owner) throw new Error('Voice is already in use. End the current listening session first.')
    this.owner = { kind, sessionId, cancel }
    return this.owner
  }

  owns(lease: AudioLease): boolean {
    return this.owner === lease
  }

  /** Told whenever its owner has gone. */
  onFree(listener: () => void): Stop {
    this.free.add(listener)
    return () => this.free.delete(listener)
  }

  release(lease: AudioLease): void {
    if (this.owns(lease)) this.leave()
  }

  cancel(): void {
    const { owner } = this
    if (!owner) return
    this.leave()
    owner.cancel()
  }

  private leave(): void {
    this.owner = null
    for (const listener of [...this.free]) listener()
  }
}
