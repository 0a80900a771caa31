/*
 * Runs `ReadAloud` against a small store, a queue that makes no sound and a clock moved by hand.
 * `create` builds these and starts the reader, and each spoken piece waits in `said` until a test
 * reports its sound or its end. Summaries take the longer way: the service answers with a job, and
 * the test then changes that job or lets time pass. Several tests end by checking that no timer is
 * left on the clock.
 */
import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { ManualClock, quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiJob, VynAiSpeech, VynAiSpeechReceipt } from '../../../shared/assistant/index.ts'
import type { ConversationState } from '../engine/index.ts'
import { job } from '../engine/scripted-assistant.ts'
import { ReadAloud } from './read-aloud.ts'

/**
 * The blank line makes two pieces of it, which is where the totals of 2 come from.
 */
const message = { id: 7, body: 'First.\n\nSecond.' }
const speech = (summary: string): VynAiSpeech => ({ summary, language: 'en', generated_at: null })
const ready = { manifestLoaded: true, models: [{ kind: 'tts', phase: 'ready' }] }

const create = ({ models = ready as object } = {}) => {
  const state = createStore<Pick<ConversationState, 'chatId' | 'jobs' | 'error'>>(() => ({
    chatId: 1,
    jobs: [],
    error: '',
  }))
  // What the queue was asked to say, in order and across readings, so the indexes go on counting
  // after a stop.
  const said: { text: string; sound: () => void; end: (isSaid?: boolean) => void }[] = []
  // Pieces whose end has not been told. `stop` ends them as unsaid, as a reading would otherwise
  // wait for its piece forever. Those that ended before are not affected, since a promise settles
  // once.
  const waiting = new Set<() => void>()
  // Answers with a job and no speech, so a summary has to be waited for unless the message brings
  // its own.
  const requestSpeech = vi.fn(async (): Promise<VynAiSpeechReceipt> => ({ job: job(3) }))
  const messages = vi.fn(async (_input: object) => ({ messages: [{ id: 7 }] as object[] }))
  const keepSpeech = vi.fn()
  const clock = new ManualClock()
  const readAloud = new ReadAloud({
    conversation: {
      get: state.getState as () => ConversationState,
      subscribe: state.subscribe as never,
      change: state.setState as never,
      applyJobs: jobs => state.setState({ jobs }),
      keepSpeech,
    },
    service: { requestSpeech, messages: messages as never },
    voice: { get: () => ({ models }) as never, refreshModels: vi.fn(), stopNote: vi.fn() },
    queue: {
      speak: (text, onSound = () => undefined) =>
        new Promise(resolve => {
          const end = (isSaid = true) => resolve(isSaid)
          said.push({ text, sound: onSound, end })
          waiting.add(() => end(false))
        }),
      stop() {
        for (const end of waiting) end()
        waiting.clear()
      },
    },
    player: { available: () => false, audioContext: vi.fn(), close: vi.fn() },
    clock,
  })
  // Without this a change of chat would go unnoticed; `leave` undoes it and stops the reading.
  const leave = readAloud.start()
  const texts = () => said.map(({ text }) => text)
  const setJob = (status: VynAiJob['status']) => state.setState({ jobs: [job(3, { status })] })
  return { readAloud, state, said, texts, requestSpeech, messages, keepSpeech, clock, setJob, leave }
}

it('reads a reply piece by piece, and stops with the same button', async () => {
  const { readAloud, said, texts } = create()
  const reading = readAloud.read(message, 'full')
  await quiet()
  said[0]?.end()
  await quiet()
  expect(readAloud.get().reading).toEqual({ messageId: 7, mode: 'full', chunk: 2, total: 2 })
  said[1]?.end()
  await reading
  expect(readAloud.get().reading).toBeNull()

  // Not awaited, as it resolves only once the reading has ended, and here the second press is what
  // ends it.
  void readAloud.read(message, 'full')
  await quiet()
  await readAloud.read(message, 'full')
  expect(readAloud.get().reading).toBeNull()
  // The models are known, so `read` gets as far as the queue without a pause. The "First." of
  // message 8 is therefore in the list, although the next call ends it at once.
  void readAloud.read({ ...message, id: 8 }, 'full')
  // The line between the two parts holds a space and still divides them, which gives the total of
  // 2.
  void readAloud.read({ ...message, speech: speech('Short.\n \nShorter.') }, 'summary')
  await quiet()
  expect(texts()).toEqual(['First.', 'Second.', 'First.', 'First.', 'Short.'])
  expect(readAloud.get().reading).toMatchObject({ messageId: 7, mode: 'summary', total: 2 })
})

it('loads until something is heard, and says that it stopped when nothing was', async () => {
  const { readAloud, said, clock, leave } = create()
  const full = { messageId: 7, mode: 'full' }
  void readAloud.read(message, 'full')
  expect(readAloud.get()).toMatchObject({ loading: full, stopped: null })
  await quiet()
  // The same button before any sound: the reading stops, and `stopped` says so for two seconds.
  await readAloud.read(message, 'full')
  expect(readAloud.get()).toMatchObject({ loading: null, stopped: full, reading: null })
  await clock.pass(2_000)
  expect(readAloud.get().stopped).toBeNull()

  void readAloud.read(message, 'full')
  await quiet()
  // Index 1, because the reading that was stopped has taken index 0.
  said[1]?.sound()
  expect(readAloud.get()).toMatchObject({ loading: null, reading: full })
  // Silence says enough.
  await readAloud.read(message, 'full')
  expect(readAloud.get().stopped).toBeNull()

  void readAloud.read(message, 'full')
  await readAloud.read(message, 'full')
  // Leaves while the two seconds are still running, so the empty list below shows that the timer
  // was cancelled.
  leave()
  expect(clock.waits).toEqual([])
})

it('opens the voice settings when there is no voice yet', async () => {
  const { readAloud, state, requestSpeech } = create({ models: { manifestLoaded: true, models: [] } })
  await readAloud.read(message, 'summary')
  // Stays open although the failure stops the reading: stopping resets what is read, not the
  // settings.
  expect(readAloud.get().voiceSettingsOpen).toBe(true)
  expect(state.getState().error).toBe('Download a voice in Voice settings to read replies aloud.')
  expect(requestSpeech).not.toHaveBeenCalled()
})

it('reads a summary once its job has written it, and keeps it', async () => {
  const { readAloud, texts, messages, keepSpeech, clock, setJob } = create()
  await readAloud.read(message, 'summary')
  expect(readAloud.get().preparingSpeech).toBe(7)
  // Asks for what follows message 6, so that the answer begins with message 7 itself.
  expect(messages).toHaveBeenCalledWith({ chatId: 1, after: 6 })
  // Fails the next look only. It comes after 15 seconds, and its failure must neither end the
  // waiting nor show an error.
  messages.mockRejectedValueOnce(new Error('offline'))
  await quiet()
  await clock.pass(15_000)
  expect(messages).toHaveBeenCalledTimes(2)
  messages.mockResolvedValue({ messages: [{ id: 7, speech: speech('Short.') }] })
  // The end of the job prompts a look of its own, without a further 15 seconds.
  setJob('finished')
  await quiet()
  expect(keepSpeech).toHaveBeenCalledWith(7, speech('Short.'))
  expect(texts()).toEqual(['Short.'])
  expect(readAloud.get().preparingSpeech).toBeNull()
  expect(clock.waits).toEqual([])
})

// The job ends at 170 seconds, within the first three minutes, and the wait begins anew from
// there. The second "finished" at 270 must not extend it: at 349 seconds the summary is still
// awaited, and at 350 it is given up.
it('waits three minutes for a summary, and once more from the end of its job', async () => {
  const { readAloud, state, clock, setJob } = create()
  await readAloud.read(message, 'summary')
  await clock.pass(170_000)
  setJob('finished')
  await clock.pass(100_000)
  setJob('finished')
  await clock.pass(79_000)
  expect(readAloud.get().preparingSpeech).toBe(7)
  await clock.pass(1_000)
  expect(state.getState().error).toContain('The summary is taking longer than expected.')
  expect(readAloud.get().preparingSpeech).toBeNull()
  expect(clock.waits).toEqual([])
})

it.each<[string, (parts: ReturnType<typeof create>) => unknown, string]>([
  ['a failed job', ({ setJob }) => setJob('failed'), 'Vyn could not prepare the spoken summary. Use Read Aloud'],
  ['another chat', ({ state }) => state.setState({ chatId: 2 }), ''],
  ['the page', ({ leave }) => leave(), ''],
])('gives a summary up with %s', async (_, happens, error) => {
  const parts = create()
  // Resolves once the waiting has begun, so what happens next falls in the middle of it.
  await parts.readAloud.read(message, 'summary')
  happens(parts)
  await quiet()
  expect(parts.readAloud.get().preparingSpeech).toBeNull()
  expect(parts.state.getState().error).toContain(error)
  expect(parts.clock.waits).toEqual([])
})

it('says why there is no summary', async () => {
  const { readAloud, state, requestSpeech } = create()
  // Ids below 1 are turned down before the service is asked.
  await readAloud.read({ ...message, id: -1 }, 'summary')
  expect(state.getState().error).toContain('A spoken summary is unavailable for this message.')
  // The service's own words are shown rather than the general sentence.
  requestSpeech.mockRejectedValue(new Error('This message cannot be summarised aloud.'))
  await readAloud.read(message, 'summary')
  expect(state.getState().error).toBe('This message cannot be summarised aloud.')
  expect(readAloud.get()).toMatchObject({ preparingSpeech: null, reading: null })
})
