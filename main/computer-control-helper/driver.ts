import type {
  AllowedApp,
  DesktopWindow,
  FoundElement,
  Picture,
  ReadLimits,
  ReadWindow,
  RunningApp,
} from '../../shared/computer-control/index.ts'
import type { HelperProbe } from './protocol.ts'

export interface ProgramEnd {
  /** Null after a kill. */
  code: number | null
  stdout: string
  stderr: string
  timedOut: boolean
}

export type Exec = (
  file: string,
  args: readonly string[],
  options: { timeoutMs: number; stdin?: string },
) => Promise<ProgramEnd>

export interface DriverTools {
  /** The only way to start programs: what it starts can be stopped. */
  exec: Exec
  /** The folder of what the driver runs. */
  resources: string
  /** Looked at before every step that shows or changes something. */
  signal: AbortSignal
}

/** One system's way to other programs. Its summaries may carry texts of the screen. */
export interface ComputerControlDriver {
  probe(tools: DriverTools): Promise<HelperProbe>
  apps(tools: DriverTools): Promise<RunningApp[]>
  windows(tools: DriverTools, app: AllowedApp): Promise<DesktopWindow[]>
  read(
    tools: DriverTools,
    app: AllowedApp,
    options: ReadLimits & { windowId: string | null },
  ): Promise<ReadWindow<FoundElement>>
  launch(tools: DriverTools, app: AllowedApp, file: string | null): Promise<string>
  focus(tools: DriverTools, app: AllowedApp, windowId: string | null): Promise<string>
  click(tools: DriverTools, app: AllowedApp, locator: unknown): Promise<string>
  type(tools: DriverTools, app: AllowedApp, locator: unknown, text: string, replace: boolean): Promise<string>
  key(tools: DriverTools, app: AllowedApp, key: string): Promise<string>
  capture(tools: DriverTools, windowId: string | null, longestSide: number): Promise<Picture>
}
