import { createStore } from 'zustand/vanilla'
import type { OrvantaBridge } from '../../../bridge/index.ts'
import type { VynAiMessage, VynAiSpeech } from '../../../shared/assistant/index.ts'
import type { VoicePlayer } from '../../audio/index.ts'
import { messageOf } from '../../kit/index.ts'
import { type ChatVoice, type SpeechQueue, speechTextForReadAloud, splitSpeechChunks } from '../../voice/index.ts'
import { type Clock, pageClock } from '../engine/clock.ts'
import type { Conversation } from '../engine/index.ts'
import type { Stop } from '../engine/outside.ts'
import { pollSummary } from './summary-poll.ts'

/** The reply itself, or the short form that the service writes to be heard. */
export type ReadingMode = 'full' | 'summary'

interface Wish {
  messageId: number
  mode: ReadingMode
}

export interface ReadingState {
  /** What is read, and how far: the piece, counted from 1, of all pieces. */
  reading: { messageId: number; mode: ReadingMode; chunk: number; total: number } | null
  /** The message whose summary is being written. */
  preparingSpeech: number | null
  /** What was asked for while nothing of it is heard. */
  loading: Wish | null
  /** What was stopped before anything was heard: for a moment, since no silence tells of it. */
  stopped: Wish | null
  voiceSettingsOpen: boolean
}

interface ReadAloudOptions {
  conversation: Pick<Conversation, 'get' | 'subscribe' | 'change' | 'applyJobs' | 'keepSpeech'>
  service: Pick<OrvantaBridge['vynAi'], 'requestSpeech' | 'messages'>
  voice: Pick<ChatVoice, 'get' | 'refreshModels' | 'stopNote'>
  queue: Pick<SpeechQueue, 'speak' | 'stop'>
  /** The player that the queue speaks with. */
  player: Pick<VoicePlayer, 'available' | 'audioContext' | 'close'>
  clock?: Pick<Clock, 'after'>
}

type Speakable = Pick<VynAiMessage, 'id' | 'body' | 'speech'>

const silence = { reading: null, preparingSpeech: null, loading: null, stopped: null }
const STOPPED_MS = 2_000

export const summaryChunks = (summary: string): string[] => summary.split(/\n\s*\n/).flatMap(splitSpeechChunks)

/** Reads one reply at a time. Whoever starts a reading ends the one before; the same button ends its own. */
export class ReadAloud {
  private readonly store = createStore<ReadingState>(() => ({ ...silence, voiceSettingsOpen: false }))
  /** Another number with every start and stop: a reading goes on only while it is its own. */
  private token = 0
  private intent: Wish | null = null
  private stopPoll: Stop | null = null
  private forgetStopped: Stop = () => undefined

  constructor(private readonly options: ReadAloudOptions) {}

  readonly get = (): ReadingState => this.store.getState()
  readonly subscribe = (listener: () => void): Stop => this.store.subscribe(listener)

  /** The page is there, until what this answers is called. Another chat ends the reading. */
  start(): Stop {
    const stopWatching = this.options.conversation.subscribe((state, before) => {
      if (state.chatId !== before.chatId) this.stop()
    })
    return () => {
      stopWatching()
      this.stop()
      this.options.player.close()
    }
  }

  openVoiceSettings(voiceSettingsOpen: boolean): void {
    if (voiceSettingsOpen) void this.options.voice.refreshModels()
    this.store.setState({ voiceSettingsOpen })
  }

  stop(): void {
    this.token++
    this.intent = null
    this.options.queue.stop()
    this.stopPoll?.()
    this.stopPoll = null
    this.forgetStopped()
    this.store.setState(silence)
  }

  private tellStopped(stopped: Wish): void {
    const { clock = pageClock } = this.options
    this.store.setState({ stopped })
    this.forgetStopped = clock.after(STOPPED_MS, () => this.store.setState({ stopped: null }))
  }

  /** Resolves when the reading has ended, or waits for its summary. */
  async read(message: Speakable, mode: ReadingMode): Promise<void> {
    const { conversation, voice, player } = this.options
    const isSame = this.intent?.messageId === message.id && this.intent.mode === mode
    const { loading } = this.get()
    this.stop()
    if (isSame) {
      if (loading) this.tellStopped(loading)
      return
    }
    voice.stopNote()
    // Ready by the time that there is something to hear.
    if (player.available()) player.audioContext()
    this.intent = { messageId: message.id, mode }
    this.store.setState({ loading: this.intent })
    const { token } = this
    const isOwned = () => this.token === token

    if (!voice.get().models) await voice.refreshModels()
    if (!isOwned()) return
    const { models = [] } = voice.get().models ?? {}
    if (!models.some(({ kind, phase }) => kind === 'tts' && phase === 'ready')) {
      this.openVoiceSettings(true)
      this.fail('Download a voice in Voice settings to read replies aloud.')
      return
    }
    conversation.change({ error: '' })
    if (mode === 'full') await this.speak(message.id, speechTextForReadAloud(message.body).chunks, mode)
    else if (message.speech) await this.speakSummary(message.id, message.speech)
    else await this.prepareSummary(message.id, isOwned)
  }

  private fail(error: string): void {
    this.stop()
    this.options.conversation.change({ error })
  }

  private async speak(messageId: number, chunks: readonly string[], mode: ReadingMode): Promise<void> {
    const token = ++this.token
    const onSound = () => {
      if (this.token === token) this.store.setState({ loading: null })
    }
    for (const [at, text] of chunks.entries()) {
      this.store.setState({ reading: { messageId, mode, chunk: at + 1, total: chunks.length } })
      const spoken = await this.options.queue.speak(text, onSound)
      if (this.token !== token) return
      if (!spoken) break
    }
    this.intent = null
    this.store.setState({ reading: null, loading: null })
  }

  private speakSummary(messageId: number, { summary }: VynAiSpeech): Promise<void> {
    return this.speak(messageId, summaryChunks(summary), 'summary')
  }

  private async prepareSummary(messageId: number, isOwned: () => boolean): Promise<void> {
    const { conversation, service, clock = pageClock } = this.options
    const { chatId } = conversation.get()
    if (chatId === null || messageId < 1) {
      this.fail('A spoken summary is unavailable for this message. Use Read Aloud to hear the response.')
      return
    }
    const onSummary = (speech: VynAiSpeech): Promise<void> => {
      conversation.keepSpeech(messageId, speech)
      this.store.setState({ preparingSpeech: null })
      return this.speakSummary(messageId, speech)
    }
    this.store.setState({ preparingSpeech: messageId })
    try {
      const answer = await service.requestSpeech({ chatId, messageId })
      if (!isOwned()) return
      if ('speech' in answer) {
        await onSummary(answer.speech)
        return
      }
      conversation.applyJobs([answer.job])
      this.stopPoll = pollSummary({
        conversation,
        service,
        clock,
        chatId,
        messageId,
        jobId: answer.job.id,
        onSummary: speech => void onSummary(speech),
        onFailure: error => this.fail(error),
      })
    } catch (failure) {
      if (isOwned()) this.fail(messageOf(failure, 'Vyn could not prepare the spoken summary.'))
    }
  }
}
