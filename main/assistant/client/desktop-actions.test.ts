import { expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

const device = 'AAAAAAAA-0000-4000-8000-000000000001'
const claim_token = 'Ab'.repeat(32)
const action = (id: number, more: object = {}) => ({
  id,
  chat_id: 7,
  device_id: device,
  tool: 'desktop_open_url',
  app: null,
  summary: 'Open the \u202eform',
  status: 'claimed',
  mode_required: 'act',
  requested_at: '2026-03-02T08:00:00Z',
  expires_at: null,
  finished_at: null,
  arguments: { url: 'https://a.test' },
  claim_token,
  ...more,
})

it('takes over the sound actions for this device, and no more than it asked for', async () => {
  const actions = [
    action(1),
    action(2, { device_id: device.replace('A', 'B') }),
    action(3, { claim_token: 'a' }),
    action(4),
    ...Array.from({ length: 1_000 }, (_, at) => action(5 + at)),
  ]
  const { vynAi, sent } = scriptedService(success({ actions }))
  const claimed = await vynAi.claimDesktopActions(posSession, device, 1_000)
  expect(claimed.actions.map(({ id }) => id)).toEqual([1, 4, 5])
  expect(claimed.actions[0]).toMatchObject({ device_id: device.toLowerCase(), summary: 'Open the form', claim_token })
  expect(sent[0]?.body).toEqual({ device_id: device, limit: 5 })
  const pending = await vynAi.pendingDesktopActions(posSession, device)
  expect(pending.actions).toHaveLength(49)
  const broken = scriptedService(success({ actions: {} })).vynAi
  await expect(broken.claimDesktopActions(posSession, device)).rejects.toMatchObject({
    message: 'Vyn returned an invalid desktop action list.',
    retrySameToken: true,
  })
})

it('posts an outcome under the token of its claim', async () => {
  const { vynAi, sent, asked } = scriptedService(success({ action: action(1) }))
  const result = { claim_token, status: 'denied', reason: 'user_declined' } as const
  expect(await vynAi.postDesktopActionResult(posSession, 1, result)).toMatchObject({ id: 1 })
  expect(asked()).toEqual(['POST /desktop-actions/1/result'])
  expect(sent[0]).toMatchObject({ body: result, headers: { 'Idempotency-Key': claim_token } })
  await expect(vynAi.postDesktopActionResult(posSession, 0, result)).rejects.toThrow('is not available')
  await expect(
    vynAi.postDesktopActionResult(posSession, 1, { ...result, claim_token: claim_token.slice(1) }),
  ).rejects.toThrow('That desktop action claim is not valid.')
  expect(sent).toHaveLength(1)
})

it('registers this computer', async () => {
  const { vynAi, asked } = scriptedService(success({ device: { id: 'other' } }), success({}))
  const registration = {
    device_id: device,
    platform: 'linux',
    app_version: '1.0.0',
    mode: 'off',
    capabilities: [],
    allow_list_summary: { apps: [], commands: [] },
  } as const
  const register = () => vynAi.registerDesktopDevice(posSession, structuredClone(registration) as never)
  expect(await register()).toEqual({ device_id: 'other' })
  expect(await register()).toEqual({ device_id: device })
  expect(asked()).toEqual(['PUT /desktop-device', 'PUT /desktop-device'])
})
