/*
 * Drives `createChatVoice` with a scripted bridge and player, where the test decides when notes
 * arrive and when playing ends. The order of answers is what matters most here: late ones must not
 * touch the chat or note that came after them. `create` also starts the voice, as a page would,
 * and `leave` ends that.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { VoiceNote } from '../../shared/voice.ts'
import type { VoicePlayer } from '../audio/index.ts'
import { createChatVoice } from './chat-voice.ts'

const KEY = 'orvanta:vyn-ai:voice-settings'
const note = (messageId: number) => ({ messageId, kind: 'assistant' }) as VoiceNote
/**
 * A timer runs after the promise callbacks that are already waiting, so whatever could go on has
 * done so by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve))

const create = () => {
  /** What the main process still owes an answer to. */
  const asked: { chatId: number; answer: (notes: VoiceNote[]) => void }[] = []
  const readNote = vi.fn(async (_key: object) => ({ format: 'wav', bytes: new Uint8Array(1) }))
  const playing: { stop: () => void }[] = []
  const onError = vi.fn()
  const close = vi.fn()
  const voice = createChatVoice({
    voice: {
      // Each request stays open in `asked`, so a test can answer in another order than it asked.
      notes: ({ chatId }: { chatId: number }) => new Promise(answer => asked.push({ chatId, answer })),
      readNote,
      onModelProgress: () => () => undefined,
      // The empty message gives the report nothing to show, so the fallback text is expected at
      // the end of the last test.
      ensureModels: () => Promise.reject(new Error('')),
    } as unknown as OrvantaBridge['voice'],
    onError,
    player: {
      async playEncoded() {
        let stop = () => {}
        // Resolves only through `stop`: a note is heard here until something stops it.
        const finished = new Promise<void>(resolve => {
          stop = vi.fn(resolve)
        })
        playing.push({ stop })
        return { finished, stop }
      },
      close,
    } as unknown as VoicePlayer,
  })
  return { voice, asked, readNote, playing, onError, close, leave: voice.start() }
}

beforeEach(() => {
  const stored = new Map<string, string>()
  // Fresh for each test, so stored settings don't pass from one to the next.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})

// Each field is judged by itself. A volume of 1.7 is cut to 1, while "0.5" as text gives way to
// 0.9; "true" as text counts as false, and an empty voice as null. Text that can't be parsed gives
// all the defaults.
it.each([
  ['', { music: false, volume: 0.9, voice: null }],
  ['{', { music: false, volume: 0.9, voice: null }],
  ['{"volume":1.7,"voice":"","music":"true"}', { music: false, volume: 1, voice: null }],
  ['{"volume":"0.5","voice":"clara","music":true}', { music: true, volume: 0.9, voice: 'clara' }],
])('reads the stored settings %j, and writes them whole', (stored, settings) => {
  localStorage.setItem(KEY, stored)
  const { voice } = create()
  expect(voice.get().settings).toEqual(settings)
  voice.updateSettings({ volume: 0.2 })
  expect(JSON.parse(localStorage.getItem(KEY) ?? '')).toEqual({ ...settings, volume: 0.2 })
})

it('has the notes of the open chat alone', async () => {
  const { voice, asked } = create()
  void voice.showChat(1)
  void voice.showChat(2)
  // Chat 2 is answered first and chat 1 after it, when it is no longer open. Only note 20 may
  // remain.
  asked[1]?.answer([note(20)])
  asked[0]?.answer([note(10)])
  await settled()
  expect([...voice.get().notes.keys()]).toEqual([20])
  void voice.showChat(null)
  expect(voice.get().notes.size).toBe(0)
})

it('plays one note at a time, until another chat is opened or the page is left', async () => {
  const { voice, readNote, playing, onError, close, leave } = create()
  void voice.showChat(1)
  void voice.playNote(10)
  expect(voice.get().loadingNote).toBe(10)
  await settled()
  expect(voice.get()).toMatchObject({ loadingNote: null, playingNote: 10 })
  void voice.playNote(11)
  // The stop is expected at once, before the bytes of note 11 have come.
  expect(playing[0]?.stop).toHaveBeenCalled()
  await settled()
  expect(voice.get().playingNote).toBe(11)

  let answer = () => {}
  readNote.mockReturnValueOnce(
    new Promise(resolve => {
      answer = () => resolve({ format: 'wav', bytes: new Uint8Array(1) })
    }),
  )
  // Chat 2 is opened while note 12 is still being read. Its bytes come too late and must not reach
  // the player, so the count of played notes stays at two.
  void voice.playNote(12)
  void voice.showChat(2)
  answer()
  await settled()
  expect(playing).toHaveLength(2)
  expect(onError).not.toHaveBeenCalled()

  readNote.mockRejectedValue(new Error('That voice note is no longer on this computer.'))
  await voice.playNote(20)
  await voice.downloadVoice('clara')
  leave()
  // This read fails like the one before, but the page has been left, so no third message is
  // expected.
  await voice.playNote(20)
  expect(onError.mock.calls).toEqual([
    ['That voice note is no longer on this computer.'],
    ['That voice could not be downloaded.'],
  ])
  expect(close).toHaveBeenCalled()
})
