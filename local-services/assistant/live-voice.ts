// A conversation by voice. The assistant speaks, with a voice of the speech models, and answers from the business's
// figures; what it can't do is understand speech. So each thing that the person says counts as the next question of a
// short list, and stands in the transcript as what was said. Tests name other ones:
//
//   switches.setAssistant({ hears: ['Who owes us money?'] })

import { performance } from 'node:perf_hooks'
import type { Avatar } from '../switches.ts'
import type { Assistant } from './assistant.ts'
import type { Chat, Execution } from './records.ts'
import { sentencesOf } from './spoken.ts'
import { BYTES_A_SECOND, sendSpeech, type VoiceCaller, type VoiceSession } from './voice-line.ts'

export const spokenQuestions = [
  'How are our sales this month?',
  'Who owes us money?',
  'Which stock runs low?',
  'What profit did we make last month?',
  'What is our cash position?',
] as const

/** As loud as this is a voice; the room is quieter. */
const LOUD = 0.025
/** A knock is shorter. */
const SHORTEST_PHRASE_MS = 120
/** A pause within a phrase is shorter. */
const END_OF_PHRASE_MS = 600

const loudnessOf = (pcm: Uint8Array): number => {
  const samples = new DataView(pcm.buffer, pcm.byteOffset, pcm.length)
  let sum = 0
  for (let at = 0; at < pcm.length; at += 2) sum += (samples.getInt16(at, true) / 32_768) ** 2
  return Math.sqrt(sum / (pcm.length / 2))
}

interface LiveVoiceOptions {
  sessionId: string
  chat: Chat
  voice: string
  wantsAvatar: boolean
}

export class LiveVoice implements VoiceSession {
  private loudMs = 0
  private quietMs = 0
  private lastLoudAt = 0
  /** The question that is worked on. */
  private question: Execution | null = null
  /** What is being said; null while the assistant listens. */
  private item: string | null = null
  private items = 0
  private silence: NodeJS.Timeout | undefined
  /** Speaks in its own voice once it is seen. */
  private avatar: Avatar | null = null

  constructor(
    private readonly caller: VoiceCaller,
    private readonly assistant: Assistant,
    private readonly options: LiveVoiceOptions,
  ) {
    caller.send({ type: 'session.ready', session_id: options.sessionId })
    const { avatar } = assistant.conditions
    if (options.wantsAvatar)
      caller.send(avatar ? { type: 'avatar.ice', ice_servers: avatar.iceServers } : { type: 'avatar.unavailable' })
    // The first answer doesn't wait for the voice to be loaded.
    assistant.voices.say(options.voice, 'Hello.').catch(this.speechless)
  }

  frame({ type, sequence, client_sdp }: Record<string, unknown>): void {
    const { avatar } = this.assistant.conditions
    switch (type) {
      case 'avatar.connect':
        avatar?.answer(String(client_sdp)).then(
          server_sdp => this.caller.send({ type: 'avatar.answer', server_sdp }),
          () => this.caller.send({ type: 'avatar.unavailable' }),
        )
        return
      case 'avatar.ready':
        this.avatar = avatar
        return
      case 'avatar.disable':
        this.avatar = null
        return
      case 'telemetry.ping':
        this.caller.send({ type: 'telemetry.pong', sequence })
        return
      case 'response.interrupt':
        if (this.question) this.assistant.turns.stop(this.options.chat)
        this.listen()
        return
      case 'playback.interrupted':
        this.listen()
        return
      case 'session.stop':
        this.caller.close()
    }
  }

  /** Listens for the end of a phrase, except while it speaks itself. */
  audio(pcm: Uint8Array): void {
    if (this.item !== null || this.question) return
    const length = (pcm.length / BYTES_A_SECOND) * 1000
    if (loudnessOf(pcm) >= LOUD) {
      this.loudMs += length
      this.quietMs = 0
      this.lastLoudAt = performance.now()
      return
    }
    this.quietMs += length
    if (this.quietMs < END_OF_PHRASE_MS) return
    if (this.loudMs >= SHORTEST_PHRASE_MS) this.take()
    this.loudMs = 0
  }

  end(): void {
    clearTimeout(this.silence)
    this.item = null
    this.question = null
  }

  private readonly speechless = (failure: unknown): void => {
    console.error('The assistant has no voice', failure)
    this.caller.send({ type: 'session.error', code: 'unavailable' })
  }

  private listen(): void {
    this.end()
    this.loudMs = 0
    this.quietMs = 0
    this.caller.send({ type: 'session.state', state: 'listening' })
  }

  private take(): void {
    const { assistant, caller } = this
    const { chat } = this.options
    const { chats, conditions, turns } = assistant
    const said = chat.messages.filter(({ role }) => role === 'owner').length
    const text = conditions.hears.shift() ?? spokenQuestions[said % spokenQuestions.length] ?? ''
    if (said === 0) chat.title = text
    caller.send({ type: 'transcript.final', role: 'user', item_id: `said-${++this.items}`, text })
    caller.send({ type: 'session.state', state: 'thinking' })

    const heardAt = performance.now()
    const end_of_turn_ms = heardAt - this.lastLoudAt
    // A conversation only reads.
    const question = chats.enqueue(chats.say(chat, 'owner', text, { mode: 'read-only' }))
    this.question = question
    question.aloud = answer => {
      if (this.question !== question) return
      this.question = null
      if (answer === null) {
        this.listen()
        return
      }
      const tool_ms = performance.now() - heardAt
      const tool_calls = question.activities.length
      const begun = () => {
        const first_audio_ms = performance.now() - heardAt
        caller.send({ type: 'performance', metrics: { end_of_turn_ms, tool_ms, tool_calls, first_audio_ms } })
      }
      this.say(sentencesOf(answer), begun).catch(this.speechless)
    }
    turns.begin(chat, question)
  }

  private async say(sentences: readonly string[], begun: () => void): Promise<void> {
    const { avatar, caller } = this
    const item_id = `answer-${++this.items}`
    this.item = item_id
    const text = { role: 'assistant', item_id }
    let endsAt = 0
    for (const sentence of sentences) {
      const speech = await this.assistant.voices.say(this.options.voice, sentence)
      if (this.item !== item_id) return
      if (endsAt === 0) {
        endsAt = performance.now()
        begun()
        caller.send({ type: 'session.state', state: 'speaking' })
        caller.send({ type: 'playback.start', item_id, audio_source: avatar ? 'avatar' : 'pcm' })
      }
      const duration = (speech.length / BYTES_A_SECOND) * 1000
      endsAt += duration
      if (avatar) avatar.speak(duration)
      else sendSpeech(caller, speech)
      caller.send({ type: 'transcript.delta', ...text, text: `${sentence} ` })
    }
    caller.send({ type: 'transcript.final', ...text, text: sentences.join(' ') })
    caller.send({ type: 'playback.done', item_id })
    this.silence = setTimeout(() => this.listen(), endsAt - performance.now()).unref()
  }
}
