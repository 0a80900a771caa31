import { randomUUID } from 'node:crypto'
import { SiteError } from '../contract.ts'
import type { Person } from '../people.ts'
import { inSeconds, newSecret } from '../secrets.ts'

export interface Device {
  /** The site's name of its record. */
  record: string
  /** The id the installation gave itself. */
  id: string
  siteUrl: string
  person: Person
  token: string
  expires: number
}

/** The device sessions of every workspace; a token belongs to the site that issued it. */
export class Devices {
  private readonly all = new Map<string, Device>()

  constructor(
    private readonly tokenPrefix: string,
    private readonly lifetimes: { workspaceDevice: number },
  ) {}

  /** A device that registers again keeps its record and loses its old token. */
  register(person: Person, id: string, siteUrl: string): Device {
    const known = [...this.all.values()].find(
      each => each.id === id && each.siteUrl === siteUrl && each.person === person,
    )
    const device = known ?? { record: `DEV-${randomUUID()}`, id, siteUrl, person, token: '', expires: 0 }
    this.all.set(device.record, device)
    return this.renew(device)
  }

  renew(device: Device): Device {
    device.token = this.tokenPrefix + newSecret()
    device.expires = inSeconds(this.lifetimes.workspaceDevice)
    return device
  }

  check(authorization: string | undefined, siteUrl: string): Device {
    const token = /^Bearer (\S+)$/.exec(authorization ?? '')?.[1]
    const device = [...this.all.values()].find(each => each.token === token && each.siteUrl === siteUrl)
    if (!device || device.expires <= Date.now())
      throw new SiteError(401, 'AuthenticationError', 'The device session has ended')
    return device
  }

  revoke(device: Device): void {
    this.all.delete(device.record)
  }

  end(person: Person): void {
    for (const device of this.all.values()) if (device.person === person) this.revoke(device)
  }
}
