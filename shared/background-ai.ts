// What the assistant may do while no window is open, as the screens see it.

export interface BackgroundAiPreferences {
  enabled: boolean
  paused: boolean
  launchAtLogin: boolean
}

/** Typed into a notification, and not known to have arrived. */
export interface UnsentAnswer {
  /** Names the notification. */
  id: string
  chatId: number
  text: string
}

export interface BackgroundAiStatus extends BackgroundAiPreferences {
  /** Somebody is signed in, whether or not they may use the assistant. */
  signedIn: boolean
  active: boolean
  state: 'signed-out' | 'off' | 'connecting' | 'active' | 'paused' | 'offline'
  launchAtLoginSupported: boolean
  pendingClarifications: number
  /** They wait in the message fields of their chats. */
  unsentAnswers: UnsentAnswer[]
  /** What the user should know of the last change or exchange. */
  message?: string
}
