import type { OrvantaBridge } from '../bridge/index.ts'

declare global {
  interface Window {
    readonly orvanta?: OrvantaBridge
  }
}

/** Null when the page was opened without it. Only for what shows then too. */
export const findDesktopBridge = (): OrvantaBridge | null => window.orvanta ?? null

/** The only way to the main process. `App` draws nothing that needs it when it isn't there. */
export const desktopBridge = (): OrvantaBridge => {
  if (!window.orvanta) throw new Error('The desktop bridge did not load.')
  return window.orvanta
}
