/*
 * Lists the commands that `desktop_run` may name and finds them by id or by platform. An entry
 * only declares; its argument types are checked and its work is done in the desktop tools, so a
 * new entry needs a branch there too.
 */
import type { ComputerControlCommand, ComputerControlPlatform } from '../../../shared/computer-control/index.ts'

const everywhere = ['darwin', 'win32', 'linux'] as const

/** All that `desktop_run` can do. The person enables each by itself. */
export const computerControlCommands: readonly ComputerControlCommand[] = [
  {
    id: 'os.open_with_default_app',
    label: 'Open a hand-off file with its default app',
    description:
      'Opens a file from the Orvanta hand-off folder with whatever app the computer uses for that file type.',
    arguments: { file_name: 'string' },
    platforms: everywhere,
  },
  {
    id: 'os.reveal_in_file_manager',
    label: 'Show a hand-off file in Finder or Explorer',
    description: 'Reveals a file from the Orvanta hand-off folder in the file manager.',
    arguments: { file_name: 'string' },
    platforms: everywhere,
  },
]

/**
 * Undefined for an unknown id, which callers must refuse.
 */
export const findCommand = (id: string): ComputerControlCommand | undefined =>
  computerControlCommands.find(command => command.id === id)

/**
 * Answers a new array, so changing it leaves the list as it is.
 */
export const commandsFor = (platform: ComputerControlPlatform): ComputerControlCommand[] =>
  computerControlCommands.filter(({ platforms }) => platforms.includes(platform))
