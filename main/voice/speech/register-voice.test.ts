import { expect, it, vi } from 'vitest'
import type { AppWindow, Sender } from '../../../platform/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { scriptedRequests } from '../../core/scripted-requests.ts'
import { AudioSessionArbiter } from '../audio-session-arbiter.ts'
import type { VoiceModelStore } from '../models/model-store.ts'
import type { VoiceNoteStore } from '../notes/note-store.ts'
import { registerVoiceIpc } from './register-voice.ts'
import { ScriptedSpeech } from './scripted-speech.ts'
import { VoiceEngine } from './voice-engine.ts'

/**
 * Two samples at 2000 per second last 1 ms, the duration expected below.
 */
const speech = { samples: Float32Array.of(0.5, 0.5), sampleRate: 2000, cancelled: false }

/**
 * The answers given by a test replace the defaults of the same type.
 */
const create = (answers: ConstructorParameters<typeof ScriptedSpeech>[0] = {}) => {
  const process = new ScriptedSpeech({
    'stt:load': undefined,
    'stt:start': undefined,
    'stt:stop': { text: 'all' },
    'tts:load': { sampleRate: 2000 },
    'tts:speak': speech,
    ...answers,
  })
  const events = new Map<string, () => void>()
  const sent: unknown[][] = []
  const window = {
    url: 'app://bundle/',
    messages: { send: (...message: unknown[]) => sent.push(message) },
    on(event: string, listener: () => void) {
      // Holds one listener per event name; a second one for the same event would take the place of
      // the first.
      events.set(event, listener)
      return () => events.delete(event)
    },
  } as unknown as AppWindow
  const { ask, requests } = scriptedRequests({ window } as Partial<Sender>)
  const log = vi.fn()
  const engine = new VoiceEngine({ spawn: () => process, clock: new ManualClock(), log })
  const audio = new AudioSessionArbiter()
  // Saving fails in every test here, so a speech request that succeeds shows that it doesn't
  // depend on the note.
  const save = vi.fn(async (..._saved: unknown[]) => {
    throw new Error('full')
  })
  const dispose = registerVoiceIpc(requests, {
    engine,
    models: {
      recognizerPaths: async () => ({ paths: {} }),
      // Gives back the voice it was asked for, or 'default', so any name finds a voice.
      synthesizerPaths: async (voice?: string) => ({ entry: { id: voice ?? 'default' }, paths: {} }),
      isDamaged: async () => false,
    } as unknown as VoiceModelStore,
    notes: { save } as unknown as VoiceNoteStore,
    getWindow: () => window,
    audio,
    assertAudioAllowed: () => undefined,
    storeBuild: false,
    log,
  })
  // The happen function does nothing when nobody listens to the event.
  return { ask, audio, process, sent, save, log, dispose, happen: (event: string) => events.get(event)?.() }
}

it.each(['hide', 'minimize', 'closed', 'crashed'])('ends listening when the window tells of "%s"', async event => {
  const { ask, audio, process, sent, happen } = create()
  await ask('voiceListenStart', { sessionId: 'a' })
  process.say({ type: 'transcript', sessionId: 'a', text: 'yes', final: false })
  // Belongs to a session that was never started, so it must not reach the page.
  process.say({ type: 'transcript', sessionId: 'b', text: 'no', final: false })
  happen(event)
  // The second event finds the session already over: there must be neither another notice to the
  // page nor another stop to the process.
  happen(event)
  process.say({ type: 'transcript', sessionId: 'a', text: 'late', final: true })
  expect(sent).toEqual([
    ['orvanta:voice:transcript', { sessionId: 'a', text: 'yes', final: false }],
    ['orvanta:voice:listening-ended', { sessionId: 'a' }],
  ])
  expect(audio.current).toBeNull()
  expect(process.types.filter(type => type === 'stt:stop')).toHaveLength(1)
  // Stopping a session that has already ended succeeds with empty text; the scripted 'all' would
  // show that the process had been asked for it.
  expect(await ask('voiceListenStop', { sessionId: 'a' })).toEqual({ text: '' })
})

it('gives the microphone back when it was taken away during the start, or the start fails', async () => {
  const { ask, audio, happen, process, dispose } = create()
  // Not awaited yet, so that the window can be hidden while the start is under way. The
  // expectation is attached at once, which keeps the rejection from going unhandled.
  const starting = expect(ask('voiceListenStart', { sessionId: 'a' })).rejects.toThrow('That listening session ended.')
  happen('hide')
  await starting
  // The start got no further than loading, so the process never began to listen.
  expect(process.types).not.toContain('stt:start')
  expect(audio.current).toBeNull()
  // Disposal takes the window's listeners away, and a later start is refused instead of running
  // without them.
  dispose()
  await expect(ask('voiceListenStart', { sessionId: 'a' })).rejects.toThrow('Listening is unavailable in this window.')
})

it('speaks with what the request can mean, and a note that fails costs nobody the speech', async () => {
  const { ask, process, save, log } = create()
  const saveAs = { chatId: 1, messageId: 2 }
  // Each part needs adjusting: the line break and the spaces shrink to 'a b', and the speed of 3
  // comes down to 1.5.
  const spoken = await ask('voiceSpeak', { utteranceId: 'u', text: ' a \n b ', speed: 3, voice: '?', saveAs })
  expect(spoken).toMatchObject({ durationMs: 1, peaks: expect.any(Array) })
  expect(process.requests.at(-1)).toMatchObject({ type: 'tts:speak', text: 'a b', speed: 1.5 })
  // Compares just the first three arguments, chat, message and note details; the spoken text is
  // stored as the process got it.
  expect(save.mock.lastCall?.slice(0, 3)).toMatchObject([1, 2, { kind: 'assistant', transcript: 'a b' }])
  expect(log).toHaveBeenCalledExactlyOnceWith('warn', 'Vyn voice note could not be stored', { message: 'full' })
})

it('says nothing that was cancelled while its voice was on its way', async () => {
  const { ask, process } = create()
  const speaking = ask('voiceSpeak', { utteranceId: 'u', text: 'a' })
  // Sent while the voice is still being loaded. The speech request then resolves with no samples
  // instead of failing, and keeps the sample rate that the load reported.
  await ask('voiceSpeakCancel', { utteranceId: 'u' })
  expect(await speaking).toMatchObject({ samples: new Float32Array(0), sampleRate: 2000 })
  // The load had already been asked for, but no tts:speak may follow it.
  expect(process.types).toEqual(['tts:load'])
})

// Each row breaks one rule, such as a blank text, one of 1201 characters, a chat id of 0 or a
// negative message id. The save row with empty bytes has valid ids, so it gets as far as the check
// of the audio.
it.each([
  ['voiceSpeak', { utteranceId: '', text: 'a' }, 'That speech request is not valid.'],
  ['voiceSpeak', { utteranceId: 'u', text: ' ' }, 'There is nothing suitable to say aloud.'],
  ['voiceSpeak', { utteranceId: 'u', text: 'a'.repeat(1201) }, 'There is nothing suitable to say aloud.'],
  ['voiceSpeak', { utteranceId: 'u', text: 'a', saveAs: { chatId: 0 } }, 'That chat is not available.'],
  ['voiceNoteSave', { chatId: 1, messageId: -3 }, 'That message is not available.'],
  ['voiceNoteSave', { chatId: 1, messageId: 2, bytes: 'text' }, 'That voice note has no audio.'],
  ['voiceNoteSave', { chatId: 1, messageId: 2, bytes: new Uint8Array() }, 'is empty or too large to keep'],
  ['voiceListenStart', { sessionId: 'a b' }, 'That listening session is not valid.'],
] as const)('refuses %s with %j', async (request, input, sentence) => {
  const { ask, process } = create()
  await expect(ask(request, input)).rejects.toThrow(sentence)
  // Refusal has to come before the engine is used, so not even a model may have been loaded.
  expect(process.requests).toEqual([])
})
