// The values that belong to a build of Orvanta rather than to its code: addresses, names, identifiers.
// The addresses lie under ".test", a domain that no network resolves, until a build names its own services.

export const settings = {
  /** The Vyn POS site: an origin without a path. */
  vynSite: 'https://pos.vyn.test',
  /** Where the mobile API begins, below the site. */
  vynApiPath: '/mobile-app/v1',
  /** Each enterprise workspace is one label below this domain. */
  enterpriseDomain: 'enterprise.vyn.test',
  /** What the workspace's server module writes before every device token. */
  deviceTokenPrefix: 'ovd_',
  /** The folder of the speech models: their manifest and their archives. */
  voiceModels: 'https://pos.vyn.test/download/models',
  /** The folder of this build's releases: one feed file for each channel, and the packages. */
  updateFeed: 'https://pos.vyn.test/orvanta-updates',
  /** The public half of the Ed25519 key that signs releases (SPKI, base64). A build without one takes no updates. */
  updateKey: '',
  /** Names the variable by which a package tells the application the file that it was started from. */
  packageVariable: 'ORVANTA_PACKAGE',
  /** The identifier under which Windows files the application's notifications. */
  windowsApplicationId: 'test.vyn.orvanta.desktop',
  /** The servers through which the avatar's video comes lie at or below this domain. */
  avatarRelayDomain: 'relay.vyn.test',
  helpCenter: 'https://help.vyn.test/orvanta',
  makerSite: 'https://www.vyn.test',
  makerName: 'Vyn',
  /** Names the variable that, in a development run, holds the address of a server for the screens. */
  screensVariable: 'ORVANTA_SCREENS_URL',
} as const
