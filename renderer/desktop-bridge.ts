import type { OrvantaBridge } from '../bridge/index.ts'

declare global {
  interface Window {
    readonly orvanta?: OrvantaBridge
  }
}

/** The only way to the main process; null when the page was opened without it. */
export const desktopBridge = (): OrvantaBridge | null => window.orvanta ?? null
