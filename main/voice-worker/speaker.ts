import engine from 'sherpa-onnx-node'
import type { SynthesizedSpeech, SynthesizerPaths } from './protocol.ts'

/** Speaks texts one after the other; loading another voice waits for its turn as well. */
export class Speaker {
  private voice: InstanceType<typeof engine.OfflineTts> | null = null
  private turn: Promise<unknown> = Promise.resolve()
  /** The ids of the utterances that wait or are being spoken. */
  private readonly wanted = new Set<string>()

  load({ model, tokens, dataDir }: SynthesizerPaths): Promise<{ sampleRate: number }> {
    return this.inTurn(async () => {
      const vits = { model, tokens, dataDir }
      this.voice = new engine.OfflineTts({ model: { vits, numThreads: 1, provider: 'cpu' }, maxNumSentences: 1 })
      return { sampleRate: this.voice.sampleRate }
    })
  }

  speak(utteranceId: string, text: string, speed: number): Promise<SynthesizedSpeech> {
    this.wanted.add(utteranceId)
    return this.inTurn(async () => {
      const { voice } = this
      if (!voice) throw new Error('No voice is loaded.')
      const isWanted = () => this.wanted.has(utteranceId)
      if (!isWanted()) return { samples: new Float32Array(0), sampleRate: voice.sampleRate, cancelled: true }
      const { samples, sampleRate } = await voice.generateAsync({
        text,
        // The engine would cut pauses to a fifth.
        generationConfig: { speed, silenceScale: 1 },
        enableExternalBuffer: false,
        onProgress: isWanted,
      })
      return { samples, sampleRate, cancelled: !this.wanted.delete(utteranceId) }
    })
  }

  cancel(utteranceId: string): void {
    this.wanted.delete(utteranceId)
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const next = this.turn.then(work)
    this.turn = next.catch(() => undefined)
    return next
  }
}
