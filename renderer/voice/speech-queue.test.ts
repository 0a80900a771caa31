/*
 * Runs `SpeechQueue` against an engine and a player that do nothing on their own. `create` records
 * each request and each playback in order, and a test answers, fails or ends them by index, which
 * fixes the order of events exactly. Between such steps `settled` lets the queue go as far as it
 * can before anything is checked.
 */
import { expect, it, vi } from 'vitest'
import type { SpokenAudio } from '../../shared/voice.ts'
import { SpeechQueue } from './speech-queue.ts'

/** An engine and a player that answer when the test lets them. */
const create = () => {
  const asked: {
    text: string
    voice?: string
    utteranceId: string
    answer: (spoken: Partial<SpokenAudio>) => void
    fail: (failure: unknown) => void
  }[] = []
  const played: { volume: number; end: () => void }[] = []
  const onError = vi.fn()
  const cancelSpeech = vi.fn(async () => undefined)
  const queue = new SpeechQueue({
    voice: {
      speak: request =>
        new Promise((resolve, fail) => {
          // One sample is enough to count as sound; a test overrides it with an empty array to get
          // a piece without playback.
          const answer = (spoken: Partial<SpokenAudio>) =>
            resolve({ samples: Float32Array.of(1), sampleRate: 8000, ...spoken } as SpokenAudio)
          asked.push({ ...request, answer, fail })
        }),
      cancelSpeech,
    },
    player: {
      playSamples(_samples, _rate, volume) {
        let end = () => {}
        // The executor runs at once, so `end` is already the resolver when it is recorded below.
        const finished = new Promise<void>(resolve => {
          end = resolve
        })
        played.push({ volume, end })
        // Stopping has to resolve `finished` too, since the queue still awaits it after a stop and
        // would hang otherwise.
        return { finished, stop: end }
      },
    },
    volume: () => 0.5,
    voiceId: () => 'clara',
    onError,
  })
  return { queue, asked, played, onError, cancelSpeech }
}
/**
 * A timer fires only after the pending promise callbacks have run, however many awaits are
 * chained.
 */
const settled = () => new Promise(resolve => setTimeout(resolve))

it('says one text after the other', async () => {
  const { queue, asked, played } = create()
  // Blank text resolves to false without a request, so the indexes in `asked` start with the next
  // text.
  expect(await queue.speak(' \n ')).toBe(false)
  const said = [queue.speak(' a \n b '), queue.speak('c')]
  // The queue asks before its first await, so no `settled` is needed here; 'c' waits its turn.
  expect(asked).toMatchObject([{ text: 'a b', voice: 'clara' }])
  asked[0]?.answer({})
  await settled()
  expect([asked.length, played]).toMatchObject([1, [{ volume: 0.5 }]])
  played[0]?.end()
  await settled()
  // Empty audio counts as synthesized: the text resolves to true, though nothing is played for it.
  asked[1]?.answer({ samples: new Float32Array(0) })
  expect(await Promise.all(said)).toEqual([true, true])
  expect(played).toHaveLength(1)
})

it('speaks at once after a stop, while what was stopped is still being synthesized', async () => {
  const { queue, asked, played, cancelSpeech } = create()
  const [first, second] = [queue.speak('a'), queue.speak('b')]
  queue.stop()
  // 'b' was still waiting, so it settles as not said; only the request in progress is cancelled at
  // the engine.
  expect(await second).toBe(false)
  expect(cancelSpeech).toHaveBeenCalledWith({ utteranceId: asked[0]?.utteranceId })
  const next = queue.speak('c')
  expect(asked.map(({ text }) => text)).toEqual(['a', 'c'])
  asked[0]?.answer({})
  // The late audio did arrive, so 'a' counts as synthesized, but it is no longer the current
  // utterance and stays unheard.
  expect(await first).toBe(true)
  expect(played).toEqual([])
  asked[1]?.answer({})
  await settled()
  queue.stop()
  expect(await next).toBe(true)
})

it('says the first sentence while the next one is synthesized', async () => {
  const { queue, asked, played, onError } = create()
  const said = queue.speak('One is due. Two are paid. Three are late.')
  expect(asked.map(({ text }) => text)).toEqual(['One is due.'])
  asked[0]?.answer({})
  await settled()
  // The second piece is requested while the first sounds; the third waits until the second has
  // arrived.
  expect([played.length, asked[1]?.text]).toEqual([1, 'Two are paid.'])
  // The failure is held back until the first piece has ended, because only then does the queue
  // await the second.
  asked[1]?.fail(new Error('Out of breath.'))
  await settled()
  expect(onError).not.toHaveBeenCalled()
  played[0]?.end()
  expect(await said).toBe(false)
  expect(onError).toHaveBeenCalledExactlyOnceWith('Out of breath.')
  // The failure leaves the loop, so the third sentence is never requested.
  expect(asked).toHaveLength(2)

  const stopped = queue.speak('One is due. Two are paid.')
  asked[2]?.answer({})
  await settled()
  queue.stop()
  // The audio arrives after the stop and is dropped: `played` holds one entry from each text.
  asked[3]?.answer({})
  expect(await stopped).toBe(true)
  expect(played).toHaveLength(2)
})

it('tells of a failure and goes on', async () => {
  const { queue, asked, onError } = create()
  const [first, second] = [queue.speak('a'), queue.speak('b')]
  asked[0]?.fail(new Error('The Clara voice has not been downloaded yet.'))
  expect(await first).toBe(false)
  // A rejection that is no Error brings the general message instead of its own text.
  asked[1]?.fail('no error')
  expect(await second).toBe(false)
  expect(onError.mock.calls).toEqual([
    ['The Clara voice has not been downloaded yet.'],
    ['Vyn could not speak right now.'],
  ])
})
