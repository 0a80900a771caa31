import { LIVE_VOICE_SAMPLE_RATE } from '../../shared/voice.ts'
import { type AudioActivity, AudioActivityAnalyser, SILENT_AUDIO_ACTIVITY, unit } from './audio-activity.ts'
import { pcm16ToFloat32 } from './live-pcm.ts'

/** So much later than now a sound can begin without being cut. */
const LEAD_SECONDS = 0.015
const MAXIMUM_AHEAD_SECONDS = 60
const REMEMBERED_RESPONSES = 64

export interface PlaybackInterruption {
  itemId: string
  /** How much of it was heard, in whole milliseconds. */
  audioEndMs: number
}

interface Scheduled {
  source: AudioBufferSourceNode
  gain: GainNode
}

/** In seconds of the context's time. */
interface Span {
  start: number
  duration: number
}

/** Plays a spoken response while it still arrives, without gaps, and knows how much of it was heard. */
export class LiveAudioPlayer {
  private responseId: string | null = null
  private nextStart = 0
  private complete = false
  private timeline: Span[] = []
  private readonly queued = new Set<Scheduled>()
  /** Responses of which nothing more is played. */
  private readonly interrupted = new Set<string>()
  private analyser: AudioActivityAnalyser | null = null

  constructor(
    private readonly context: () => AudioContext,
    /** From 0 to 1, read for every chunk. */
    private readonly volume: () => number,
    private readonly onPlaying: (playing: boolean) => void,
    /** The response has said its end, and all of it was played. */
    private readonly onDrained?: (responseId: string) => void,
  ) {}

  /** Ends any other response. False for one that was ended before. */
  begin(responseId: string): boolean {
    if (responseId === '' || this.interrupted.has(responseId)) return false
    if (responseId !== this.responseId) {
      this.stop()
      this.responseId = responseId
    }
    return true
  }

  /** False when nothing of it will be played. */
  append(responseId: string, bytes: Uint8Array): boolean {
    if (responseId === '' || this.interrupted.has(responseId) || bytes.length === 0) return false
    const samples = pcm16ToFloat32(bytes)
    if (!this.begin(responseId)) return false
    const context = this.context()
    const start = Math.max(context.currentTime + LEAD_SECONDS, this.nextStart)
    const duration = samples.length / LIVE_VOICE_SAMPLE_RATE
    if (start + duration - context.currentTime > MAXIMUM_AHEAD_SECONDS)
      throw new Error('Live voice playback is too far behind.')
    const buffer = context.createBuffer(1, samples.length, LIVE_VOICE_SAMPLE_RATE)
    buffer.copyToChannel(samples, 0)
    const source = context.createBufferSource()
    source.buffer = buffer
    const gain = context.createGain()
    gain.gain.value = unit(this.volume())
    source.connect(gain).connect(this.output(context))
    const scheduled = { source, gain }
    source.onended = () => this.ended(scheduled, responseId)
    this.queued.add(scheduled)
    this.nextStart = start + duration
    this.timeline.push({ start, duration })
    this.onPlaying(true)
    source.start(start)
    return true
  }

  /** Nothing more of the response will come. */
  finish(responseId: string): void {
    if (responseId !== this.responseId || this.interrupted.has(responseId)) return
    this.complete = true
    if (this.queued.size === 0) this.onDrained?.(responseId)
  }

  /** Ends the response, any or the one named, and says how much of it was heard. */
  interruption(itemId?: string): PlaybackInterruption | null {
    const { responseId } = this
    if (responseId === null || (itemId !== undefined && itemId !== responseId)) return null
    const heardAt = this.heardAt()
    const heard = this.timeline.reduce(
      (sum, { start, duration }) => sum + Math.min(duration, Math.max(0, heardAt - start)),
      0,
    )
    const samples = Math.round(heard * LIVE_VOICE_SAMPLE_RATE)
    this.stop()
    return { itemId: responseId, audioEndMs: Math.floor((samples * 1000) / LIVE_VOICE_SAMPLE_RATE) }
  }

  /** Nothing more of the current response is played, whatever still comes. */
  stop(): void {
    if (this.responseId !== null) this.interrupted.add(this.responseId)
    const [oldest] = this.interrupted
    if (this.interrupted.size > REMEMBERED_RESPONSES && oldest !== undefined) this.interrupted.delete(oldest)
    this.responseId = null
    this.nextStart = 0
    this.complete = false
    this.timeline = []
    for (const scheduled of this.queued) {
      scheduled.source.onended = null
      scheduled.source.stop()
      this.release(scheduled)
    }
    this.analyser?.disconnect()
    this.analyser = null
    this.onPlaying(false)
  }

  isPlaying(): boolean {
    return this.queued.size > 0
  }

  /** What is still to be heard, in milliseconds. */
  bufferedMs(): number {
    return this.isPlaying() ? Math.max(0, (this.nextStart - this.context().currentTime) * 1000) : 0
  }

  readActivity(): AudioActivity {
    return (this.isPlaying() && this.analyser?.read()) || SILENT_AUDIO_ACTIVITY
  }

  private output(context: AudioContext): AudioNode {
    if (!this.analyser) {
      this.analyser = new AudioActivityAnalyser(context)
      this.analyser.node.connect(context.destination)
    }
    return this.analyser.node
  }

  /** What the context has played is still on its way to the ear. */
  private heardAt(): number {
    const context = this.context()
    const { contextTime = 0 } = context.getOutputTimestamp()
    return contextTime > 0 ? Math.min(contextTime, context.currentTime) : context.currentTime
  }

  private ended(scheduled: Scheduled, responseId: string): void {
    this.release(scheduled)
    if (this.queued.size > 0) return
    this.onPlaying(false)
    if (this.complete && this.responseId === responseId) this.onDrained?.(responseId)
  }

  private release(scheduled: Scheduled): void {
    if (!this.queued.delete(scheduled)) return
    scheduled.source.disconnect()
    scheduled.gain.disconnect()
  }
}
