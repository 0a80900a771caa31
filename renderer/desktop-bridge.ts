import type { OrvantaBridge } from '../bridge/index.ts'

declare global {
  interface Window {
    readonly orvanta?: OrvantaBridge
  }
}

/** The only way to the main process; null when the page was opened without it. */
export const desktopBridge = (): OrvantaBridge | null => window.orvanta ?? null

/** Answers for the assistant's service when the page was opened without it. */
export const noVynAi = () => Promise.reject(new Error('Vyn AI is unavailable right now.'))
