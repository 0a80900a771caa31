// What the assistant may do while no window is open, as the screens see it.

export interface BackgroundAiPreferences {
  enabled: boolean
  paused: boolean
  launchAtLogin: boolean
}

export interface BackgroundAiStatus extends BackgroundAiPreferences {
  /** Somebody is signed in, whether or not they may use the assistant. */
  signedIn: boolean
  active: boolean
  state: 'signed-out' | 'off' | 'connecting' | 'active' | 'paused' | 'offline'
  launchAtLoginSupported: boolean
  pendingClarifications: number
  /** What the user should know of the last change or exchange. */
  message?: string
}
