import type { Hono } from 'hono'
import { PosError, posData, posInvalid } from '../contract.ts'
import type { Person } from '../people.ts'
import { inSeconds, isUuid, newSecret, sameText } from '../secrets.ts'
import type { World } from '../world.ts'
import { readBody, readDevice, readText } from './request.ts'
import type { PosSessions } from './sessions.ts'

const MAXIMUM_ATTEMPTS = 5
const CHALLENGE_SECONDS = 10 * 60
/** How long a workspace's assertion is fresh enough for Developer Mode. */
const ADMINISTRATOR_SECONDS = 60 * 60
const CALLBACK = 'orvanta://auth/callback'

interface Challenge {
  person: Person
  deviceUuid: string
  method: string
  expires: number
  attempts: number
}

interface BrowserCode {
  person: Person
  provider: string
  deviceUuid: string
  expires: number
}

const methodsOf = (person: Person) => [
  { id: 'authenticator', target: '' },
  { id: 'email', target: person.email },
  { id: 'sms', target: '+971 4 555 0123' },
]

/** Sign-in by password with an optional second factor, by browser, and for a workspace's assistant. */
export const signInRoutes = (api: Hono, site: Hono, world: World, sessions: PosSessions): void => {
  const challenges = new Map<string, Challenge>()
  const codes = new Map<string, BrowserCode>()

  const findChallenge = (token: string): Challenge => {
    const challenge = challenges.get(token)
    if (!challenge || challenge.expires <= Date.now())
      throw new PosError(410, 'TWO_FACTOR_EXPIRED', 'This verification code has expired. Sign in again.')
    return challenge
  }

  api.post('/auth/login', async context => {
    const body = await readBody(context, 'identifier', 'password', 'device')
    const identifier = readText(body, 'identifier')
    const password = readText(body, 'password')
    const deviceUuid = readDevice(body)
    const person = world.find(identifier)
    if (!person || !sameText(password, world.options.password))
      throw new PosError(401, 'INVALID_CREDENTIALS', 'The email, username or password is incorrect.')
    if (!person.secondFactor) return context.json(posData({ tokens: sessions.open(person, deviceUuid) }))

    const token = newSecret()
    challenges.set(token, {
      person,
      deviceUuid,
      method: 'authenticator',
      expires: inSeconds(CHALLENGE_SECONDS),
      attempts: 0,
    })
    const data = {
      two_factor_required: true,
      challenge_token: token,
      method: 'authenticator',
      methods: methodsOf(person),
      expires_in: CHALLENGE_SECONDS,
    }
    return context.json(posData(data), 202)
  })

  api.post('/auth/two-factor', async context => {
    const body = await readBody(context, 'challenge_token', 'code')
    const token = readText(body, 'challenge_token')
    const challenge = findChallenge(token)
    if (readText(body, 'code') !== world.options.code) {
      challenge.attempts += 1
      if (challenge.attempts >= MAXIMUM_ATTEMPTS) challenges.delete(token)
      throw new PosError(422, 'TWO_FACTOR_INVALID', 'That verification code is not correct.')
    }
    challenges.delete(token)
    return context.json(posData(sessions.open(challenge.person, challenge.deviceUuid)))
  })

  api.post('/auth/two-factor/resend', async context => {
    const body = await readBody(context, 'challenge_token', 'method')
    const token = readText(body, 'challenge_token')
    const challenge = findChallenge(token)
    const method = readText(body, 'method')
    if (!methodsOf(challenge.person).some(each => each.id === method))
      throw posInvalid({ method: ['This verification method is not available.'] })
    challenge.method = method
    challenge.expires = inSeconds(CHALLENGE_SECONDS)
    return context.json(posData({ challenge_token: token, method, expires_in: CHALLENGE_SECONDS }))
  })

  // The person is taken to have signed in at the provider already; the page only sends them back.
  site.get('/desktop-auth/:provider{google|apple}', context => {
    const { state = '', redirect_uri: back, device_uuid: deviceUuid } = context.req.query()
    if (back !== CALLBACK || !isUuid(state) || !isUuid(deviceUuid))
      return context.text('This sign-in link is not valid.', 400)
    const person = world.browserAccount
    if (!person) return context.redirect(`${CALLBACK}?${new URLSearchParams({ error: 'access_denied', state })}`)
    const code = newSecret()
    codes.set(code, { person, provider: context.req.param('provider'), deviceUuid, expires: inSeconds(120) })
    return context.redirect(`${CALLBACK}?${new URLSearchParams({ code, state })}`)
  })

  api.post('/auth/desktop/exchange', async context => {
    const body = await readBody(context, 'provider', 'code', 'device', 'redirect_uri')
    const deviceUuid = readDevice(body)
    const text = readText(body, 'code')
    const code = codes.get(text)
    codes.delete(text)
    const sound =
      code &&
      code.expires > Date.now() &&
      code.provider === body.provider &&
      code.deviceUuid === deviceUuid &&
      body.redirect_uri === CALLBACK
    if (!sound) throw new PosError(401, 'AUTHORIZATION_CODE_INVALID', 'This sign-in is no longer valid. Try again.')
    // Coming back from the provider confirms the identity as well as a password does.
    return context.json(posData({ tokens: sessions.open(code.person, deviceUuid, 'native', 600) }))
  })

  api.post('/auth/enterprise/exchange', async context => {
    const body = await readBody(context, 'assertion', 'device')
    const deviceUuid = readDevice(body)
    const assertion = world.takeAssertion(readText(body, 'assertion'))
    const person = assertion && world.find(assertion.email)
    if (assertion?.deviceUuid !== deviceUuid || !person)
      throw new PosError(401, 'ENTERPRISE_ASSERTION_INVALID', 'The workspace could not be verified.')
    return context.json(
      posData({ tokens: sessions.open(person, deviceUuid, 'enterprise', ADMINISTRATOR_SECONDS, assertion.siteUrl) }),
    )
  })

  api.post('/auth/refresh', async context => {
    const body = await readBody(context, 'refresh_token', 'device_uuid', 'app_version')
    readText(body, 'app_version')
    return context.json(posData(sessions.rotate(readText(body, 'refresh_token'), readText(body, 'device_uuid'))))
  })
}
