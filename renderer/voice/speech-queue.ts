import type { OrvantaBridge } from '../../bridge/index.ts'
import type { PlaybackHandle, VoicePlayer } from '../audio/index.ts'
import { messageOf } from '../kit/index.ts'
import { speechPieces } from './speech-text.ts'

interface SpeechQueueOptions {
  voice: Pick<OrvantaBridge['voice'], 'speak' | 'cancelSpeech'>
  player: Pick<VoicePlayer, 'playSamples'>
  /** Read when a piece of a text begins to sound. */
  volume: () => number
  /** Read when a text is sent; null for the default voice. */
  voiceId: () => string | null
  onError: (message: string) => void
}

interface Utterance {
  readonly utteranceId: string
  /** None until something of the text is heard. */
  playback: PlaybackHandle | null
}

interface Entry {
  text: string
  onSound: () => void
  settle: (isSaid: boolean) => void
}

/** How many texts were spoken, by all queues of the window. */
let utterances = 0

/**
 * Says one text after the other. Each is synthesized when those before it have been heard, piece by piece: while one is
 * heard, the next is made.
 */
export class SpeechQueue {
  private readonly waiting: Entry[] = []
  private current: Utterance | null = null

  constructor(private readonly options: SpeechQueueOptions) {}

  /**
   * Resolves once the text was said or stopped; false when nothing, or not all of it, could be synthesized. `onSound`
   * is called as each piece of it begins to sound.
   */
  speak(text: string, onSound: () => void = () => undefined): Promise<boolean> {
    const spoken = text.replace(/\s+/g, ' ').trim()
    if (spoken === '') return Promise.resolve(false)
    return new Promise(settle => {
      this.waiting.push({ text: spoken, onSound, settle })
      void this.next()
    })
  }

  /** Silence, and nothing of what was asked for before follows. */
  stop(): void {
    for (const { settle } of this.waiting.splice(0)) settle(false)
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
    entry.settle(await this.say(entry, utterance))
    if (this.current === utterance) this.current = null
    await this.next()
  }

  /** Whether all that was asked for could be synthesized. */
  private async say({ text, onSound }: Entry, utterance: Utterance): Promise<boolean> {
    const { voice, player, volume, voiceId, onError } = this.options
    const { utteranceId } = utterance
    const chosen = voiceId()
    const synthesize = (piece: string) => {
      const speech = voice.speak({ utteranceId, text: piece, ...(chosen && { voice: chosen }) })
      // Should it fail, that is told when its turn comes.
      speech.catch(() => undefined)
      return speech
    }
    const [first = '', ...others] = speechPieces(text)
    let coming: ReturnType<typeof synthesize> | null = synthesize(first)
    let isSynthesized = false
    try {
      while (coming) {
        isSynthesized = false
        const { samples, sampleRate } = await coming
        isSynthesized = true
        if (this.current !== utterance) break
        const next = others.shift()
        coming = next === undefined ? null : synthesize(next)
        if (samples.length > 0) {
          utterance.playback = player.playSamples(samples, sampleRate, volume())
          onSound()
        }
        await utterance.playback?.finished
      }
    } catch (failure) {
      onError(messageOf(failure, 'Vyn could not speak right now.'))
    }
    return isSynthesized
  }
}
