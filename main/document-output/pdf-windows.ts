/*
 * Opens a window for a PDF and remembers the session it was made for. Each change that the broker
 * reports compares these notes with the active session and closes the windows that no longer
 * match.
 */
import type { PdfWindow, Windows } from '../../platform/index.ts'
import type { LiveWindow } from '../core/index.ts'
import { type DesktopSession, documentOutputScope } from '../identity/index.ts'
import type { SessionParts } from '../session/index.ts'

/** The windows that show documents. None outlives the session it was opened for. */
export class PdfWindows {
  private readonly open = new Map<PdfWindow, { session: DesktopSession; generation: number }>()

  constructor(
    private readonly broker: SessionParts['broker'],
    private readonly windows: Pick<Windows, 'showPdf'>,
    private readonly liveWindow: LiveWindow,
  ) {
    broker.observe(active => this.closeOthers(active))
  }

  async show(
    pdf: { title: string; bytes: Uint8Array },
    session: DesktopSession,
    assertCurrent: () => void,
  ): Promise<void> {
    // Taken before the wait, so the window is tied to the session state in which its opening
    // began.
    const { generation } = this.broker
    const window = await this.windows.showPdf(pdf, this.liveWindow() ?? undefined)
    if (window.destroyed) throw new Error('The PDF window was closed.')
    // Noted before the last check, so that the window is tracked from the moment it is known to be
    // open.
    this.open.set(window, { session, generation })
    window.onClosed(() => this.open.delete(window))
    try {
      assertCurrent()
    } catch (failure) {
      // The session or view changed while the window opened, so the document must not stay
      // visible.
      window.close()
      throw failure
    }
  }

  private closeOthers(active: DesktopSession | null): void {
    const scope = active && documentOutputScope(active)
    // A new generation closes a window even when the same user is active again. Removing the
    // current entry during the loop is harmless for a Map.
    for (const [window, { session, generation }] of this.open)
      if (generation !== this.broker.generation || documentOutputScope(session) !== scope) window.close()
  }
}
