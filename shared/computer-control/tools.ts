// What the assistant may ask this computer for, and how much each step needs of the person.

/** Only look. */
export const COMPUTER_CONTROL_OBSERVE_TOOLS = [
  'desktop_status',
  'desktop_apps_list',
  'desktop_windows_list',
  'desktop_read',
  'desktop_find',
] as const

export const COMPUTER_CONTROL_ACT_TOOLS = [
  'desktop_app_launch',
  'desktop_app_focus',
  'desktop_click',
  'desktop_type',
  'desktop_key',
  'desktop_open_url',
  'desktop_screenshot',
] as const

/** "desktop_run" needs a command that the person has enabled. */
export const COMPUTER_CONTROL_FULL_ACCESS_TOOLS = ['desktop_file_handoff', 'desktop_run'] as const

const tools = [
  ...COMPUTER_CONTROL_OBSERVE_TOOLS,
  ...COMPUTER_CONTROL_ACT_TOOLS,
  ...COMPUTER_CONTROL_FULL_ACCESS_TOOLS,
] as const

export type ComputerControlTool = (typeof tools)[number]
export type ComputerControlScope = 'observe' | 'act'

const isOneOf = (list: readonly string[], value: unknown): boolean => list.some(one => one === value)

export const isComputerControlTool = (value: unknown): value is ComputerControlTool => isOneOf(tools, value)

/** Whatever is not only looking, a picture that leaves this computer included, needs the mode "act". */
export const toolScope = (tool: ComputerControlTool): ComputerControlScope =>
  isOneOf(COMPUTER_CONTROL_OBSERVE_TOOLS, tool) ? 'observe' : 'act'

/** "none": nobody is asked. "app": once for a chat, if the person likes. "always": each time. */
export const toolConsent = (tool: ComputerControlTool): 'none' | 'app' | 'always' => {
  switch (tool) {
    case 'desktop_status':
    case 'desktop_apps_list':
      return 'none'
    case 'desktop_open_url':
    case 'desktop_screenshot':
    case 'desktop_file_handoff':
    case 'desktop_run':
      return 'always'
    default:
      return 'app'
  }
}

const modes = ['off', 'observe', 'act'] as const
export type ComputerControlMode = (typeof modes)[number]

export const normalizeComputerControlMode = (value: unknown): ComputerControlMode | null =>
  modes.find(mode => mode === value) ?? null

const decisions = ['allow_chat', 'allow_once', 'deny'] as const
export type ConsentDecision = (typeof decisions)[number]

export const normalizeConsentDecision = (value: unknown): ConsentDecision | null =>
  decisions.find(decision => decision === value) ?? null

export type ComputerControlPlatform = 'darwin' | 'win32' | 'linux'

/** The service's name of the system that the platform layer names. */
export const computerControlPlatform = (os: string): ComputerControlPlatform =>
  os === 'macos' ? 'darwin' : os === 'windows' ? 'win32' : 'linux'
