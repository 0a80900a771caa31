/*
 * Keeps the voice state of one page in a store of its own and changes it through the methods
 * returned here. `start` has to come first: until then the notes of a chat are not taken over and
 * failures are not told. One abort controller and one playback handle stand for the note of the
 * moment, and whatever replaces that note stops both. Each method that waits checks afterwards
 * whether it still counts before it writes to the store.
 */
import { createStore } from 'zustand/vanilla'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { VoiceModelSnapshot, VoiceNote } from '../../shared/voice.ts'
import { type PlaybackHandle, VoicePlayer } from '../audio/index.ts'
import { messageOf } from '../kit/index.ts'
import { readVoiceSettings, type VoiceSettings, writeVoiceSettings } from './voice-storage.ts'

export interface ChatVoiceState {
  settings: VoiceSettings
  /** Null until the first has come. */
  models: VoiceModelSnapshot | null
  /** What was said in the open chat, by message. */
  notes: ReadonlyMap<number, VoiceNote>
  /** The message whose note is heard. */
  playingNote: number | null
  /** The message whose note is on its way. */
  loadingNote: number | null
}

interface ChatVoiceOptions {
  voice: OrvantaBridge['voice']
  onError: (message: string) => void
  player?: VoicePlayer
}

/**
 * Both fields are set together, so a note is never left as loading or playing once everything has
 * stopped.
 */
const silent = { playingNote: null, loadingNote: null }

/** What the voice on this computer means for the open chat: its settings, its voices, and the notes of the messages. */
export const createChatVoice = ({ voice, onError, player = new VoicePlayer() }: ChatVoiceOptions) => {
  const store = createStore<ChatVoiceState>(() => ({
    settings: readVoiceSettings(),
    models: null,
    notes: new Map(),
    ...silent,
  }))
  const { getState: get, setState: set } = store
  let isShown = false
  let openChat: number | null = null
  /** Another one for each note that is played. */
  let loading = new AbortController()
  let playback: PlaybackHandle | null = null

  // A failure that comes after the page was left is dropped.
  const report = (failure: unknown, fallback: string) => {
    if (isShown) onError(messageOf(failure, fallback))
  }

  const stopNote = (): void => {
    // Either of the two may be the one that counts: the signal ends a note still on its way, the
    // handle one that is already heard. With neither, this changes nothing.
    loading.abort()
    playback?.stop()
    playback = null
    set(silent)
  }

  const refreshModels = async (): Promise<void> => {
    // A failed request keeps the voices known before.
    const models = await voice.models().catch(() => null)
    if (models) set({ models })
  }

  return {
    get,
    subscribe: store.subscribe,
    refreshModels,
    stopNote,

    updateSettings(patch: Partial<VoiceSettings>): void {
      // The patch is laid over the current settings and the whole is stored, so changing the
      // volume keeps the voice and the music.
      const settings = { ...get().settings, ...patch }
      set({ settings })
      writeVoiceSettings(settings)
    },

    async downloadVoice(voiceId: string): Promise<void> {
      try {
        const models = await voice.ensureModels({ voice: voiceId })
        if (models) set({ models })
      } catch (failure) {
        report(failure, 'That voice could not be downloaded.')
      }
    },

    async playNote(messageId: number): Promise<void> {
      // Comes before the check for a chat, so a note that is heard stops even when no new one can
      // be played.
      stopNote()
      if (openChat === null) return
      loading = new AbortController()
      // Held by this call itself, because `loading` belongs to the next note as soon as another is
      // asked for.
      const { signal } = loading
      set({ loadingNote: messageId })
      try {
        const { bytes } = await voice.readNote({ chatId: openChat, messageId })
        // Another note, another chat or leaving the page has taken over meanwhile, and the state
        // is theirs.
        if (signal.aborted) return
        const started = await player.playEncoded(bytes, get().settings.volume, signal)
        if (signal.aborted) {
          // The stop may have come while the player was starting. The handle was not in `playback`
          // then, so `stopNote` could not reach it.
          started.stop()
          return
        }
        playback = started
        set({ loadingNote: null, playingNote: messageId })
        await started.finished
        // A note that was stopped ends here too. If note 11 replaced note 10, `loadingNote` is
        // already 11, and clearing the state would wipe it.
        if (playback !== started) return
        playback = null
        set(silent)
      } catch (failure) {
        // A failure after an abort is of no interest to anybody, and the state may already belong
        // to the next note.
        if (signal.aborted) return
        set(silent)
        report(failure, 'That voice note could not be played.')
      }
    },

    /** Null for a new chat. */
    async showChat(chatId: number | null): Promise<void> {
      stopNote()
      openChat = chatId
      // Emptied before the request, so the notes of the chat before are not shown while the new
      // ones are awaited.
      set({ notes: new Map() })
      if (chatId === null) return
      // A failed read counts as no notes and is not reported.
      const notes = await voice.notes({ chatId }).catch(() => [])
      // If chat 2 is opened while chat 1 is still being read, `openChat` is 2 and the answer for
      // chat 1 is dropped.
      if (isShown && openChat === chatId) set({ notes: new Map(notes.map(note => [note.messageId, note])) })
    },

    /** The page is there, until what this answers is called. */
    start(): () => void {
      isShown = true
      const stopProgress = voice.onModelProgress(models => set({ models }))
      return () => {
        // Set first, so that nothing which ends because of the steps below is reported.
        isShown = false
        stopProgress()
        // The note is stopped before the player that plays it is closed.
        stopNote()
        player.close()
      }
    },
  }
}

export type ChatVoice = ReturnType<typeof createChatVoice>
