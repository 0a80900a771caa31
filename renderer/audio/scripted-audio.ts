// A browser's sound without a sound: the test moves its time and ends what plays.

class ScriptedSource {
  buffer: { duration: number; length: number } | null = null
  onended: (() => void) | null = null
  /**
   * Null until start is called, then the time asked for, even if that is still ahead.
   */
  startedAt: number | null = null
  stopped = false

  connect<T>(next: T): T {
    return next
  }
  disconnect(): void {}
  start(at = 0): void {
    this.startedAt = at
  }
  stop(): void {
    this.stopped = true
  }
  /**
   * Neither stop nor the passing of time calls onended; the test does it here. A handler that was
   * taken off before stays silent.
   */
  end(): void {
    this.onended?.()
  }
}

export class ScriptedAudioContext {
  /**
   * Lets a test reach contexts that the code under test made itself. It keeps growing until the
   * test empties it.
   */
  static readonly made: ScriptedAudioContext[] = []
  currentTime = 0
  state = 'running'
  readonly destination = {}
  readonly sources: ScriptedSource[] = []
  readonly gains: number[] = []
  /**
   * At 0 LiveAudioPlayer goes by currentTime instead.
   */
  outputTime = 0

  constructor() {
    ScriptedAudioContext.made.push(this)
  }

  createBuffer(_channels: number, length: number, rate: number) {
    return { length, duration: length / rate, copyToChannel: () => undefined }
  }
  createBufferSource(): ScriptedSource {
    const source = new ScriptedSource()
    this.sources.push(source)
    return source
  }
  createGain() {
    // Taken out here because `this` inside the setter is the gain object, not the context.
    const { gains } = this
    const gain = {
      set value(volume: number) {
        gains.push(volume)
      },
    }
    return { gain, connect: <T>(next: T) => next, disconnect: () => undefined }
  }
  createAnalyser() {
    return { context: this, connect: () => undefined, disconnect: () => undefined }
  }
  getOutputTimestamp() {
    return { contextTime: this.outputTime }
  }
  async decodeAudioData() {
    // Whatever the bytes, the sound lasts 1000 / 1000 = 1 second.
    return this.createBuffer(1, 1000, 1000)
  }
  async close(): Promise<void> {
    this.state = 'closed'
  }
}
