import type { Tray, TrayState } from '../../platform/index.ts'
import type { BackgroundAiStatus } from '../../shared/background-ai.ts'

interface TrayActions {
  open(): void
  setPaused(paused: boolean): void
  quit(): void
}

/** What the icon says and offers; null when nothing needs it. */
const trayOf = (
  { enabled, paused, signedIn }: BackgroundAiStatus,
  others: { approvalAlerts: boolean; voiceShortcut: boolean },
  icon: string,
  { open, setPaused, quit }: TrayActions,
): TrayState | null => {
  if (!enabled && !others.approvalAlerts && !others.voiceShortcut) return null
  let tooltip = `Orvanta — background AI${paused ? ' paused' : ''}`
  if (!enabled) tooltip = `Orvanta — ${others.approvalAlerts ? 'approval alerts' : 'voice shortcut'}`
  return {
    tooltip,
    icon,
    click: open,
    menu: [
      { label: 'Open Orvanta', click: open },
      {
        label: `${paused ? 'Resume' : 'Pause'} background AI`,
        enabled: enabled && signedIn,
        click: () => setPaused(!paused),
      },
      { type: 'separator' },
      { label: 'Quit Orvanta', click: quit },
    ],
  }
}

/** The application's one icon in the tray. */
export class TrayIcon {
  /** What is shown, to leave a menu alone that may be open. */
  private shown = 'null'

  constructor(
    private readonly tray: Tray,
    private readonly icon: string,
    private readonly actions: TrayActions,
  ) {}

  update(status: BackgroundAiStatus, others: { approvalAlerts: boolean; voiceShortcut: boolean }): void {
    this.set(trayOf(status, others, this.icon, this.actions))
  }

  remove(): void {
    this.set(null)
  }

  private set(state: TrayState | null): void {
    const next = JSON.stringify(state)
    if (next === this.shown) return
    this.shown = next
    void this.tray.set(state).then(there => {
      // Without a tray the application is reached by starting it again. A panel may come later.
      if (!there && this.shown === next) this.shown = ''
    })
  }
}
