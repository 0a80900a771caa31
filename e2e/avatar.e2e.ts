// The assistant's face: another connection of the same browser plays it, and a relay of the test's own lies between.

import { beforeAll, expect, it } from 'vitest'
import { startAvatarRelay } from './avatar-relay.ts'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { recording } from './microphone.ts'
import { go } from './page-steps.ts'

let application: Application
let relay: Awaited<ReturnType<typeof startAvatarRelay>>

/**
 * Buttons are found by their accessible name, so a changed label breaks the steps below.
 */
const button = (name: string) => application.page.locator(`button[aria-label="${name}"]`)
const text = () => application.page.evaluate('document.body.innerText') as Promise<string>
/**
 * The text of the whole page is read again on every try, so words that are already there pass at
 * once.
 */
const shows = (words: string) => until(words, async () => (await text()).includes(words))

/** A picture that changes and a tone that is there when asked for, sent to whoever makes the offer. */
const play = async ({ offer, iceServers }: { offer: string; iceServers: RTCIceServer[] }) => {
  const canvas = document.createElement('canvas')
  const picture = canvas.getContext('2d')
  const peer = new RTCPeerConnection({ iceServers })
  // A captured canvas gives new frames when it is painted. Without this repeated drawing the video
  // would stand still.
  const drawing = setInterval(() => picture?.fillRect(0, 0, Math.random() * 300, 150), 50)
  const context = new AudioContext()
  const tone = context.createOscillator()
  const volume = context.createGain()
  const output = context.createMediaStreamDestination()
  // The oscillator runs from the start and is silenced here, so speaking is nothing but a change
  // of volume.
  volume.gain.value = 0
  tone.connect(volume).connect(output)
  tone.start()
  // A later evaluate call knows nothing of this closure and can reach the function only as a
  // global of the page.
  Object.assign(globalThis, {
    speakAsAvatar(duration: number) {
      volume.gain.setValueAtTime(1, context.currentTime)
      // The duration comes in milliseconds and the audio clock counts seconds: 1500 gives silence
      // 1.5 seconds from now.
      volume.gain.setValueAtTime(0, context.currentTime + duration / 1000)
    },
  })
  peer.onconnectionstatechange = () => {
    if (peer.connectionState !== 'connected' && peer.connectionState !== 'connecting') {
      clearInterval(drawing)
      peer.close()
      void context.close()
    }
  }
  // The offer is JSON in base64. It has to be set before the answer can be made.
  await peer.setRemoteDescription(JSON.parse(atob(offer)))
  for (const track of [...canvas.captureStream().getTracks(), ...output.stream.getTracks()]) peer.addTrack(track)
  await peer.setLocalDescription(await peer.createAnswer())
  // The answer is handed over once, as one string, so every ICE candidate must be in it before it
  // leaves.
  while (peer.iceGatheringState !== 'complete') await new Promise(resolve => setTimeout(resolve, 20))
  const { type, sdp } = peer.localDescription ?? {}
  return btoa(JSON.stringify({ type, sdp }))
}

beforeAll(async () => {
  relay = await startAvatarRelay()
  const services = await serve({ today: '2026-03-12' })
  const { iceServers } = relay
  // These functions use the application, which is assigned further down. That works because they
  // run only when the assistant calls them.
  services.switches.setAssistant({
    avatar: {
      iceServers,
      // The function is sent to the page as source, so it may use its argument and browser globals
      // but nothing of this module.
      answer: offer => application.page.evaluate(play, { offer, iceServers }),
      speak: duration => void application.page.evaluate(`speakAsAvatar(${duration})`),
    },
  })
  const microphone = await recording(services, 'How are our sales this month?', 8)
  const browserFlags = () => [...services.browserFlags(), relay.browserFlag]
  application = await launchSignedIn({ ...services, browserFlags }, { microphone })
  await go(application.page, '/vyn-ai')
  // Vitest runs a function returned from beforeAll after the last test.
  return () => relay.stop()
}, 120_000)

const isFree = () => until('the end of all connections', () => relay.used() === 0)

it('is seen and heard through the relay, and stops when told to', async () => {
  const { page } = application
  await button('Start live voice').click()
  await shows('I’m listening')
  await button('Live avatar').click()
  // A missing video counts as 0, and one that is there but never plays stays at 0 too.
  const isMoving = () => page.evaluate(() => (document.querySelector('video')?.currentTime ?? 0) > 0.5)
  await until('a moving picture', isMoving)
  await shows('Vyn AI is speaking')
  await page.locator('button::-p-text(Stop speaking)').click()
  await shows('I’m listening')
  expect(await page.$eval('video', video => video.paused)).toBe(true)
})

// This goes on from the voice conversation that the test before has left open, so the order of the
// tests matters.
it('is missed by nobody when the relay fails', async () => {
  relay.breakOff()
  await shows('Avatar unavailable. Your voice conversation continues')
  await isFree()
  await shows('Vyn AI is speaking')
})

it('leaves no connection behind', async () => {
  // The composer's button of the same name lies below.
  const end = () => application.page.locator('[role=dialog] button[aria-label="End live voice"]').click()
  await end()
  await button('Start live voice').click()
  await until('a picture', async () => (await application.page.$('video')) !== null)
  // Without this check the wait for zero at the end would also pass if nothing had ever gone
  // through the relay.
  expect(relay.used()).toBeGreaterThan(0)
  await end()
  await isFree()
})
