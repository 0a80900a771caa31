/*
 * Connects the voice requests of the window to the speech engine, the model store and the note
 * store. Small readers turn each untyped value into checked data or throw a sentence, so that the
 * handlers work with known shapes. Listening follows one path: a start takes the microphone lease
 * and loads the recognizer, sound chunks go to the engine while that lease is owned, and a stop
 * answers the text. Speaking follows another: the voice is loaded, the text is spoken, and the
 * result may be stored as a note. Both paths wait on slow work in between, so they check
 * afterwards whether the session or the utterance still counts.
 */
import type { Sender, Stop } from '../../../platform/index.ts'
import { fields } from '../../../shared/plain-checks.ts'
import {
  audioPeaks,
  bytesOf,
  isPositiveId,
  isVoiceIdentifier,
  type SpokenAudio,
  samplesDurationMs,
  samplesOf,
  VOICE_AUDIO_CHUNK_MAX_SAMPLES,
  VOICE_NOTE_MAX_BYTES,
  VOICE_SPEECH_MAX_CHARS,
  type VoiceModelSnapshot,
} from '../../../shared/voice.ts'
import {
  errorText,
  type LiveWindow,
  type Log,
  noInput,
  type Requests,
  sendEvent,
  WindowWatch,
} from '../../core/index.ts'
import type { AudioLease, AudioSessionArbiter } from '../audio-session-arbiter.ts'
import { assertVoiceConversationsAvailable } from '../availability.ts'
import type { VoiceModelStore } from '../models/model-store.ts'
import { MAX_TRANSCRIPT_CHARS, sanitizeNoteDraft, type VoiceNoteStore } from '../notes/note-store.ts'
import { encodeWav } from '../notes/wav.ts'
import { UnusableModel, type VoiceEngine } from './voice-engine.ts'

interface VoiceIpcOptions {
  engine: VoiceEngine
  models: VoiceModelStore
  notes: VoiceNoteStore
  getWindow: LiveWindow
  audio: AudioSessionArbiter
  /** Refuses while the computer is locked. */
  assertAudioAllowed(): void
  storeBuild: boolean
  log: Log
}

const CHAT_UNAVAILABLE = 'That chat is not available.'
/**
 * A function and not a constant, so that each throw makes its own error with its own stack.
 */
const ended = () => new Error('That listening session ended.')
/**
 * Takes the sentence first and the value second: the two readers below differ in nothing but what
 * they say when the id is refused.
 */
const withId =
  (sentence: string) =>
  (value: unknown): string => {
    if (!isVoiceIdentifier(value)) throw new Error(sentence)
    return value
  }
const readSessionId = withId('That listening session is not valid.')
const readUtteranceId = withId('That speech request is not valid.')
const positive = (value: unknown, sentence: string): number => {
  if (!isPositiveId(value)) throw new Error(sentence)
  return value
}
const readMessage = (value: unknown) => {
  const { chatId, messageId } = fields(value)
  return {
    chatId: positive(chatId, CHAT_UNAVAILABLE),
    messageId: positive(messageId, 'That message is not available.'),
  }
}
/** Anything that names no voice stands for the default one. */
const readVoice = (value: unknown): string | undefined => (isVoiceIdentifier(value) ? value : undefined)

/**
 * Refuses a bad id or unsuitable text, but repairs the rest: an unknown voice becomes undefined
 * and an unusable speed becomes 1.
 */
const readSpeech = (value: unknown) => {
  const { utteranceId, text, voice, speed, saveAs } = fields(value)
  const id = readUtteranceId(utteranceId)
  // White space is collapsed before the length is measured, so "a", ten line breaks and "b" count
  // as 3 characters. Text of nothing but spaces ends up empty and is refused like a missing one.
  const spoken = typeof text === 'string' ? text.replace(/\s+/g, ' ').trim() : ''
  if (spoken === '' || spoken.length > VOICE_SPEECH_MAX_CHARS)
    throw new Error('There is nothing suitable to say aloud.')
  // Read before it is known whether a note is wanted at all. Without a transcript of its own the
  // note gets the spoken text, and either is cut to the length that a note may have.
  const { transcript } = fields(saveAs)
  return {
    utteranceId: id,
    text: spoken,
    voice: readVoice(voice),
    speed: typeof speed === 'number' && Number.isFinite(speed) ? Math.min(1.5, Math.max(0.7, speed)) : 1,
    note:
      saveAs === undefined || saveAs === null
        ? null
        : {
            ...readMessage(saveAs),
            transcript: (typeof transcript === 'string' ? transcript : spoken).slice(0, MAX_TRANSCRIPT_CHARS),
          },
  }
}

/**
 * The size is checked here, before the note store sees the bytes. The rest of the draft comes from
 * the same value and is cleaned as one of the kind "owner".
 */
const readNote = (value: unknown) => {
  const message = readMessage(value)
  const bytes = bytesOf(fields(value).bytes)
  if (!bytes) throw new Error('That voice note has no audio.')
  if (bytes.length === 0 || bytes.length > VOICE_NOTE_MAX_BYTES)
    throw new Error('That voice note is empty or too large to keep.')
  return { ...message, bytes, draft: sanitizeNoteDraft(value, 'owner') }
}

/** One listening session at a time: it holds the microphone, and ends when its window can't be seen any more. */
class Listening {
  /**
   * Null while no session runs. Later steps compare this object and not its session id, so a late
   * step of an older session can't be taken for the present one.
   */
  private lease: AudioLease | null = null
  /**
   * Leaving the window goes through end(), so the page gets the same notice as after an engine
   * fault.
   */
  private readonly window = new WindowWatch('sight', { left: () => this.end() })
  private disposed = false
  private readonly stops: Stop[]

  constructor(private readonly options: VoiceIpcOptions) {
    const { engine, getWindow, log } = options
    this.stops = [
      engine.on('transcript', transcript => {
        // Transcripts of a session that was ended or replaced are dropped here. During stop() the
        // lease is still held, so what the engine reports until its last answer still reaches the
        // window.
        if (this.owns(transcript.sessionId)) sendEvent(getWindow, 'voiceTranscript', transcript)
      }),
      engine.on('fault', message => {
        log('warn', 'Voice engine fault', { message })
        // A fault means that the engine may have lost its session, so listening ends instead of
        // going on with a microphone that nothing hears.
        this.end()
      }),
    ]
  }

  assertWindow(): void {
    if (this.disposed) throw new Error('Listening is unavailable in this window.')
  }

  /** The session has the microphone now. */
  owns(sessionId: unknown): boolean {
    // Both sides must agree: the lease kept here has to be for this session, and the arbiter must
    // still count it as the owner. The id may be any value, as it is compared and not used.
    return this.lease !== null && this.lease.sessionId === sessionId && this.options.audio.owns(this.lease)
  }

  /**
   * The checks come before the lease, so a refused start takes no microphone. After that each slow
   * step is followed by a look at the lease, because end() can run while the step is awaited.
   */
  async start(value: unknown, { window }: Sender): Promise<void> {
    const { engine, models, audio, assertAudioAllowed, storeBuild } = this.options
    assertVoiceConversationsAvailable(storeBuild)
    this.assertWindow()
    assertAudioAllowed()
    const sessionId = readSessionId(fields(value).sessionId)
    // Kept in a local variable as well, since this.lease may be null or belong to a newer session
    // by the time an awaited step returns.
    const lease = audio.acquire('local', sessionId, () => this.end())
    this.lease = lease
    this.window.watch(window)
    const assertOwned = () => {
      if (!audio.owns(lease)) throw ended()
    }
    try {
      const { paths } = await models.recognizerPaths()
      assertOwned()
      await engine.loadRecognizer(paths)
      assertOwned()
      await engine.startSession(sessionId)
      // Unlike the checks before, this one comes when the engine has already opened the session,
      // so that has to be closed again before the start fails.
      if (!audio.owns(lease)) {
        await engine.stopSession(sessionId)
        throw ended()
      }
    } catch (failure) {
      this.release(lease)
      throw failure
    }
  }

  /**
   * A session that is over, or was never this one, answers empty text instead of failing: the page
   * may ask for a stop just after end() ran.
   */
  async stop(sessionId: string): Promise<{ text: string }> {
    const { lease } = this
    if (lease?.sessionId !== sessionId) return { text: '' }
    try {
      return await this.options.engine.stopSession(sessionId)
    } finally {
      // Released after the engine has answered, and also when it fails, so a broken stop doesn't
      // keep the microphone.
      this.release(lease)
    }
  }

  dispose(): void {
    if (this.disposed) return
    this.disposed = true
    this.window.stop()
    this.end()
    for (const stop of this.stops) stop()
  }

  /**
   * Does nothing without a lease, so a fault and a hidden window shortly after one another give
   * one notice. The lease goes first: from then on owns() is false, and sound still arriving is
   * dropped.
   */
  private end(): void {
    const { lease } = this
    if (!lease) return
    const { sessionId } = lease
    this.release(lease)
    sendEvent(this.options.getWindow, 'voiceListeningEnded', { sessionId })
    // What it had heard is of no use any more.
    this.options.engine.stopSession(sessionId).catch(() => undefined)
  }

  private release(lease: AudioLease): void {
    this.options.audio.release(lease)
    // If session A fails late, after B has started, A's lease is given back but B's stays in the
    // field.
    if (this.lease === lease) this.lease = null
  }
}

/**
 * A missing or odd rate becomes 16000, and 44099.6 becomes 44100. Whether the rate is in range is
 * decided where the sound arrives.
 */
const readSampleRate = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : 16_000

/** Installs what the screens ask of the speech on this computer. The answer ends a running session for good. */
export const registerVoiceIpc = (requests: Requests, options: VoiceIpcOptions): Stop => {
  const { engine, models, notes, getWindow, assertAudioAllowed, storeBuild, log } = options
  const listening = new Listening(options)
  const mainFrameOnly = 'Listening is unavailable in this window.'

  const reportModels = (snapshot: VoiceModelSnapshot) => sendEvent(getWindow, 'voiceModelProgress', snapshot)
  requests.handle('voiceModels', noInput, () => models.snapshot())
  requests.handle(
    'voiceEnsureModels',
    value => readVoice(fields(value).voice),
    async voice => {
      // The ids needed for this voice are worked out first. The answer is a new snapshot taken
      // after the download, not the last progress report.
      await models.ensure(await models.requiredIds(voice), reportModels)
      return models.snapshot()
    },
  )

  requests.handle(
    'voiceListenStart',
    value => value,
    (value, from) => listening.start(value, from),
    { mainFrameOnly, byPerson: () => 'recently' },
  )
  requests.listen('voiceListenAudio', value => {
    assertVoiceConversationsAvailable(storeBuild)
    listening.assertWindow()
    assertAudioAllowed()
    const { sessionId, sampleRate: rate, samples: sound } = fields(value)
    const sampleRate = readSampleRate(rate)
    const samples = samplesOf(sound)
    // From here on unsuitable sound is dropped without an error: chunks may still be under way
    // when a session ends, and that is no failure. The limits are inclusive, so 8000 and 96000 are
    // accepted.
    if (!isVoiceIdentifier(sessionId) || !listening.owns(sessionId)) return
    if (sampleRate < 8000 || sampleRate > 96_000) return
    if (!samples || samples.length === 0 || samples.length > VOICE_AUDIO_CHUNK_MAX_SAMPLES) return
    engine.acceptAudio(sessionId, sampleRate, samples)
  })
  const readSession = (value: unknown) => {
    listening.assertWindow()
    return readSessionId(fields(value).sessionId)
  }
  requests.handle(
    'voiceListenReset',
    readSession,
    sessionId => (listening.owns(sessionId) ? engine.resetSession(sessionId) : undefined),
    { mainFrameOnly },
  )
  requests.handle('voiceListenStop', readSession, sessionId => listening.stop(sessionId), { mainFrameOnly })

  /** Utterances whose voice is on its way. */
  const awaited = new Set<string>()
  // Makes the voice ready and tells whether the utterance is still wanted. The id stands in the
  // set just for this time; a cancel that removes it doesn't stop the loading, but isWanted is
  // then false.
  const loadVoice = async (utteranceId: string, voice: string | undefined) => {
    awaited.add(utteranceId)
    try {
      const { entry, paths } = await models.synthesizerPaths(voice)
      // Discards the files before it takes the snapshot, so the window sees the voice as it is
      // after that. It always throws, which is why its result can stand in for a loaded voice.
      const refuse = async (cause?: unknown): Promise<never> => {
        await models.discard(entry)
        reportModels(await models.snapshot())
        throw new Error(`The ${entry.label} voice is damaged. Download it again in the voice settings.`, { cause })
      }
      // Files are checked only when the engine doesn't hold this voice already, which spares the
      // check for each further sentence.
      if (!engine.hasVoice(entry.id) && (await models.isDamaged(entry))) await refuse()
      const { sampleRate } = await engine.loadSynthesizer(entry.id, paths).catch(failure => {
        if (failure instanceof UnusableModel) return refuse(failure)
        throw failure
      })
      return { sampleRate, isWanted: awaited.has(utteranceId) }
    } finally {
      awaited.delete(utteranceId)
    }
  }
  requests.handle('voiceSpeak', readSpeech, async ({ utteranceId, text, voice, speed, note }): Promise<SpokenAudio> => {
    const loaded = await loadVoice(utteranceId, voice)
    // Cancelled while the voice was loading: the answer is silence of zero length, and the engine
    // is not asked to speak.
    if (!loaded.isWanted)
      return { utteranceId, samples: new Float32Array(0), sampleRate: loaded.sampleRate, durationMs: 0, peaks: [] }
    const { samples, sampleRate, cancelled } = await engine.speak(utteranceId, text, speed)
    const durationMs = samplesDurationMs(samples.length, sampleRate)
    const peaks = samples.length > 0 ? audioPeaks(samples) : []
    // A cancelled or empty utterance is not kept. If storing fails, that is logged and the sound
    // is still answered, because the user wanted to hear it first of all.
    if (note && samples.length > 0 && !cancelled) {
      const { chatId, messageId, transcript } = note
      const draft = { kind: 'assistant', durationMs, peaks, transcript } as const
      await notes.save(chatId, messageId, draft, encodeWav(samples, sampleRate)).catch(failure => {
        log('warn', 'Vyn voice note could not be stored', { message: errorText(failure) })
      })
    }
    return { utteranceId, samples, sampleRate, durationMs, peaks }
  })
  requests.handle(
    'voiceSpeakCancel',
    value => readUtteranceId(fields(value).utteranceId),
    utteranceId => (awaited.delete(utteranceId) ? undefined : engine.cancelSpeech(utteranceId)),
  )

  requests.handle(
    'voiceNotes',
    value => positive(fields(value).chatId, CHAT_UNAVAILABLE),
    chatId => notes.list(chatId),
  )
  requests.handle('voiceNoteSave', readNote, ({ chatId, messageId, draft, bytes }) =>
    notes.save(chatId, messageId, draft, bytes),
  )
  requests.handle('voiceNoteRead', readMessage, ({ chatId, messageId }) => notes.read(chatId, messageId))

  return () => listening.dispose()
}
