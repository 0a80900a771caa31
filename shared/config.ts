// What the main process knows of this build and its environment, as the screens receive it.

export type AuthProvider = 'erpnext' | 'vyn' | 'qr' | 'google' | 'apple'
export type AuthProviderAvailability = Record<AuthProvider, boolean>
export type ReleaseChannel = 'development' | 'beta' | 'stable'

export interface DesktopConfig {
  environment: string
  vynUrl: string
  vynApiUrl: string
  authProviders: AuthProviderAvailability
  releaseChannel: ReleaseChannel
  version: string
  isMas: boolean
  accountCreationOffered: boolean
}

/** The Mac App Store build has no voice conversations. */
export const supportsVoiceConversations = (isMas: boolean | undefined): boolean => isMas !== true
