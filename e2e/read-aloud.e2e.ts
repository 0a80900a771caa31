// Replies heard on this computer, with the real engine: the voice is fetched, and a reply, its summary and a note sound.

import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, go } from './page-steps.ts'

/** Keeps the lengths in seconds of all that is played, and every state in which the first voice was shown. */
const listen = (page: Page) =>
  page.evaluate(() => {
    const heard: number[] = []
    const states = new Set<string>()
    Object.assign(window, { heard, states })
    const { start } = AudioBufferSourceNode.prototype
    AudioBufferSourceNode.prototype.start = function (...given) {
      if (this.context.state === 'running') heard.push(this.buffer?.duration ?? 0)
      start.apply(this, given)
    }
    new MutationObserver(() => {
      const line = document.querySelector('[aria-label="Voice models on this computer"] li small')
      if (line) states.add(line.textContent?.replace(/\d+/, 'N') ?? '')
    }).observe(document.body, { subtree: true, childList: true, characterData: true })
  })
/** The length in seconds of the first sound after a click. */
const soundOf = async (page: Page, name: string) => {
  await page.evaluate('heard.length = 0')
  await button(page, name).click()
  return until('a sound', () => page.evaluate('heard[0]') as Promise<number | undefined>)
}

it('fetches a voice, reads a reply and its summary, and plays a note', async () => {
  const services = await serve({ today: '2026-03-31' })
  services.switches.setAssistant({ pace: 0 })
  const application = await launchSignedIn(services)
  const { page } = application
  const chatId = await services.switches.say('mara', 'Who owes us money?')
  await go(page, `/vyn-ai/chats/${chatId}`)
  await listen(page)

  await button(page, 'Read Aloud').click()
  await page.locator('::-p-text(Download a voice in Voice settings to read replies aloud.)').wait()
  // From this machine it is there within a blink, too soon for a busy page to tell of it.
  services.switches.fault({ path: '*/voice-clara.tar.bz2', delay: 1_000 })
  await button(page, 'Download the Clara voice').click()
  // Unpacking takes seconds, and many of them on a busy machine.
  await page.locator('[aria-label="Voice models on this computer"] ::-p-text(Downloaded)').setTimeout(60_000).wait()
  expect(await page.evaluate('[...states]')).toEqual(
    expect.arrayContaining(['N MB', 'Downloading N%', 'Unpacking N%', 'Downloaded']),
  )
  await page.keyboard.press('Escape')

  expect(await soundOf(page, 'Read Aloud')).toBeGreaterThan(1)
  await page.locator('::-p-text(Stop reading aloud)').click()
  await button(page, 'Read Aloud').wait()

  expect(await soundOf(page, 'Read Summary')).toBeGreaterThan(1)
  await button(page, 'Stop reading summary').click()

  // No screen makes notes: this one is kept as another build would have kept it.
  const text = 'Noted.'
  await application.onScreen(
    async ({ vynAi, voice }, { chatId, text }) => {
      const { messages } = await vynAi.messages({ chatId })
      const messageId = messages.find(({ role }) => role === 'vyn')?.id ?? 0
      await voice.speak({ utteranceId: 'note', text, saveAs: { chatId, messageId } })
    },
    { chatId, text },
  )
  await page.evaluate("location.hash = '/dashboard'")
  await page.waitForSelector('[role=log]', { hidden: true })
  await go(page, `/vyn-ai/chats/${chatId}`)
  await soundOf(page, 'Read Aloud')
  await soundOf(page, "Play Vyn AI's voice note")
  // One voice at a time.
  await button(page, 'Read Aloud').wait()
  await button(page, "Play Vyn AI's voice note").wait()
  await button(page, 'Show transcription').click()
  await page.locator(`::-p-text(${text})`).wait()
})
