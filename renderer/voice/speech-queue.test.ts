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
          const answer = (spoken: Partial<SpokenAudio>) =>
            resolve({ samples: Float32Array.of(1), sampleRate: 8000, ...spoken } as SpokenAudio)
          asked.push({ ...request, answer, fail })
        }),
      cancelSpeech,
    },
    player: {
      playSamples(_samples, _rate, volume) {
        let end = () => {}
        const finished = new Promise<void>(resolve => {
          end = resolve
        })
        played.push({ volume, end })
        return { finished, stop: end }
      },
    },
    volume: () => 0.5,
    voiceId: () => 'clara',
    onError,
  })
  return { queue, asked, played, onError, cancelSpeech }
}
const settled = () => new Promise(resolve => setTimeout(resolve))

it('says one text after the other', async () => {
  const { queue, asked, played } = create()
  expect(await queue.speak(' \n ')).toBeNull()
  const said = [queue.speak(' a \n b '), queue.speak('c')]
  expect(asked).toMatchObject([{ text: 'a b', voice: 'clara' }])
  asked[0]?.answer({})
  await settled()
  expect([asked.length, played]).toMatchObject([1, [{ volume: 0.5 }]])
  played[0]?.end()
  await settled()
  asked[1]?.answer({ samples: new Float32Array(0) })
  expect(await Promise.all(said)).toMatchObject([{ sampleRate: 8000 }, { sampleRate: 8000 }])
  expect(played).toHaveLength(1)
})

it('speaks at once after a stop, while what was stopped is still being synthesized', async () => {
  const { queue, asked, played, cancelSpeech } = create()
  const [first, second] = [queue.speak('a'), queue.speak('b')]
  queue.stop()
  expect(await second).toBeNull()
  expect(cancelSpeech).toHaveBeenCalledWith({ utteranceId: asked[0]?.utteranceId })
  const next = queue.speak('c')
  expect(asked.map(({ text }) => text)).toEqual(['a', 'c'])
  asked[0]?.answer({})
  expect(await first).not.toBeNull()
  expect(played).toEqual([])
  asked[1]?.answer({})
  await settled()
  queue.stop()
  expect(await next).not.toBeNull()
})

it('tells of a failure and goes on', async () => {
  const { queue, asked, onError } = create()
  const [first, second] = [queue.speak('a'), queue.speak('b')]
  asked[0]?.fail(new Error('The Clara voice has not been downloaded yet.'))
  expect(await first).toBeNull()
  asked[1]?.fail('no error')
  expect(await second).toBeNull()
  expect(onError.mock.calls).toEqual([
    ['The Clara voice has not been downloaded yet.'],
    ['Vyn could not speak right now.'],
  ])
})
