import { SiteError, siteInvalid } from '../contract.ts'
import { deviceFault, inSeconds, isRecord, timeText } from '../secrets.ts'
import type { World } from '../world.ts'
import type { Device, Devices } from './devices.ts'

const ASSERTION_SECONDS = 5 * 60

interface SessionCall {
  args: Record<string, unknown>
  device: Device
}

interface SessionMethod {
  http: 'GET' | 'POST'
  run(call: SessionCall): unknown
}

/** The id that the installation gave itself, from a sound description of it. */
export const readDeviceId = (args: Record<string, unknown>): string => {
  const { device } = args
  const fault = deviceFault(device, 'app')
  if (fault !== null || !isRecord(device)) throw siteInvalid(fault ?? '')
  if (device.app !== 'orvanta-desktop') throw siteInvalid('This application cannot be registered.')
  return String(device.device_uuid)
}

const bootstrapOf = (world: World, device: Device) => {
  const account = world.account(device.person, 'erpnext')
  return {
    user: { id: account.email, email: account.email, fullName: account.fullName },
    companies: account.companies.map(({ name, currency, abbr }) => ({ name, currency, abbr })),
    warehouses: account.companies.flatMap(company =>
      company.locations
        .filter(location => account.locationIds.includes(location.id))
        .map(location => ({ name: location.name, company: company.name })),
    ),
    roles: account.roles,
    permissions: account.permissions,
    permission_projection_version: 5,
    currency: account.companies[0]?.currency ?? '',
    app_logo: null,
  }
}

export const grantOf = (world: World, device: Device) => ({
  ...bootstrapOf(world, device),
  site_url: device.siteUrl,
  token: device.token,
  token_type: 'Bearer',
  device_id: device.id,
  device_record: device.record,
  expires_at: timeText(device.expires),
})

/** What a signed-in device does with its own session. */
export const sessionMethods = (world: World, devices: Devices): Record<string, SessionMethod> => ({
  'orvanta.desktop_api.bootstrap': { http: 'GET', run: ({ device }) => bootstrapOf(world, device) },

  'orvanta.desktop_api.refresh_device_session': {
    http: 'POST',
    run({ args, device }) {
      if (readDeviceId(args) !== device.id) throw new SiteError(401, 'AuthenticationError', 'This is another device')
      return grantOf(world, devices.renew(device))
    },
  },

  'orvanta.desktop_api.revoke_device': {
    http: 'POST',
    run({ args, device }) {
      if (args.device_id !== device.record && args.device_id !== device.id) throw siteInvalid('No such device')
      devices.revoke(device)
      return { revoked: true }
    },
  },

  'orvanta.desktop_api.create_vyn_ai_exchange': {
    http: 'POST',
    run({ device }) {
      const expires = inSeconds(ASSERTION_SECONDS)
      const { person, id, siteUrl } = device
      const assertion = world.issueAssertion({ email: person.email, deviceUuid: id, siteUrl, expires })
      return { assertion, expires_at: timeText(expires) }
    },
  },
})
