// What the main process tells the screens and the assistant's service about computer control.

import type { AllowedApp } from './apps.ts'
import type {
  ComputerControlMode,
  ComputerControlPlatform,
  ComputerControlScope,
  ComputerControlTool,
  ConsentDecision,
} from './tools.ts'

/** The person allowed one program for one chat. An "act" grant also covers "observe". */
export interface ComputerControlGrant {
  /** The digest of the account that allowed it. */
  account: string
  chat_id: number
  /** The program's key, not its name. */
  app: string
  scope: ComputerControlScope
  granted_at: string
  expires_at: string
}

export interface ComputerControlPolicy {
  version: 1
  mode: ComputerControlMode
  apps: AllowedApp[]
  commands: string[]
  grants: ComputerControlGrant[]
}

type AuditOutcome = 'requested' | 'consented' | 'executed' | 'failed' | 'denied' | 'stopped' | 'policy'

export interface AuditEntry {
  at: string
  chat_id: number | null
  action_id: number | null
  tool: string | null
  app: string | null
  outcome: AuditOutcome
  summary: string
  /** Of the result that was posted. */
  sha256?: string
  reason?: string
  flags?: string[]
}

export interface ComputerControlCommand {
  id: string
  label: string
  description: string
  arguments: Readonly<Record<string, 'string' | 'integer' | 'boolean'>>
  platforms: readonly ComputerControlPlatform[]
}

type PermissionState = 'granted' | 'denied' | 'not-determined' | 'unknown' | 'not-needed'

export interface ComputerControlPermissions {
  accessibility: PermissionState
  automation: PermissionState
  screen_recording: PermissionState
}

/** The action that runs now. */
export interface ControlSession {
  chat_id: number
  action_id: number
  tool: ComputerControlTool
  app: string | null
  summary: string
  scope: ComputerControlScope
  started_at: string
}

export interface ConsentRequest {
  id: string
  chat_id: number
  action_id: number
  tool: ComputerControlTool
  kind: ComputerControlScope | 'open_url' | 'screenshot' | 'command' | 'file'
  app: string | null
  summary: string
  detail: string | null
  /** The answer can hold for the whole chat. */
  grantable: boolean
  requested_at: string
}

export interface ConsentAnswer {
  id: string
  decision: ConsentDecision
}

/** One step as the chat shows it. */
export interface DesktopActionUpdate {
  action_id: number
  chat_id: number
  tool: string
  app: string | null
  summary: string
  status: string
  outcome: string | null
  reason: string | null
  at: string
}

export interface ComputerControlStatus {
  platform: ComputerControlPlatform
  supported: boolean
  limitation: string | null
  act_supported: boolean
  mode: ComputerControlMode
  permissions: ComputerControlPermissions
  apps: AllowedApp[]
  commands: ComputerControlCommand[]
  enabled_commands: string[]
  grants: ComputerControlGrant[]
  capabilities: ComputerControlTool[]
  session: ControlSession | null
  consent: ConsentRequest | null
  device_registered: boolean
  dev: boolean
}

/** What a step brought. */
export interface DesktopToolResult {
  ok: true
  summary: string
  screen_text?: string
  flags?: string[]
  attachment_id?: string
  data?: unknown
}

export interface DesktopToolFailure {
  ok: false
  summary: string
  code: string
}

// --- To the assistant's service ---

export interface DesktopDeviceRegistration {
  device_id: string
  platform: ComputerControlPlatform
  app_version: string
  mode: ComputerControlMode
  capabilities: ComputerControlTool[]
  allow_list_summary: { apps: string[]; commands: string[] }
}

export type DesktopActionOutcome =
  | {
      status: 'done'
      result: {
        summary: string
        screen_text: string | null
        flags: string[]
        attachment_id: string | null
        data?: unknown
      }
    }
  | { status: 'failed'; reason: string; result: { summary: string } }
  | { status: 'denied'; reason: string }

export type DesktopActionResult = { claim_token: string } & DesktopActionOutcome
