// Conversations by voice: a recorded voice is the microphone, and the local assistant answers aloud.

import { beforeAll, expect, it } from 'vitest'
import type { Services } from '../local-services/index.ts'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { recording } from './microphone.ts'
import { go } from './page-steps.ts'

/**
 * Holds voice conversations in one application, test after test, each starting from the state that
 * the one before has left. The first starts a conversation, the following ones change its voice,
 * ask for an avatar, wait through renewals and end it, and the last starts another and loses its
 * connection. What the user perceives is read from the page, while the number of granted sessions
 * is read from the request log of the services. Without the first test the next would have no
 * conversation to go on with.
 */
let services: Services
let application: Application

const button = (name: string) => application.page.locator(`button[aria-label="${name}"]`)
const text = () => application.page.evaluate('document.body.innerText') as Promise<string>
/**
 * innerText holds only what is rendered, so words in a hidden part of the page don't count as
 * shown.
 */
const shows = (words: string) => until(words, async () => (await text()).includes(words))
const isThere = async (selector: string) => (await application.page.$(selector)) !== null
/** What was refused while the credential was being replaced is asked for once more. */
const granted = (end: string) =>
  services.switches.requests().filter(({ path, status }) => path.endsWith(end) && status === 200)
const sessions = () => granted('/vyn-ai/voice-sessions')
const renewals = () => granted('/auth/refresh')
const pressEscape = () => application.page.keyboard.press('Escape')

beforeAll(async () => {
  services = await serve({ today: '2026-03-12' })
  // The session is renewed all the time, and no conversation may notice.
  services.switches.setLifetimes({ posAccess: 12 })
  // It speaks again while the assistant still answers.
  const microphone = await recording(services, 'How are our sales this month?', 4)
  application = await launchSignedIn(services, { microphone })
  await go(application.page, '/vyn-ai')
}, 120_000)

it('answers aloud, and falls silent when the user speaks', async () => {
  await button('Start live voice').click()
  await shows('Vyn AI is speaking')
  await shows('We sold for')
  // While it speaks it hears nothing but an interruption.
  await until('the next question', async () => (await text()).includes('Who owes us money?'))
  await application.page.locator('summary::-p-text(Connection details)').click()
  expect(await text()).toMatch(/Local interruption\s+\d+ ms/)
  // Both sides stand in the chat, which is a new one.
  const log = '[aria-label="Conversation"] [role=log], [aria-label="Conversation"]'
  expect(await application.page.$eval(log, element => element.textContent)).toContain('How are our sales this month?')
  // The test came to /vyn-ai without a chat; a number in the address shows that the conversation
  // has made one.
  expect(await application.page.evaluate('location.hash')).toMatch(/\/vyn-ai\/chats\/\d+$/)
})

it('goes on with another voice, muted as it was', async () => {
  await button('Mute microphone').click()
  const { page } = application
  await page.locator('::-p-aria([name="Conversation voice"][role="combobox"])').click()
  await page.locator('[role=option]::-p-text(Martin)').click()
  // Starting took the first session. Another voice takes a new one, so the count goes to 2.
  await until('another session', () => sessions().length === 2)
  const [first, second] = sessions().map(({ body }) => body as Record<string, unknown>)
  // The same client_call_id in both requests ties the second session to the call that was already
  // going on.
  expect(second).toMatchObject({ client_call_id: first?.client_call_id, voice_profile_id: 'martin' })
  await shows('Paused · Microphone muted')
  await button('Unmute microphone').click()
})

it('goes on without an avatar that can’t be had', async () => {
  await button('Live avatar').click()
  await shows('Avatar unavailable. Your voice conversation continues')
  expect(await isThere('[role=dialog]')).toBe(true)
  await shows('Vyn AI is speaking')
})

it('isn’t disturbed by a renewed session', async () => {
  // Renewals have been going on since the first test, so they are counted from here. With 5
  // before, the loop waits for the 6th and then for the 7th.
  const { length } = renewals()
  for (const more of [1, 2]) await until(`renewal ${more}`, () => renewals().length >= length + more)
  expect(await isThere('[aria-label="End live voice"]')).toBe(true)
  // The start, the changed voice and one more around the avatar make three. A renewal that made
  // the conversation begin again would add a fourth.
  expect(sessions()).toHaveLength(3)
})

it('is ended by Escape, after all that lies above it', async () => {
  // The first Escape takes away only the dialog, and the conversation goes on in the page. The
  // second closes the settings, a dialog of their own, and the third reaches the conversation.
  // Each effect is awaited before the next press, or two presses could meet the same layer.
  await pressEscape()
  await until('the panel in the page', async () => !(await isThere('[role=dialog]')))
  await button('Voice settings').click()
  await until('the settings', () => isThere('[role=dialog]'))
  await pressEscape()
  await until('no settings', async () => !(await isThere('[role=dialog]')))
  expect(await isThere('[aria-label="End live voice"]')).toBe(true)
  await pressEscape()
  await until('the end', () => isThere('[aria-label="Start live voice"]'))
  expect(await isThere('[aria-label="Live Vyn AI voice"]')).toBe(false)
})

it('can be taken up again after a lost connection', async () => {
  await button('Start live voice').click()
  // Waits until it listens, so that there is a live connection to break.
  await shows('I’m listening')
  services.switches.breakLiveConnections()
  await shows('Let’s reconnect')
  // The second when the microphone was just sending: the system then reports an error first.
  const reason = /The voice connection ended\.|Live voice could not connect\./
  expect(await text()).toMatch(reason)
  await application.page.locator('button::-p-text(Try again)').click()
  await shows('I’m listening')
  // The conversation must come back without the old reason still standing beside it.
  expect(await text()).not.toMatch(reason)
})
