/*
 * Turns environment variables and facts about the build into the configuration. The returned
 * reader parses the sign-in list at each call, so a bad list throws when the configuration is
 * read, not when the reader is made. The parsed availability loses its browser methods where these
 * aren't offered, and `assertAuthProviderEnabled` checks one requested method against such a
 * result.
 */
import type { Facts } from '../../platform/index.ts'
import type { AuthProvider, AuthProviderAvailability, DesktopConfig, ReleaseChannel } from '../../shared/config.ts'
import { settings } from '../../shared/settings.ts'

/** Builds the configuration anew on each call, so that every reader sees the environment as it is now. */
export type ConfigReader = () => DesktopConfig

type ConfigFacts = Pick<Facts, 'environment' | 'packaged' | 'storeBuild' | 'version'>

const authProviders: readonly AuthProvider[] = ['erpnext', 'vyn', 'qr', 'google', 'apple']
export const PASSWORD_AUTH_PROVIDERS: readonly AuthProvider[] = ['erpnext', 'vyn']
export const OAUTH_AUTH_PROVIDERS: readonly AuthProvider[] = ['google', 'apple']
export const QR_AUTH_PROVIDERS: readonly AuthProvider[] = ['qr']

/**
 * `satisfies` checks the entries against the type, while the wider element type lets `includes`
 * take any string.
 */
const releaseChannels: readonly string[] = ['development', 'beta', 'stable'] satisfies ReleaseChannel[]
const isReleaseChannel = (value: string | undefined): value is ReleaseChannel =>
  value !== undefined && releaseChannels.includes(value)

const normalizeUrl = (value: string): string => value.trim().replace(/\/+$/, '')

const parseAuthProviderAvailability = (raw: string | undefined): AuthProviderAvailability => {
  const text = raw?.trim()
  // Unset and blank mean the same here. Google and apple are on only when a list names them.
  if (!text) return { erpnext: true, vyn: true, qr: true, google: false, apple: false }
  const listed = text.split(',').map(entry => entry.trim())
  // One bad entry refuses the whole list, and an empty one is bad too: 'vyn,' splits into 'vyn'
  // and ''. Repeated names do no harm.
  if (!listed.every(entry => authProviders.some(provider => provider === entry)))
    throw new Error(
      `ORVANTA_AUTH_PROVIDERS must be a comma-separated list containing only: ${authProviders.join(', ')}.`,
    )
  return {
    erpnext: true,
    vyn: listed.includes('vyn'),
    qr: listed.includes('qr'),
    google: listed.includes('google'),
    apple: listed.includes('apple'),
  }
}

const withoutBrowserSignIn = (availability: AuthProviderAvailability): AuthProviderAvailability => ({
  ...availability,
  google: false,
  apple: false,
})

const browserSignInOffered = (facts: Pick<Facts, 'environment' | 'storeBuild'>): boolean =>
  !facts.storeBuild && facts.environment.ORVANTA_DISABLE_OAUTH !== '1'

export const effectiveReleaseChannel = (
  explicit: string | undefined,
  packaged: boolean,
  version: string,
): ReleaseChannel => {
  // An unknown explicit channel isn't an error; it falls through to the two rules below.
  if (isReleaseChannel(explicit)) return explicit
  if (!packaged) return 'development'
  // After '-beta' must come a dot or the end: '1.20.0-beta.2' is beta, but '1.20.0-beta2' is
  // stable.
  return /-beta(\.|$)/i.test(version) ? 'beta' : 'stable'
}

export const assertAuthProviderEnabled = (
  provider: unknown,
  allowed: readonly AuthProvider[],
  availability: AuthProviderAvailability,
): void => {
  // The member found is returned, not the unknown input, so the lookup below uses a key of the
  // right type.
  const known = allowed.find(member => member === provider)
  if (known === undefined) throw new Error('Unsupported authentication provider.')
  if (!availability[known]) throw new Error('This sign-in method is not enabled.')
}

export const createConfigReader =
  (facts: ConfigFacts): ConfigReader =>
  () => {
    const { environment, packaged, storeBuild, version } = facts
    const providers = parseAuthProviderAvailability(environment.ORVANTA_AUTH_PROVIDERS)
    // `||` makes an empty variable fall back to its default just as an unset one does.
    return {
      environment: environment.ORVANTA_ENV || 'development',
      vynUrl: normalizeUrl(environment.ORVANTA_VYN_URL || settings.vynSite),
      vynApiUrl: normalizeUrl(environment.ORVANTA_VYN_API_URL || `${settings.vynSite}${settings.vynApiPath}`),
      authProviders: browserSignInOffered(facts) ? providers : withoutBrowserSignIn(providers),
      releaseChannel: effectiveReleaseChannel(environment.ORVANTA_RELEASE_CHANNEL, packaged, version),
      version,
      isMas: storeBuild,
      accountCreationOffered: !storeBuild,
    }
  }
