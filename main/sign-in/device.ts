/*
 * Describes this installation to the servers, as a record sent with sign-ins and as a user agent.
 * Both take the operating system from one table, so that they agree on it.
 */
import type { Facts, Os } from '../../platform/index.ts'

export type DeviceFacts = Pick<Facts, 'os' | 'osRelease' | 'hostName' | 'version'>

/** What the servers learn of this installation, in their own spelling. */
export interface DeviceDescriptor {
  device_uuid: string
  device_name: string
  platform: 'windows' | 'macos' | 'linux' | 'web'
  app_version: string
  os_version: string
}

const platforms: Record<Os, { platform: DeviceDescriptor['platform']; label: string }> = {
  windows: { platform: 'windows', label: 'Windows' },
  macos: { platform: 'macos', label: 'macOS' },
  linux: { platform: 'linux', label: 'Linux' },
  other: { platform: 'web', label: 'Other' },
}

/**
 * Lengths are cut, not refused. The prefix takes 10 of the name's 191 characters, so 181 remain
 * for the host name. An empty release gives the system's label instead, such as "Windows".
 */
export const describeDevice = (deviceId: string, facts: DeviceFacts): DeviceDescriptor => {
  const { platform, label } = platforms[facts.os]
  return {
    device_uuid: deviceId,
    device_name: `Orvanta · ${facts.hostName}`.slice(0, 191),
    platform,
    app_version: facts.version.slice(0, 40),
    os_version: facts.osRelease.slice(0, 80) || label,
  }
}

/** The same for a workspace's server module. */
export const frappeDevice = (device: DeviceDescriptor) => ({ ...device, app: 'orvanta-desktop' })

export const vynUserAgent = ({ os, version }: DeviceFacts): string =>
  `Orvanta-Desktop/${version} (${platforms[os].label})`
