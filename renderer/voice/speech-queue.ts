import type { OrvantaBridge } from '../../bridge/index.ts'
import type { SpokenAudio } from '../../shared/voice.ts'
import type { PlaybackHandle, VoicePlayer } from '../audio/index.ts'
import { messageOf } from '../kit/index.ts'

interface SpeechQueueOptions {
  voice: Pick<OrvantaBridge['voice'], 'speak' | 'cancelSpeech'>
  player: Pick<VoicePlayer, 'playSamples'>
  /** Read when a text begins to sound. */
  volume: () => number
  /** Read when a text is sent; null for the default voice. */
  voiceId: () => string | null
  onError: (message: string) => void
}

interface Utterance {
  readonly utteranceId: string
  /** None while the text is being synthesized. */
  playback: PlaybackHandle | null
}

interface Entry {
  text: string
  settle: (spoken: SpokenAudio | null) => void
}

/** Of all queues of the window. */
let utterances = 0

/** Says one text after the other. Each is synthesized when those before it have been heard. */
export class SpeechQueue {
  private readonly waiting: Entry[] = []
  private current: Utterance | null = null

  constructor(private readonly options: SpeechQueueOptions) {}

  /** Resolves once the text was said: with its sound, or with null when there was none. */
  speak(text: string): Promise<SpokenAudio | null> {
    const spoken = text.replace(/\s+/g, ' ').trim()
    if (spoken === '') return Promise.resolve(null)
    return new Promise(settle => {
      this.waiting.push({ text: spoken, settle })
      void this.next()
    })
  }

  /** Silence, and nothing of what was asked for before follows. */
  stop(): void {
    for (const { settle } of this.waiting.splice(0)) settle(null)
    const { current } = this
    if (!current) return
    this.current = null
    current.playback?.stop()
    this.options.voice.cancelSpeech({ utteranceId: current.utteranceId }).catch(() => undefined)
  }

  private async next(): Promise<void> {
    if (this.current) return
    const entry = this.waiting.shift()
    if (!entry) return
    const utteranceId = `utterance-${Date.now().toString(36)}-${++utterances}`
    const utterance: Utterance = { utteranceId, playback: null }
    this.current = utterance
    const { voice, player, volume, voiceId, onError } = this.options
    let spoken: SpokenAudio | null = null
    try {
      const chosen = voiceId()
      spoken = await voice.speak({ utteranceId, text: entry.text, ...(chosen && { voice: chosen }) })
      if (this.current === utterance && spoken.samples.length > 0) {
        utterance.playback = player.playSamples(spoken.samples, spoken.sampleRate, volume())
        await utterance.playback.finished
      }
    } catch (failure) {
      onError(messageOf(failure, 'Vyn could not speak right now.'))
    }
    entry.settle(spoken)
    if (this.current === utterance) this.current = null
    await this.next()
  }
}
