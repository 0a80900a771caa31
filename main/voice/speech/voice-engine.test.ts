/*
 * Tests the engine against a scripted process and a clock that is moved by hand, so neither real
 * speech nor real waiting is needed. Each spawn adds a process to a list, whose length tells how
 * often the engine had to start one. Request ids count from 1 in each new engine, which is why the
 * tests can answer by number.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ManualClock } from '../../core/manual-clock.ts'
import { ScriptedSpeech } from './scripted-speech.ts'
import { UnusableModel, VoiceEngine } from './voice-engine.ts'

const recognizer = (name = 'a') => ({ kind: 'stt', encoder: name, decoder: 'd', joiner: 'j', tokens: 't' }) as const
const voice = { kind: 'tts', model: 'm', tokens: 't', dataDir: 'd' } as const
/**
 * A kind named here is answered even when its result is undefined, since the script looks for the
 * key. Speaking is not named, so a sentence stays open until a test ends it.
 */
const all = { 'stt:load': undefined, 'stt:start': undefined, 'stt:stop': { text: '' }, 'tts:load': { sampleRate: 8 } }

let clock: ManualClock
let processes: ScriptedSpeech[]
let answers: ConstructorParameters<typeof ScriptedSpeech>[0]
const current = () => processes.at(-1) as ScriptedSpeech
const create = () =>
  new VoiceEngine({
    spawn() {
      // Answers are handed over when the process starts. A test that wants other ones must set
      // them before its first request.
      processes.push(new ScriptedSpeech(answers))
      return current()
    },
    clock,
    log: vi.fn(),
  })

beforeEach(() => {
  clock = new ManualClock()
  processes = []
  answers = all
})

it('loads each model once, and again after the process ended', async () => {
  const engine = create()
  const faults: string[] = []
  engine.on('fault', reason => faults.push(reason))
  // The second call comes while the first is loading and shares its promise, so one "stt:load" is
  // sent.
  await Promise.all([engine.loadRecognizer(recognizer()), engine.loadRecognizer(recognizer())])
  await engine.loadSynthesizer('clara', voice)
  expect(await engine.loadSynthesizer('clara', voice)).toEqual({ sampleRate: 8 })
  expect(current().types).toEqual(['stt:load', 'tts:load'])

  current().exit(134)
  expect(faults).toEqual(['The voice engine stopped (code 134).'])
  await engine.loadSynthesizer('clara', voice)
  await engine.loadRecognizer(recognizer())
  expect(current().types).toEqual(['tts:load', 'stt:load'])
  expect(processes).toHaveLength(2)

  engine.renew()
  // Renewing kills the process at once but starts none; the third one comes with the next load.
  expect(current().killed).toBe(true)
  await engine.loadSynthesizer('clara', voice)
  expect(processes).toHaveLength(3)
})

it('fails who waits when the process ends, and hears nothing more of the old one', async () => {
  answers = {}
  const engine = create()
  const transcripts = vi.fn()
  engine.on('transcript', transcripts)
  const waiting = engine.speak('u', 'Hello', 1)
  const old = current()
  old.exit(1)
  await expect(waiting).rejects.toThrow('The voice engine stopped unexpectedly. Try again.')
  // This request gets id 2, as the count goes on across processes. The old process then answers id
  // 2 with "wrong", which would settle it if its messages still counted.
  const next = engine.speak('v', 'Hello', 1)
  old.exit(1)
  old.say({ type: 'transcript', sessionId: 's', text: 'late', final: true })
  old.say({ id: 2, ok: true, result: 'wrong' })
  current().say({ id: 2, ok: true, result: 'right' })
  expect(await next).toBe('right')
  expect(transcripts).not.toHaveBeenCalled()
})

it('gives up after 90 seconds and keeps the process', async () => {
  answers = {}
  const engine = create()
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  const waiting = expect(engine.startSession('s')).rejects.toThrow('The voice engine took too long to respond.')
  await clock.pass(90_000)
  await waiting
  // The answer to id 1 comes after its time ran out and must be ignored. The next request still
  // goes to the same process.
  current().say({ id: 1, ok: true })
  engine.stopSession('s').catch(() => undefined)
  expect(processes).toHaveLength(1)
})

it('replaces a process that never ends a sentence', async () => {
  const engine = create()
  const speaking = expect(engine.speak('u', 'Hello', 1)).rejects.toThrow('The voice engine took too long to respond.')
  await clock.pass(90_000)
  await speaking
  expect(current().killed).toBe(true)
  await engine.loadSynthesizer('clara', voice)
  expect(processes).toHaveLength(2)
})

it('starts no process for sound, and none after its end', async () => {
  const engine = create()
  engine.acceptAudio('s', 16_000, new Float32Array(1))
  expect(await engine.cancelSpeech('u')).toBeUndefined()
  expect(processes).toHaveLength(0)
  await engine.startSession('s')
  const refused = expect(engine.speak('u', 'Hello', 1)).rejects.toThrow('Voice mode is shutting down.')
  await engine.dispose()
  await refused
  expect(current().killed).toBe(true)
  await expect(engine.startSession('s')).rejects.toThrow('Voice mode is shutting down.')
  // Both the answered request and the one refused by dispose() must have stopped their timers.
  expect(clock.waits).toEqual([])
})

// Code 134 and SIGKILL don't count as the engine giving up, so the voice files aren't blamed. The
// message is the same in all four cases; the class of the error makes the difference.
it.each([
  [134, null, false],
  [255, null, true],
  [null, 'SIGABRT', true],
  [null, 'SIGKILL', false],
] as const)(
  'ended with %j and %j while it loads a voice, the voice is damaged: %j',
  async (code, signal, isDamaged) => {
    answers = {}
    const loading = create().loadSynthesizer('clara', voice)
    // The load is sent before loadSynthesizer returns, so the process is there without waiting.
    current().exit(code, signal)
    const failure = await loading.catch((why: Error) => why)
    expect([failure instanceof UnusableModel, (failure as Error).message]).toEqual([
      isDamaged,
      'The voice engine stopped unexpectedly. Try again.',
    ])
  },
)
