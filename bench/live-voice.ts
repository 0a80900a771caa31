// A conversation by voice: what the application adds to the time that the assistant takes, and how fast it falls silent.

import type { Page } from 'puppeteer-core'
import { recording } from '../e2e/microphone.ts'
import { Application, until } from '../e2e/running-application.ts'
import { signedInAs, signIn } from '../e2e/sign-in-page.ts'
import { startServices } from '../local-services/index.ts'
import type { LiveVoiceMetrics } from '../shared/live-voice.ts'
import { type Figure, median, milliseconds } from './figure.ts'

/**
 * The loop below counts from 0 through this number, so eight answers are timed and the first,
 * which also pays for starting up, is dropped. The median is that of the remaining seven.
 */
const ROUNDS = 7

/** Keeps in `silenced` how long the assistant still sounds, each time, after the second loud chunk spoken over it. */
const watchInterruptions = (page: Page) =>
  page.evaluate(() => {
    const silenced: number[] = []
    // Puts the array itself on the window, so that later entries are seen when the benchmark
    // evaluates `silenced` by name at the end.
    Object.assign(window, { silenced })
    // One analyser for each audio context, because nodes of different contexts cannot be connected
    // to each other.
    const taps = new Map<BaseAudioContext, AnalyserNode>()
    const samples = new Float32Array(256)
    // Sound means that a sample among the latest 256 of some context differs from zero. At 48,000
    // samples a second that looks back about 5 ms.
    const isHeard = () =>
      [...taps.values()].some(tap => {
        tap.getFloatTimeDomainData(samples)
        return samples.some(sample => sample !== 0)
      })
    // The untouched method is kept for the analyser's own connection. Through the replaced one,
    // that connection would find no entry in `taps` yet, make another analyser, and go on so
    // without end.
    const { connect } = AudioNode.prototype as unknown as { connect: (this: AudioNode, to: AudioNode) => AudioNode }
    const connectTapped = function (this: AudioNode, to: AudioNode) {
      if (to !== this.context.destination) return connect.call(this, to)
      let tap = taps.get(this.context)
      if (!tap) {
        tap = new AnalyserNode(this.context, { fftSize: samples.length })
        connect.call(tap, to)
        taps.set(this.context, tap)
      }
      return connect.call(this, tap)
    }
    // Connections made before this moment bypass the analysers, so it has to run before live voice
    // is started.
    Object.assign(AudioNode.prototype, { connect: connectTapped })

    let loudChunks = 0
    const hear = ({ data }: MessageEvent<{ rms: number }>) => {
      // A quiet chunk starts the count anew: levels of 0.03, 0.01, 0.04 and 0.05 count 1, 0, 1, 2,
      // and the fourth begins a measurement. A third loud chunk in a row counts 3 and begins no
      // second one.
      loudChunks = data.rms < 0.025 ? 0 : loudChunks + 1
      if (loudChunks !== 2 || !isHeard()) return
      const begun = performance.now()
      let silentSince: number | null = null
      const polling = setInterval(() => {
        const now = performance.now()
        // Holds the start of the latest unbroken silence. If it is silent at 120 ms, sounds again
        // at 200 and is silent from 260 on, 260 remains.
        silentSince = isHeard() ? null : (silentSince ?? now)
        // Longer than any pause between its words.
        if (now - begun < 500) return
        clearInterval(polling)
        // If it still sounds when the time is up, the whole wait of about 500 ms is recorded, so a
        // failed interruption shows up as a slow one.
        silenced.push((silentSince ?? now) - begun)
      })
    }
    window.AudioWorkletNode = class extends AudioWorkletNode {
      constructor(...given: ConstructorParameters<typeof AudioWorkletNode>) {
        super(...given)
        // A listener of its own leaves the page's `onmessage` in place. It does not open the port
        // by itself: messages flow once the page sets `onmessage` or calls `start`.
        this.port.addEventListener('message', hear)
      }
    }
  })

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
    // The function appears on the page's window but runs here, so it must exist before the first
    // event is passed to it.
    await page.exposeFunction('keepMetrics', (metrics: LiveVoiceMetrics) => service.push(metrics))
    await application.onScreen(({ liveVoice }) => {
      liveVoice?.onEvent(event => {
        const { keepMetrics } = window as unknown as { keepMetrics: (metrics: LiveVoiceMetrics) => void }
        // Other performance events lack the end of the turn. Letting them in would shift
        // `service`, whose index has to be the round.
        if (event.type === 'performance' && event.metrics.end_of_turn_ms !== undefined) keepMetrics(event.metrics)
      })
    })
    await watchInterruptions(page)
    await page.locator('[aria-label="Start live voice"]').click()
    await page.locator('summary::-p-text(Connection details)').click()
    // Reads the number shown beside a label: "850 ms" gives 850. A missing row gives NaN.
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
    for (let round = 0; round <= ROUNDS; round++) {
      // Round 0 waits for the first metrics, round 1 for the second, and so on.
      await until('an answer', () => service.length > round)
      await until('its sound', () => page.evaluate("document.body.innerText.includes('Vyn AI is speaking')"))
      // With NaN in place of a missing part, the difference becomes NaN too, rather than a delay
      // that looks measured.
      const { end_of_turn_ms = Number.NaN, first_audio_ms = Number.NaN } = service[round] ?? {}
      // A shown delay of 1,000 ms, of which the service needed 600 and 300, leaves 100 ms that the
      // application added.
      added.push((await measured('Response delay')) - end_of_turn_ms - first_audio_ms)
    }
    const silenced = (await page.evaluate('silenced')) as number[]
    return [
      ...milliseconds({ 'added to the time until the assistant answers aloud': median(added.slice(1)) }, 100),
      ...milliseconds({ 'from the second loud chunk over the assistant until it is silent': median(silenced) }, 50),
    ]
  } finally {
    // The application goes first, while the services that it talks to still run.
    await application.close()
    await services.stop()
  }
}
