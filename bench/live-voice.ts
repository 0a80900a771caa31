// A conversation by voice: what the application adds to the time that the assistant takes, and how fast it falls silent.

import { recording } from '../e2e/microphone.ts'
import { Application, until } from '../e2e/running-application.ts'
import { signedInAs, signIn } from '../e2e/sign-in-page.ts'
import { startServices } from '../local-services/index.ts'
import type { LiveVoiceMetrics } from '../shared/live-voice.ts'
import { type Figure, median, milliseconds } from './figure.ts'

const ROUNDS = 7

export const liveVoiceFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  // Each phrase interrupts the answer to the one before.
  const microphone = await recording(services, 'How are our sales this month?', 3)
  const application = new Application({ services, microphone })
  try {
    await application.start()
    const { page } = application
    await signIn(application, { username: 'mara', password: services.password })
    await signedInAs(application, 'Mara Lindqvist')
    await page.evaluate("location.hash = '/vyn-ai'")
    /** What the service says it took, each time before it is heard. */
    const service: LiveVoiceMetrics[] = []
    await page.exposeFunction('keepMetrics', (metrics: LiveVoiceMetrics) => service.push(metrics))
    await application.onScreen(({ liveVoice }) => {
      liveVoice?.onEvent(event => {
        const { keepMetrics } = window as unknown as { keepMetrics: (metrics: LiveVoiceMetrics) => void }
        if (event.type === 'performance' && event.metrics.end_of_turn_ms !== undefined) keepMetrics(event.metrics)
      })
    })
    await page.locator('[aria-label="Start live voice"]').click()
    await page.locator('summary::-p-text(Connection details)').click()
    const measured = (label: string): Promise<number> =>
      page.$$eval(
        'dl > div',
        (rows, name) => {
          const row = rows.find(({ firstElementChild }) => firstElementChild?.textContent === name)
          return Number.parseFloat(row?.lastElementChild?.textContent ?? '')
        },
        label,
      )

    const added: number[] = []
    const silenced: number[] = []
    for (let round = 0; round <= ROUNDS; round++) {
      await until('an answer', () => service.length > round)
      await until('its sound', () => page.evaluate("document.body.innerText.includes('Vyn AI is speaking')"))
      const { end_of_turn_ms = Number.NaN, first_audio_ms = Number.NaN } = service[round] ?? {}
      added.push((await measured('Response delay')) - end_of_turn_ms - first_audio_ms)
      if (round > 0) silenced.push(await measured('Local interruption'))
    }
    return [
      ...milliseconds({ 'added to the time until the assistant answers aloud': median(added.slice(1)) }, 100),
      ...milliseconds({ 'from speaking over the assistant until it is silent': median(silenced) }, 50),
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
