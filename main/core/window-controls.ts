import { type LiveWindow, noInput, type Requests } from './requests.ts'

/** The buttons of the title bar that the screens draw. Closing first lets go of the sign-ins that wait for a phone. */
export const registerWindowControls = (
  requests: Requests,
  liveWindow: LiveWindow,
  cancelWaitingSignIns: () => Promise<void>,
): void => {
  requests.handle('windowMinimize', noInput, () => liveWindow()?.minimize())
  requests.handle('windowMaximize', noInput, () => {
    const window = liveWindow()
    if (window?.state.maximized) window.restore()
    else window?.maximize()
  })
  requests.handle('windowClose', noInput, () => {
    // The service forgets them by itself; a failure to tell it must not keep the window open.
    cancelWaitingSignIns().catch(() => {})
    liveWindow()?.close()
  })
}
