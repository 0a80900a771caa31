/*
 * Plays finished sounds through one AudioContext that is made on first use and shared until close.
 * Samples and encoded files both become an AudioBuffer and end in playBuffer, which gives each
 * sound its own source and gain, so several can overlap. The handle's promise resolves by the same
 * path whether the sound ran out or was stopped.
 */
import { unit } from './audio-activity.ts'

/** A sound that plays. */
export interface PlaybackHandle {
  /** Settles when it has ended or was stopped; never fails. */
  readonly finished: Promise<void>
  stop: () => void
}

const cancelled = () => new Error('Playback was cancelled.')

/** Plays whole sounds, each at once. */
export class VoicePlayer {
  private context: AudioContext | null = null

  available(): boolean {
    return 'AudioContext' in window
  }

  /** Called in the user's click, it is ready when the sound arrives. */
  audioContext(): AudioContext {
    if (!this.available()) throw new Error('Audio playback is not available in this window.')
    this.context ??= new AudioContext()
    if (this.context.state === 'suspended') this.context.resume().catch(() => undefined)
    return this.context
  }

  playSamples(samples: Float32Array, sampleRate: number, volume: number): PlaybackHandle {
    // A buffer of length 0 is refused by the browser, so an empty sound becomes one silent sample.
    const buffer = this.audioContext().createBuffer(1, Math.max(1, samples.length), sampleRate)
    buffer.copyToChannel(new Float32Array(samples), 0)
    return this.playBuffer(buffer, volume)
  }

  /** Plays a sound file by its bytes. */
  async playEncoded(bytes: Uint8Array, volume: number, signal: AbortSignal): Promise<PlaybackHandle> {
    if (signal.aborted) throw cancelled()
    const context = this.audioContext()
    // Decoding detaches the buffer it gets; the copy keeps the caller's bytes usable and holds
    // only the part this view covers.
    const buffer = await context.decodeAudioData(bytes.slice().buffer)
    // While it was decoding, the caller may have aborted or close may have dropped the context.
    if (signal.aborted || this.context !== context) throw cancelled()
    return this.playBuffer(buffer, volume)
  }

  playBuffer(buffer: AudioBuffer, volume: number): PlaybackHandle {
    const context = this.audioContext()
    const source = context.createBufferSource()
    const gain = context.createGain()
    source.buffer = buffer
    gain.gain.value = unit(volume)
    source.connect(gain).connect(context.destination)
    let stop = () => {}
    const finished = new Promise<void>(resolve => {
      const end = () => {
        source.onended = null
        source.disconnect()
        gain.disconnect()
        resolve()
      }
      source.onended = end
      stop = () => {
        // A cleared handler marks the sound as over, so a late or second stop does nothing.
        if (!source.onended) return
        source.stop()
        end()
      }
    })
    source.start()
    return { finished, stop }
  }

  close(): void {
    const { context } = this
    this.context = null
    if (context && context.state !== 'closed') context.close().catch(() => undefined)
  }
}
