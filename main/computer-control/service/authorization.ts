/*
 * Decides whether a requested tool call may go ahead, through separate checks that either return
 * or throw. Denied stands for what the person's settings or the system's permissions refuse,
 * ComputerControlFailure for what can't be done as asked. The checks keep no state: policy, helper
 * probe and hooks come in as arguments. Callers must go on with what assertSound returns, since it
 * may differ from what they gave it.
 */
import {
  type AllowedApp,
  appOf,
  type ComputerControlArguments,
  ComputerControlFailure,
  type ComputerControlPolicy,
  type ComputerControlTool,
  findAllowedApp,
  toolScope,
} from '../../../shared/computer-control/index.ts'
import type { HelperProbe } from '../../computer-control-helper/index.ts'
import { validateOpenUrl } from '../rules/open-url.ts'
import { commandsFor } from '../tools/commands.ts'
import { commandFile } from '../tools/desktop-tools.ts'
import { assertHandoffName } from '../tools/handoff-folder.ts'
import type { ComputerControlHooks } from '../tools/hooks.ts'
import { Denied } from './endings.ts'

/**
 * A tool missing here counts as needing the helper, so a new one meets the helper and
 * Accessibility checks until it is listed.
 */
const withoutHelper: readonly ComputerControlTool[] = [
  'desktop_status',
  'desktop_open_url',
  'desktop_screenshot',
  'desktop_file_handoff',
  'desktop_run',
]
const usesHelper = (tool: ComputerControlTool): boolean => !withoutHelper.includes(tool)

export const assertMode = ({ mode }: ComputerControlPolicy, tool: ComputerControlTool): void => {
  if (mode === 'off') throw new Denied('mode_forbids', 'Computer control is switched off on this computer.')
  if (toolScope(tool) === 'act' && mode !== 'act')
    throw new Denied('mode_forbids', 'This computer only lets Vyn read the screen, not act.')
}

/** Answers the program's entry on the person's list, when the action names a program. */
export const assertListed = (
  { apps, commands }: ComputerControlPolicy,
  { platform }: Pick<ComputerControlHooks, 'platform'>,
  given: ComputerControlArguments,
): AllowedApp | null => {
  const name = appOf(given)
  const allowed = name === null ? null : findAllowedApp(apps, name)
  // A null name means that the action names no program, which is no reason to refuse it.
  if (name !== null && !allowed)
    throw new Denied('app_not_allowed', `${name} is not on this computer's allow-list for Vyn.`)
  if (given.tool === 'desktop_run') {
    const { command_id: id } = given
    // Both must hold: a command enabled by the person is still refused where this platform doesn't
    // offer it.
    if (!commandsFor(platform).some(command => command.id === id) || !commands.includes(id))
      throw new Denied('command_not_allowed', 'That command is not enabled on this computer.')
  }
  return allowed
}

export const assertAble = (probe: HelperProbe | null, tool: ComputerControlTool): void => {
  // Without a probe nothing is known about the helper, so the check passes.
  if (!probe || !usesHelper(tool)) return
  if (!probe.available && tool !== 'desktop_apps_list')
    throw new ComputerControlFailure('unreachable', probe.reason ?? 'The computer-control helper is not available.')
  if (!probe.actSupported && toolScope(tool) === 'act')
    throw new ComputerControlFailure('unsupported_platform', probe.reason ?? 'Vyn cannot act on this computer yet.')
}

export const assertRights = (
  { permissions }: Pick<ComputerControlHooks, 'permissions'>,
  tool: ComputerControlTool,
): void => {
  // A permission refuses only when it reads 'denied'; other values pass.
  const { accessibility, screen_recording } = permissions()
  if (usesHelper(tool) && accessibility === 'denied')
    throw new Denied('permission_missing:accessibility', 'Orvanta does not have the Accessibility permission.')
  if (tool === 'desktop_screenshot' && screen_recording === 'denied')
    throw new Denied('permission_missing:screen_recording', 'Orvanta does not have the Screen Recording permission.')
}

/** The person is only asked about what could be done: with the address or the file as it is really meant. */
export const assertSound = (given: ComputerControlArguments): ComputerControlArguments => {
  switch (given.tool) {
    case 'desktop_open_url': {
      const checked = validateOpenUrl(given.url)
      if (!checked.ok) throw new ComputerControlFailure('blocked_url', checked.reason)
      // The question and the opening must both use this address, not the one that was given.
      return { ...given, url: checked.url }
    }
    case 'desktop_app_launch':
      if (given.file !== null) assertHandoffName(given.file)
      return given
    case 'desktop_file_handoff':
      if (given.file_name !== null) assertHandoffName(given.file_name)
      return given
    case 'desktop_run':
      // A command's arguments must yield a file name that passes the same rule as a handoff.
      assertHandoffName(commandFile(given.command_id, given.arguments))
      return given
    default:
      return given
  }
}
