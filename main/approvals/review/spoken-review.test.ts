// Spoken reviews of requests of this machine's workspace; the voice service is played.

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startRoutedServices } from '../../../local-services/routed-services.ts'
import { ScriptedReviews, SpokenReview, stateOf } from '../scripted-review.ts'
import type { ApprovalReviewCoordinator } from './coordinator.ts'

const services = await startRoutedServices()
let folder: string
let reviews: ScriptedReviews
let voice: SpokenReview
let coordinator: ApprovalReviewCoordinator

beforeEach(async () => {
  // Emptying the array in place clears the site's own log, so a test that looks for prepared
  // decisions sees only its own requests.
  services.switches.requests().length = 0
  folder = await mkdtemp(join(tmpdir(), 'orvanta-approvals-'))
  reviews = await ScriptedReviews.signIn(services, folder)
  voice = new SpokenReview(reviews)
  // The coordinator gets the played voice in place of a connection to the service. Everything else
  // is set up as for reviews on screen.
  coordinator = reviews.start({ createTransport: voice.createTransport })
})
afterEach(async () => {
  // This closes whatever a test left open, and it has to come first: only then can the clock have
  // no waits and the audio no holder.
  coordinator.sessionChanged()
  expect(reviews.clock.waits).toEqual([])
  expect(reviews.audio.current).toBeNull()
  await rm(folder, { recursive: true })
})

const phase = () => stateOf(coordinator).phase
const message = () => stateOf(coordinator).message
const until = (wanted: string) => vi.waitFor(() => expect(phase()).toBe(wanted))
const drained = (segmentId: string) => coordinator.playbackDrained(stateOf(coordinator).viewId, segmentId)

const begin = async () => {
  const { request_id, summary } = await reviews.request('expense')
  // The start is not awaited yet, because it goes on only when the service reports ready, which
  // happens two lines below. The url shows that the connection has been asked for.
  const started = coordinator.start(request_id, { mode: 'voice' })
  await vi.waitFor(() => expect(voice.socket.url).not.toBe(''))
  voice.ready()
  await started
  expect(phase()).toBe('speaking')
  return summary
}

/** The page has played the text, and the service listens for the answer. */
const listen = () => {
  // The order matters: the service is asked to listen only after the text was spoken and the page
  // reported it as played. The id returned is the one that sound must carry.
  drained(voice.speak())
  return voice.listen()
}

/** Null: until the time is over. */
const say = async (text: string | null) => {
  listen()
  // Thirty seconds of silence end the listening window.
  if (text === null) await reviews.clock.pass(30_000)
  else voice.hear(text)
}

it('reads, hears, reads back, hears the confirmation and decides', async () => {
  await begin()
  // No decision is prepared while the summary is read, so there is no digest to bind the text to.
  expect(voice.told).toMatchObject({ stage: 'summary', text: stateOf(coordinator).summary, review_digest: null })
  const listenId = listen()
  expect(message()).toBe('Listening for approve or reject and your reason.')
  // Sound is recorded by its length. The 1,920 bytes carry the current id and are sent on; the 960
  // bytes for "x" belong to no open window and are dropped.
  coordinator.sendAudio(stateOf(coordinator).viewId, listenId, new Uint8Array(1_920))
  coordinator.sendAudio(stateOf(coordinator).viewId, 'x', new Uint8Array(960))
  expect(voice.socket.sent.filter(sent => typeof sent === 'number')).toEqual([1_920])
  voice.hear('Reject it because the receipt is missing.')
  await until('confirming')
  // The reason is what follows "because". It is read back with the action, and the phrase to
  // confirm with names that action.
  expect(voice.told.text).toMatch(/Native action: Reject\. Reason: the receipt is missing\. Say confirm rejection/)
  listen()
  expect(message()).toBe('Listening for confirm rejection.')
  voice.hear('Confirm rejection.')
  await until('completed')
  // The outcome is read aloud in the same words that are on screen.
  expect(voice.told).toMatchObject({ stage: 'receipt', text: message() })
  drained(voice.speak())
  expect(message()).toBe('Native decision completed: Reject. Current state: Rejected.')
  expect(reviews.decisions()).toHaveLength(1)
  expect(voice.socket.isOpen).toBe(false)
})

it('listens only once the text was said, confirmed and played', async () => {
  await begin()
  const { segment_id, text } = voice.told
  // The page reports the end before any sound was sent. Such a report is ignored and does not
  // count later.
  drained(segment_id ?? '')
  expect(phase()).toBe('speaking')
  voice.socket.say({ type: 'playback.start', item_id: segment_id })
  voice.socket.play(480)
  voice.socket.say({ type: 'playback.done', item_id: segment_id })
  // Now the sound is sent and played, but the service has not yet said which words it spoke, so
  // nobody may listen.
  drained(segment_id ?? '')
  expect(phase()).toBe('speaking')
  // The added line break makes no difference, since white space is evened out before the texts are
  // compared. This was the last of the three conditions, so listening begins.
  voice.socket.say({ type: 'approval.spoken', segment_id, text: `${text}\n`, review_digest: null })
  expect(phase()).toBe('listening')
})

it.each<[string, () => unknown, string, string]>([
  [
    'another text was read',
    () => voice.speak(voice.told.text?.replace('Claimed amount: ', 'Claimed amount: 1')),
    'manual',
    'could not be verified',
  ],
  ['nobody says anything', () => say(null), 'manual', 'No fresh decision was confirmed'],
  ['the service never speaks', () => reviews.clock.pass(90_000), 'manual', 'could not be completed'],
  ['the service goes', () => voice.socket.breakOff(), 'manual', 'voice connection ended'],
  ['the person stops it', () => say('Stop.'), 'closed', 'Approval review canceled.'],
  [
    'the reason holds another decision',
    () => say('approve because the approval rules allow it'),
    'manual',
    'Say approve or reject',
  ],
  ['a reason is missing', () => say('Reject.'), 'manual', 'requires a reason'],
  ['the window is left', () => coordinator.invalidate(), 'closed', 'window, screen or signed-in session changed'],
  ['the microphone is taken away', () => reviews.audio.cancel(), 'closed', 'signed-in session changed'],
])('ends without a decision when %s', async (_, happens, end, text) => {
  await begin()
  await happens()
  await until(end)
  expect(message()).toContain(text)
  expect(voice.socket.isOpen).toBe(false)
  expect(reviews.decisions()).toEqual([])
  // All cases end before a decision is even prepared, so the site was not asked for a
  // confirmation.
  expect(services.switches.requests().filter(({ path }) => path.endsWith('prepare_approval'))).toEqual([])
})

it('decides nothing when the other word is confirmed', async () => {
  await begin()
  listen()
  voice.hear('approve')
  await until('confirming')
  listen()
  // Contradicting the first answer does not switch the decision to a rejection. The review ends,
  // and the person has to decide on screen.
  voice.hear('confirm rejection')
  await until('manual')
  expect(message()).toContain('The exact native decision was not confirmed.')
  expect(reviews.decisions()).toEqual([])
})

it('tells on screen how a decision ends when its voice is gone meanwhile', async () => {
  await begin()
  listen()
  voice.hear('approve')
  await until('confirming')
  listen()
  // The answer is held back, so the voice can break off while the decision is already with the
  // site.
  services.switches.fault({ path: 'orvanta.desktop_api.decide_approval', delay: 300 })
  voice.hear('confirm approval')
  await vi.waitFor(() => expect(reviews.decisions()).toHaveLength(1))
  voice.socket.breakOff()
  expect(phase()).toBe('submitting')
  // The audio is free at once and does not wait for the decision to end.
  expect(reviews.audio.current).toBeNull()
  await until('completed')
  expect(message()).toBe('Native decision completed: Approve. Current state: Approved.')
})

it('leaves changes of documents to the screen, and the voice to whoever has it', async () => {
  const { request_id } = await reviews.request('ai_action')
  // This resolves without voice.ready(), so such a request is turned away before a voice
  // connection is needed.
  await coordinator.start(request_id, { mode: 'voice' })
  expect(message()).toBe('Document changes require a complete on-screen review. Choose Review request.')
  const lease = reviews.audio.acquire('live', 'a', () => undefined)
  // The same request now rejects instead of showing its message, so whether the voice is free is
  // checked first.
  await expect(coordinator.start(request_id, { mode: 'voice' })).rejects.toThrow('Voice is already in use.')
  reviews.audio.release(lease)
})

const decideAloud = async () => {
  await begin()
  listen()
  voice.hear('approve')
  await until('confirming')
  listen()
  voice.hear('confirm approval')
  // It stops while the receipt is still to be played, so the voice is still held when the test
  // goes on.
  await until('completed')
}

it.each<[string, () => void]>([
  ['its voice goes', () => voice.socket.breakOff()],
  ['the window is left', () => coordinator.invalidate()],
  ['the person closes it', () => coordinator.dismiss(stateOf(coordinator).viewId)],
])('is over when %s while the outcome is read aloud', async (_, happens) => {
  await decideAloud()
  happens()
  // The decision is already made, so nothing is left to wait for: each event closes the review and
  // frees the audio immediately.
  expect(coordinator.isOpen).toBe(false)
  expect(reviews.audio.current).toBeNull()
})
