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

  release(lease: AudioLease): void {
    if (this.owns(lease)) this.owner = null
  }

  cancel(): void {
    const owner = this.owner
    this.owner = null
    owner?.cancel()
  }
}
