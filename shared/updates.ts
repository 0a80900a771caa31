/** What the screens show of the application's own updates. */
export interface UpdateState {
  status: 'none' | 'checking' | 'available' | 'downloading' | 'ready' | 'error'
  manual?: boolean
  version?: string
  releaseNotes?: string
  /** 0 to 100. */
  percent?: number
  transferred?: number
  total?: number
  bytesPerSecond?: number
  error?: string
  currentVersion: string
}
