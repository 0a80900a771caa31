import {
  COMPUTER_CONTROL_ACT_TOOLS,
  COMPUTER_CONTROL_FULL_ACCESS_TOOLS,
  COMPUTER_CONTROL_OBSERVE_TOOLS,
  type ComputerControlMode,
  type ComputerControlPlatform,
  type ComputerControlTool,
} from '../../../shared/computer-control/index.ts'

interface Abilities {
  platform: ComputerControlPlatform
  mode: ComputerControlMode
  /** Clicks, typing and keys work on this computer. */
  actSupported: boolean
  /** The person has enabled at least one command. */
  commandsEnabled: boolean
}

const [handOff, run] = COMPUTER_CONTROL_FULL_ACCESS_TOOLS

/** The tools that this computer offers to the assistant. */
export const capabilitiesFor = ({ mode, actSupported, commandsEnabled }: Abilities): ComputerControlTool[] => {
  if (mode === 'off') return []
  if (mode === 'observe') return [...COMPUTER_CONTROL_OBSERVE_TOOLS]
  const acting = COMPUTER_CONTROL_ACT_TOOLS.filter(
    tool => actSupported || tool === 'desktop_open_url' || tool === 'desktop_screenshot',
  )
  return [...COMPUTER_CONTROL_OBSERVE_TOOLS, ...acting, handOff, ...(commandsEnabled ? [run] : [])]
}
