import type { OrvantaBridge } from '../../bridge/index.ts'
import type { ApprovalReviewEvent } from '../../shared/approvals.ts'
import { LIVE_VOICE_SAMPLE_RATE } from '../../shared/voice.ts'
import { LIVE_VOICE_CHUNK_MS, LiveAudioPlayer, LivePcmEncoder, startAudioCapture, VoicePlayer } from '../audio/index.ts'

type SpokenReviews = NonNullable<OrvantaBridge['approvalReview']>

interface SpokenPartOptions {
  reviews: Pick<SpokenReviews, 'sendAudio' | 'playbackDrained'>
  /** The review that is shown now. */
  viewId(): string | undefined
  changed(state: { listening?: boolean; speaking?: boolean }): void
  /** The review can't go on without its sound. */
  failed(failure: unknown, fallback: string): void
}

/** The mouth and the ears of a spoken review: plays what is read aloud, and hears one answer at a time. */
export class SpokenPart {
  private readonly voice = new VoicePlayer()
  private readonly player: LiveAudioPlayer
  /** Ends the listening window that is open; what an earlier one still hears goes nowhere. */
  private listening: AbortController | null = null

  constructor(private readonly options: SpokenPartOptions) {
    this.player = new LiveAudioPlayer(
      () => this.voice.audioContext(),
      () => 1,
      speaking => options.changed({ speaking }),
      segmentId => {
        const viewId = options.viewId()
        // A review that has ended meanwhile has no use for it.
        if (viewId !== undefined) options.reviews.playbackDrained({ viewId, segmentId }).catch(() => undefined)
      },
    )
  }

  /** Called in the click that starts a review, so that the sound may play when it arrives. */
  prepare(): void {
    this.voice.audioContext()
  }

  receive(event: ApprovalReviewEvent): void {
    try {
      switch (event.type) {
        case 'stop-capture':
          this.stopListening()
          break
        case 'stop-audio':
          this.player.stop()
          break
        case 'playback-start':
          this.player.begin(event.segmentId)
          break
        case 'audio':
          this.player.append(event.segmentId, event.pcm)
          break
        case 'playback-done':
          this.player.finish(event.segmentId)
          break
        case 'listen':
          void this.listen(event)
      }
    } catch (failure) {
      this.silence()
      this.options.failed(failure, 'Approval audio could not be played.')
    }
  }

  silence(): void {
    this.stopListening()
    this.player.stop()
  }

  close(): void {
    this.silence()
    this.voice.close()
  }

  private stopListening(): void {
    this.listening?.abort()
    this.listening = null
    this.options.changed({ listening: false })
  }

  private async listen({ viewId, listenId, expiresAt }: Extract<ApprovalReviewEvent, { type: 'listen' }>) {
    this.stopListening()
    const window = new AbortController()
    const { signal } = window
    this.listening = window
    this.options.changed({ listening: true })
    const ends = Date.parse(expiresAt)
    let encoder: LivePcmEncoder | null = null
    const hear = (samples: Float32Array, sampleRate: number) => {
      if (signal.aborted || !(Date.now() < ends)) return
      encoder ??= new LivePcmEncoder(sampleRate)
      const pcm = encoder.encode(samples)
      if (pcm.length > 0) this.options.reviews.sendAudio({ viewId, listenId, pcm })
    }
    try {
      const capture = await startAudioCapture(
        { onLevel: () => undefined, onChunk: hear },
        { signal, sampleRate: LIVE_VOICE_SAMPLE_RATE, chunkMs: LIVE_VOICE_CHUNK_MS },
      )
      const stop = () => void capture.stop()
      if (signal.aborted) stop()
      else signal.addEventListener('abort', stop, { once: true })
    } catch (failure) {
      if (signal.aborted) return
      this.stopListening()
      this.options.failed(failure, 'The microphone could not be started.')
    }
  }
}
