// What the main process and the helper process say to each other.

import type {
  AllowedApp,
  ComputerControlPlatform,
  DesktopWindow,
  ReadWindow,
  RunningApp,
  ScreenElement,
} from '../../shared/computer-control/index.ts'

export interface HelperProbe {
  available: boolean
  /** What is missing, for the person. */
  reason: string | null
  /** Clicks, typing and keys work on this computer. */
  actSupported: boolean
  display: string | null
  accessibility: string
}

export type HelperOperation =
  | { op: 'probe' }
  | { op: 'apps'; allowed: AllowedApp[] }
  | { op: 'windows'; app: AllowedApp }
  | {
      op: 'read'
      app: AllowedApp
      windowId: string | null
      /** Both null when everything is wanted. */
      text: string | null
      role: string | null
      limit: number | null
    }
  | { op: 'launch'; app: AllowedApp; file: string | null }
  | { op: 'focus'; app: AllowedApp; windowId: string | null }
  | { op: 'click'; app: AllowedApp; ref: string }
  | { op: 'type'; app: AllowedApp; ref: string; text: string; replace: boolean }
  | { op: 'key'; app: AllowedApp; key: string }
  /** Without a window: the whole screen. */
  | { op: 'capture'; windowId: string | null; longestSide: number }

interface Acted {
  summary: string
}

interface HelperResults {
  probe: { probe: HelperProbe }
  /** `hidden` counts the running programs that nobody allowed. */
  apps: { apps: RunningApp[]; hidden: number }
  windows: { windows: DesktopWindow[] }
  read: { read: ReadWindow<ScreenElement> }
  launch: Acted
  focus: Acted
  click: Acted
  type: Acted
  key: Acted
  /** A PNG as base64. */
  capture: { png: string; width: number; height: number }
}

export type HelperOp = keyof HelperResults
export type HelperResult = { [Op in HelperOp]: { op: Op } & HelperResults[Op] }[HelperOp]

export interface HelperContext {
  platform: ComputerControlPlatform
  /** The folder of what the drivers run. */
  resourcesPath: string
}

export type HelperRequest =
  | { id: number; type: 'run'; payload: HelperOperation; context?: HelperContext; timeoutMs: number }
  | { id: number; type: 'cancel'; target: number }
  | { id: number; type: 'ping' }

export type HelperReply =
  | { id: number; ok: true; result: HelperResult | { pong: true } }
  | { id: number; ok: false; error: string; code: string }
  /** Answers no request. */
  | { id: 0; type: 'fault'; message: string }
