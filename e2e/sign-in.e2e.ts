/*
 * Signs in to a running application in each way that its pages offer, and follows the session
 * through renewals, restarts, faults and sign-out. One set of services serves all the tests, while
 * each test launches an application of its own. A test first sets the switches, then acts on the
 * page, and judges by the page, by the requests that the services have recorded and by the session
 * file on disk. The waits between these steps carry the order: a restart or a look at the file
 * comes after the page or the request record has shown that the step before has happened.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it } from 'vitest'
import { desktopApiPath } from '../shared/endpoint-policy.ts'
import { type Application, launch, serve, until } from './harness.ts'
import { button, field, press, shows } from './page-steps.ts'
import { comeBack, signedInAs, signIn, signOut } from './sign-in-page.ts'

const mara = 'Mara Lindqvist'
const services = await serve()
// The services outlive a test, so lifetimes and faults set by one would otherwise reach the next.
beforeEach(() => services.switches.reset())

const start = (environment: Record<string, string> = {}) => launch({ services, environment })

const sessionFile = ({ userData }: Application): string => join(userData, 'orvanta-session.json')
/**
 * Reads the disk anew at each call, so two calls can be compared to see what a step has changed.
 * It throws where there is no file yet.
 */
const stored = (application: Application): Record<string, string> =>
  JSON.parse(readFileSync(sessionFile(application), 'utf8'))

/**
 * Compares the end of the path alone, so a short name finds a longer address. Requests that were
 * refused or are still open do not count.
 */
const answered = (path: string) =>
  services.switches.requests().filter(request => request.path.endsWith(path) && request.status === 200)

/**
 * The alert must hold exactly this sentence, apart from white space. The sentence stands in double
 * quotes within the XPath, so it may contain none itself.
 */
const says = ({ page }: Application, sentence: string) =>
  page.locator(`::-p-xpath(//*[@role="alert" and normalize-space()="${sentence}"])`).wait()

/** What the servers and the person know and no file or log may tell. */
const secrets = (): string[] => [
  services.password,
  mara,
  'mara@acme.test',
  'vyn.test',
  ...services.switches.requests().flatMap(({ headers, body }) => {
    // Object() turns a missing body into an empty object, which can be taken apart without an
    // error. The filter then drops absent tokens: an empty one would be found in every text.
    const { refresh_token: refreshToken } = Object(body)
    return [headers.authorization?.replace('Bearer ', ''), refreshToken].filter(Boolean)
  }),
]

it.each([
  ['Vyn POS', undefined, '/auth/refresh'],
  ['a Vyn Enterprise workspace', 'acme', 'refresh_device_session'],
])('stays signed in to %s until the server ends the session', async (_, workspace, renewal) => {
  // Short lifetimes make the session renew itself while the test watches. Both are set, as the row
  // decides which back end is asked.
  services.switches.setLifetimes({ posAccess: 6, workspaceDevice: 6 })
  const application = await start()
  await signIn(application, { username: 'mara', password: services.password, workspace })
  await signedInAs(application, mara)
  await until('two renewals', () => answered(renewal).length >= 2)
  // A token given out before this line may still be a short one, so one more renewal is awaited
  // before the restart.
  services.switches.setLifetimes({ posAccess: 3_600, workspaceDevice: 30 * 86_400 })
  await until('a token that lasts', () => answered(renewal).length >= 3)

  await application.restart()
  await signedInAs(application, mara)
  // Everything beside the encrypted session lands in rest, where nothing but the device's id may
  // be.
  const { encryptedSession = '', ...rest } = stored(application)
  expect(Object.keys(rest)).toEqual(['deviceId'])
  // The mask removes the bits for the file's type: 0o100600 & 0o777 leaves 0o600, readable and
  // writable by the owner alone.
  expect(statSync(sessionFile(application)).mode & 0o777).toBe(0o600)
  // latin1 makes one character of each byte, so a secret in plain ASCII would be found wherever it
  // lies among the encrypted bytes.
  const readable = Buffer.from(encryptedSession, 'base64').toString('latin1')
  const known = secrets()
  // Four secrets are fixed, so more than six means that at least three came from requests. Without
  // this, the two searches below could pass for want of tokens to look for.
  expect(known.length).toBeGreaterThan(6)
  expect(known.filter(secret => readable.includes(secret))).toEqual([])
  const log = JSON.stringify(application.log)
  expect(known.filter(secret => log.includes(secret))).toEqual([])

  services.switches.endTokens('mara', 'all')
  const read = { method: 'GET', path: desktopApiPath('product_options'), params: {} } as const
  // The screens read as well: whoever is refused first ends the session.
  await application.onScreen((orvanta, request) => orvanta.api(request).catch(() => null), read)
  await shows(application.page, 'Your Orvanta session has expired.')
  await button(application.page, 'Sign in').wait()
  // The encrypted session is gone, while the device keeps the id it had before.
  expect(stored(application)).toEqual(rest)
})

it('stays signed in though it quits while the server is slow to renew the session', async () => {
  services.switches.setLifetimes({ posAccess: 4 })
  // The answer is held back so that the restart falls between the request and its answer.
  services.switches.fault({ path: '/auth/refresh', delay: 5_000 })
  const application = await start()
  await signIn(application, { username: 'mara', password: services.password })
  // Any request counts here, answered or not. Waiting with answered() would let the slow renewal
  // finish before the restart.
  await until('a renewal', () => services.switches.requests().some(({ path }) => path.endsWith('/auth/refresh')))
  services.switches.setLifetimes({ posAccess: 3_600 })
  await application.restart()
  await signedInAs(application, mara)
})

it('says that a start without a network keeps the session, and restores it when asked', async () => {
  const application = await start()
  await signIn(application, { username: 'mara', password: services.password })
  await signedInAs(application, mara)
  // This fault has to outlast the restart, until clearFaults takes it away.
  services.switches.fault({ path: '/bootstrap', drop: 'before', times: 0 })
  await application.restart()
  const reason = 'You are still signed in, but Orvanta could not reach your business.'
  await application.page.locator(`::-p-text(${reason})`).wait()
  await field(application.page, 'Password').wait()
  services.switches.clearFaults()
  await button(application.page, 'Try again').click()
  await signedInAs(application, mara)
})

it('says why a sign-in failed, lets the keyboard go on, and signs out cleanly', async () => {
  const application = await start()
  const { page } = application
  // The keys below go to whatever has the focus, so the test also shows that the form puts it in
  // its first field.
  await field(page, 'Email or username').wait()
  await page.keyboard.type('mara')
  await page.keyboard.press('Tab')
  await page.keyboard.type('wrong')
  await page.keyboard.press('Enter')
  await says(application, 'The email, username or password is incorrect.')

  services.switches.fault({ path: '/auth/login', drop: 'before' })
  // Relies on the focus being in the password field after the refusal: the wrong password is
  // selected and typed over.
  await press(page, 'Control+A')
  await page.keyboard.type(services.password)
  await page.keyboard.press('Enter')
  await says(application, 'Vyn could not be reached. Check your connection and try again.')

  // Nothing is typed again, so this passes only if the form has kept both entries.
  await page.keyboard.press('Enter')
  await signedInAs(application, mara)
  const { deviceId } = stored(application)
  await signOut(application, mara)
  expect(stored(application)).toEqual({ deviceId })
  await until('the end of the session at the server', () => answered('/auth/logout').length === 1)

  await application.restart()
  await button(application.page, 'Sign in').wait()
})

it('signs in with a verification code', async () => {
  const application = await start()
  const { page } = application
  await signIn(application, { username: 'ines', password: services.password })
  await field(page, 'Verification code').fill('111111')
  await page.keyboard.press('Enter')
  await says(application, 'That verification code is not correct.')
  await button(page, 'Email · i***@acme.test').click()
  await page.locator('::-p-text(A new code was sent by email.)').wait()
  await field(page, 'Verification code').fill(services.code)
  await page.keyboard.press('Enter')
  await signedInAs(application, 'Ines Okafor')
})

it('signs in through the browser', async () => {
  const application = await start({ ORVANTA_AUTH_PROVIDERS: 'vyn,google' })
  // With no account to come back with, the browser returns a refusal, and its code is what the
  // alert shows.
  services.switches.setBrowserAccount(null)
  await button(application.page, 'Sign in with Google').click()
  await comeBack(application, services)
  await says(application, 'access_denied')

  services.switches.setBrowserAccount('mara')
  await button(application.page, 'Sign in with Google').click()
  await comeBack(application, services)
  await signedInAs(application, mara)
})

it('signs in by a QR code that is approved on a phone', async () => {
  const application = await start()
  await button(application.page, 'Sign in with QR code').click()
  // The code must be on the screen before the phone's approval can belong to it.
  await application.page.locator('::-p-aria([name="Orvanta secure pairing QR code"][role="image"])').wait()
  services.switches.answerQr('approved', 'mara')
  await signedInAs(application, mara)
})

it('signs in for one run where no keyring can protect the session', async () => {
  // No bus answers at this address, so no keyring can be reached. The sign-in still works, but the
  // file gets no session and the restart asks for a new sign-in.
  const application = await start({ DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere/bus' })
  await signIn(application, { username: 'mara', password: services.password })
  await signedInAs(application, mara)
  expect(Object.keys(stored(application))).toEqual(['deviceId'])
  await application.restart()
  await button(application.page, 'Sign in').wait()
})
