/*
 * Times calls from the page to the application through the global `orvanta` object: many small
 * `config()` calls, then a few `saveFile()` calls that carry 25 MiB. Both loops and their clock
 * run inside the page, so the cost of `page.evaluate` itself stays out of the times.
 */
import { Application } from '../e2e/running-application.ts'
import type { Figure } from './figure.ts'

interface Bridge {
  config(): Promise<unknown>
  app: { saveFile(file: unknown): Promise<unknown> }
}

const ROUNDS = 500
const MEBIBYTES = 25

export const bridgeFigures = async (): Promise<Figure[]> => {
  const application = new Application({})
  try {
    await application.start()
    const { page } = application
    const trip = await page.evaluate(async rounds => {
      const { orvanta } = globalThis as unknown as { orvanta: Bridge }
      const times: number[] = []
      for (let round = 0; round < rounds; round++) {
        const begun = performance.now()
        await orvanta.config()
        times.push(performance.now() - begun)
      }
      // With 500 rounds this takes index 250 of the sorted times. The number of rounds has to be
      // even: an odd one gives a fractional index, and the result would be NaN.
      return times.sort((a, b) => a - b)[rounds / 2] ?? Number.NaN
    }, ROUNDS)
    const upload = await page.evaluate(
      async size => {
        const { orvanta } = globalThis as unknown as { orvanta: Bridge }
        const times: number[] = []
        for (let round = 0; round < 3; round++) {
          const bytes = new Uint8Array(size)
          const begun = performance.now()
          // Nobody is signed in, so the file is refused; by then all of it has arrived.
          await orvanta.app.saveFile({ bytes }).catch(() => undefined)
          times.push(performance.now() - begun)
        }
        return Math.min(...times)
      },
      MEBIBYTES * 2 ** 20,
    )
    return [
      { name: 'bridge round trip (median)', value: trip, unit: 'ms', limit: 2 },
      { name: `${MEBIBYTES} MiB through the bridge`, value: upload, unit: 'ms', limit: 1000 },
    ]
  } finally {
    await application.close()
  }
}
