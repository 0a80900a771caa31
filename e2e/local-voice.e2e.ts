// Speech on this computer with the real engine and the models of the local services, which take a while to be made.

import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { launch, serve } from './harness.ts'

// Takes speech through a full round in the running application: the models are fetched, a text is
// spoken and kept as a note, and its samples are sent back as if a microphone had heard them.
// After that one model file at a time is overwritten, and the voice has to be refused, fetched
// again and heard once more. The order counts, for speaking needs the models, and the listening
// part needs the samples and the open session that the speaking part left behind.
it('downloads a voice, speaks, listens, and survives a damaged model', async () => {
  const services = await serve()
  const application = await launch({ services })
  const phases = await application.onScreen(async orvanta => {
    const seen = new Set<string>()
    // Listens before the download is asked for, or the first phases could pass unseen.
    orvanta.voice.onModelProgress(({ models }) => {
      for (const { phase } of models) seen.add(phase)
    })
    const { models } = await orvanta.voice.ensureModels({})
    return { seen: [...seen], ready: models.filter(model => model.phase === 'ready').map(({ id }) => id) }
  })
  expect(phases.ready).toEqual(['practice-listener', 'clara'])
  expect(phases.seen).toEqual(expect.arrayContaining(['downloading', 'extracting', 'ready']))

  // Recording takes a press of a person.
  await application.page.keyboard.press('Enter')
  const spoken = await application.onScreen(async orvanta => {
    // Files the speech as a note under chat 1, where its transcript is looked up at the end.
    const saveAs = { chatId: 1, messageId: 2 }
    const text = 'The report is ready. Three invoices are overdue.'
    const { samples, sampleRate, durationMs, peaks } = await orvanta.voice.speak({ utteranceId: 'u', text, saveAs })
    await orvanta.voice.startListening({ sessionId: 'listen-1' })
    // The samples stay in the page for the later step; only a few numbers travel back to the test.
    Object.assign(window, { samples })
    return { sampleRate, durationMs, peaks: peaks.length }
  })
  await application.page.keyboard.press('Enter')
  // The session listen-1 is still open here, and a second one must not take its place. The failure
  // comes back as its message, to be compared as text.
  const refused = await application.onScreen(orvanta =>
    orvanta.voice.startListening({ sessionId: 'listen-2' }).catch((failure: Error) => failure.message),
  )
  expect(refused).toBe('Voice is already in use. End the current listening session first.')
  const heard = await application.onScreen(async (orvanta, sampleRate) => {
    const { samples } = window as unknown as { samples: Float32Array }
    const sessionId = 'listen-1'
    const partial: string[] = []
    orvanta.voice.onTranscript(({ text }) => partial.push(text))
    // A tenth of a second to a piece: at 24,000 samples a second that is 2,400. The last piece is
    // shorter when the length doesn't divide evenly, as slice stops at the end.
    const step = Math.round(sampleRate / 10)
    for (let at = 0; at < samples.length; at += step)
      orvanta.voice.sendAudio({ sessionId, sampleRate, samples: samples.slice(at, at + step) })
    const final = await orvanta.voice.stopListening({ sessionId })
    const [note] = await orvanta.voice.notes({ chatId: 1 })
    return { partial, final, transcript: note?.transcript }
  }, spoken.sampleRate)
  expect(spoken.durationMs).toBeGreaterThan(1500)
  expect(spoken.peaks).toBe(40)
  // The note's transcript is the very text that was given to speak, not what the listener made of
  // the sound.
  expect(heard).toMatchObject({
    final: { text: expect.stringContaining('these words only stand in') },
    transcript: 'The report is ready. Three invoices are overdue.',
  })
  expect(heard.partial.length).toBeGreaterThan(2)

  const folder = join(application.userData, 'models/voice-clara')
  expect(readdirSync(folder)).toContain('voice.onnx')
  const say = () =>
    application.onScreen(orvanta =>
      orvanta.voice.speak({ utteranceId: 'v', text: 'Hello' }).then(
        () => 'spoken',
        (failure: Error) => failure.message,
      ),
    )
  // With a damaged voice.onnx the engine ends; with damaged tokens.txt it never ends a sentence.
  for (const file of ['voice.onnx', 'tokens.txt']) {
    // Starts afresh, so that the damaged file has to be read instead of a model that is already
    // loaded.
    await application.restart()
    writeFileSync(join(folder, file), 'damaged')
    expect(await say()).toBe('The Clara voice is damaged. Download it again in the voice settings.')
    // The first attempt reports the damage; from then on the voice counts as not downloaded, and
    // so ensureModels fetches it again.
    expect(await say()).toBe('The Clara voice has not been downloaded yet.')
    await application.onScreen(orvanta => orvanta.voice.ensureModels({}))
    expect(await say()).toBe('spoken')
  }
}, 240_000)
