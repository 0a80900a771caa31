// What the person opened from a notification. The main process keeps it, and hands it out once.

/** A finished document that waits for the person's view of it. */
export interface DocumentReviewTarget {
  chatId: number
  iterationId: string
}

/** A question that the assistant asked while working in the background. */
export interface BackgroundAiNavigation {
  clarificationId: string
  chatId: number
  messageId: number
}

/** A press of the global voice shortcut that nobody has answered yet. */
export interface PendingVoiceShortcut {
  requestId: string
  /** Milliseconds since the epoch. */
  expiresAt: number
}
