// How soon a reply is heard, how fast it is spoken, and whether anything else has to wait for it.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { Application, until } from '../e2e/running-application.ts'
import { signedInAs, signIn } from '../e2e/sign-in-page.ts'
import { type Services, startServices } from '../local-services/index.ts'
import { unpackInThread, VoiceModelStore } from '../main/voice/index.ts'
import { type Figure, longestStop, median, milliseconds } from './figure.ts'

/**
 * Seven downloads and seven spoken texts are measured, but eight clicks, of which the first is
 * dropped.
 */
const ROUNDS = 7
/** About a minute of speech, as long as one request may be. */
const TEXT = 'Three invoices are overdue, and the largest has waited for forty days. '.repeat(16)

/** From the click until the first sentence sounds. */
const clickToSound = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      new Promise<number>(resolve => {
        // Finds a button by the beginning of its visible text, anew at each call, because the page
        // may have replaced it meanwhile.
        const button = (text: string) =>
          [...document.querySelectorAll('button')].find(found => found.textContent?.startsWith(text))
        // The original is kept to start the sound and to be put back afterwards.
        const { start } = AudioBufferSourceNode.prototype
        const begun = performance.now()
        // Replaced for a single call: the first sound starts as usual, the original returns, and
        // the time is taken. Later sentences of the same reply no longer pass through here.
        AudioBufferSourceNode.prototype.start = function (...given) {
          start.apply(this, given)
          AudioBufferSourceNode.prototype.start = start
          resolve(performance.now() - begun)
          // A timer lets the page finish the call that started the sound before the button that
          // stops it is sought.
          setTimeout(() => button('Stop reading aloud')?.click())
        }
        // Clicked last, when the replacement is in place. The button has to be on the screen
        // already, or no sound would ever end the wait.
        button('Read Aloud')?.click()
      }),
  )

/** The longest stop while a voice is downloaded, checked and unpacked. */
const fetching = async ({ posSite }: Services): Promise<number> => {
  const stops: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // A new, empty directory each time, so that no round finds the voices of an earlier one.
    const root = mkdtempSync(join(tmpdir(), 'orvanta-voices-'))
    // The unpacker is a built script under `dist`, so the application must have been built before
    // this runs.
    const models = new VoiceModelStore({
      root,
      baseUrl: `${posSite}/download/models`,
      extract: unpackInThread('./dist/main/model-unpacker.js'),
      log: () => undefined,
    })
    // Finding out which voices are needed is part of what is measured.
    stops.push(await longestStop(async () => models.ensure(await models.requiredIds())))
    rmSync(root, { recursive: true })
  }
  return median(stops)
}

export const speechFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const application = new Application({ services })
  try {
    services.switches.setAssistant({ pace: 0 })
    await application.start()
    const { page } = application
    await signIn(application, { username: 'mara', password: services.password })
    await signedInAs(application, 'Mara Lindqvist')
    // The chat is made through the services, not the screen; its id leads the page to the reply
    // further down.
    const chatId = await services.switches.say('mara', 'Who owes us money?')
    // The voices have to be there before the first text is spoken, or fetching them would count as
    // speaking.
    await application.onScreen(({ voice }) => voice.ensureModels({}))

    // Gives the time taken as a share of the length of the speech: 1,200 ms for speech of 60,000
    // ms are 0.02.
    const speak = () =>
      application.onScreen(async ({ voice }, text) => {
        const begun = performance.now()
        const { durationMs } = await voice.speak({ utteranceId: 'u', text })
        return (performance.now() - begun) / durationMs
      }, TEXT)
    // Not recorded, so that work done only for the first text stays out of the rates.
    await speak()
    const rates: number[] = []
    const stops: number[] = []
    // One spoken text yields both figures: the rate is pushed inside the measured call, and the
    // stop is what the call returns.
    for (let round = 0; round < ROUNDS; round++) stops.push(await longestStop(async () => rates.push(await speak())))

    await page.evaluate(`location.hash = '/vyn-ai/chats/${chatId}'`)
    await page.locator('::-p-text(Read Aloud)').wait()
    const times: number[] = []
    for (let round = 0; round <= ROUNDS; round++) {
      times.push(await clickToSound(page))
      // The next round needs the button in its first state again, and no sound left over that
      // could be taken for the new one.
      await until('silence', () => page.evaluate('!document.body.textContent.includes("Stop reading aloud")'))
    }
    return [
      ...milliseconds({ 'from the click until a reply is heard': median(times.slice(1)) }, 500),
      // The local voices take next to no time themselves: the rest is ours, and must leave real ones theirs.
      { name: 'speaking a text, against its length when heard', value: median(rates), unit: '×', limit: 0.05 },
      ...milliseconds(
        {
          'longest stop of the main process while it speaks': median(stops),
          'the same while a voice is fetched': await fetching(services),
        },
        50,
      ),
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
