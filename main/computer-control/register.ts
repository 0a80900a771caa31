/*
 * Binds the page's computer-control requests to the service. A request has a reader that checks
 * the raw input, then a handler that receives the typed value; a reader that finds something unfit
 * throws a sentence through `have`, so the handler never runs. Handlers that widen what the
 * assistant may do await `confirmRight` before they touch the service, and a refusal there rejects
 * the request with nothing changed. Those that narrow it go straight to the service, which holds
 * the state; nothing is kept here between requests.
 */
import {
  type AllowedApp,
  type ComputerControlMode,
  isComputerControlTool,
  normalizeAllowedApp,
  normalizeComputerControlMode,
  normalizeConsentDecision,
} from '../../shared/computer-control/index.ts'
import { boundedPositiveInteger, fields, isNonBlankText } from '../../shared/plain-checks.ts'
import { fromMainWindow, noInput, type Requests } from '../core/index.ts'
import { COMMAND_ID } from './policy/policy.ts'
import type { ComputerControlRuntime } from './runtime.ts'
import { findCommand } from './tools/commands.ts'
import type { SettingsPane } from './tools/hooks.ts'

const RECENT = 50
const MOST_RECENT = 500
/**
 * Checks the shape alone: 36 hex digits or hyphens in any arrangement. Whether such a question
 * exists is for `respondConsent` to say.
 */
const CONSENT_ID = /^[0-9a-f-]{36}$/i
const panes: readonly SettingsPane[] = ['accessibility', 'automation', 'screen_recording']

/** The value, unless there is none: then the sentence. */
const have = <T>(value: T | null | undefined, sentence: string): T => {
  // Only null and undefined count as missing, so false, 0 and an empty string would pass through
  // unchanged.
  if (value === null || value === undefined) throw new Error(sentence)
  return value
}

/**
 * The order carries meaning: positions are compared to tell whether a mode gives more. From off
 * (0) to act (2) is more, from act to observe (1) is less.
 */
const rights: readonly ComputerControlMode[] = ['off', 'observe', 'act']
const modeQuestions = {
  observe: 'Let Vyn read the apps that are allowed on this computer?',
  act: 'Let Vyn read and use the apps that are allowed on this computer?',
} as const

/** All by which a running program would be taken for this one. */
const appQuestion = ({ name, bundle_id, executable }: AllowedApp): string => {
  // Absent parts are filtered out. Writer with only the bundle Org.Office reads "Writer
  // (Org.Office)"; with neither part the joined text is empty and the brackets vanish too.
  const more = [bundle_id, executable].filter(Boolean).join(', ')
  return `Let Vyn work with ${name}${more && ` (${more})`} on this computer?`
}

/**
 * What the screens may ask of computer control, each for the application's own page alone. The page lowers the rights
 * by itself; more of them are given only by the person, in a dialog that the page can't reach.
 */
export const registerComputerControlIpc = (
  requests: Requests,
  { service, auditRecent, confirmRight, openSystemSettings }: ComputerControlRuntime,
): void => {
  requests.handle('computerControlStatus', noInput, () => service.status(), fromMainWindow)
  requests.handle(
    'computerControlSetMode',
    value => have(normalizeComputerControlMode(fields(value).mode), 'That computer-control mode is not valid.'),
    async mode => {
      // Compared with the mode held now, so choosing the same mode again asks nothing.
      const isMore = rights.indexOf(mode) > rights.indexOf(service.snapshot().mode)
      // The test for off also narrows the type: `modeQuestions` has no sentence for off.
      if (mode !== 'off' && isMore) await confirmRight(modeQuestions[mode])
      return service.setMode(mode)
    },
    fromMainWindow,
  )
  requests.handle(
    'computerControlAddApp',
    value => have(normalizeAllowedApp(fields(value).app), 'That app name is not valid.'),
    async app => {
      await confirmRight(appQuestion(app))
      return service.addApp(app)
    },
    fromMainWindow,
  )
  requests.handle(
    'computerControlRemoveApp',
    value => {
      const { name } = fields(value)
      return have(isNonBlankText(name, 120) ? name : null, 'That app name is not valid.')
    },
    name => service.removeApp(name),
    fromMainWindow,
  )
  requests.handle('computerControlRunningApps', noInput, () => service.runningApps(), fromMainWindow)
  requests.handle(
    'computerControlSetCommand',
    value => {
      const { commandId, enabled } = fields(value)
      // `enabled` must be a real boolean; the text "false" is refused instead of counting as true.
      const isSound = typeof commandId === 'string' && COMMAND_ID.test(commandId) && typeof enabled === 'boolean'
      return have(isSound ? { commandId, enabled } : null, 'That command setting is not valid.')
    },
    async ({ commandId, enabled }) => {
      // Switching a command off raises no question; switching on one that `findCommand` knows
      // waits for the person first.
      if (enabled && findCommand(commandId)) await confirmRight(`Let Vyn run “${commandId}” on this computer?`)
      return service.setCommand(commandId, enabled)
    },
    fromMainWindow,
  )
  // A missing or zero limit becomes 50, and however much is asked for, no more than 500 is passed
  // on.
  requests.handle(
    'computerControlAudit',
    value => Math.min(boundedPositiveInteger(fields(value).limit) || RECENT, MOST_RECENT),
    limit => auditRecent(limit),
    fromMainWindow,
  )
  requests.handle('computerControlRevokeGrants', noInput, () => service.revokeGrants(), fromMainWindow)
  requests.handle(
    'computerControlRespondConsent',
    value => {
      const { id, decision } = fields(value)
      const given = normalizeConsentDecision(decision)
      const isSound = typeof id === 'string' && CONSENT_ID.test(id) && given !== null
      return have(isSound ? { id, decision: given } : null, 'That consent answer is not valid.')
    },
    ({ id, decision }) => {
      // False means the question was answered or ran out meanwhile; throwing lets the page say so
      // instead of showing a success.
      if (!service.respondConsent(id, decision)) throw new Error('That request is no longer waiting for an answer.')
    },
    {
      ...fromMainWindow,
      byPerson({ id, decision }) {
        // Read when the answer arrives, so the id is compared with the question open at that
        // moment and not with an earlier one.
        const { consent } = service.snapshot()
        // A question that doesn't wait any more needs no press: the answer to it fails with the reason.
        if (decision === 'deny' || consent?.id !== id) return null
        return { since: service.consentSince(), read: true }
      },
    },
  )
  requests.handle('computerControlStop', noInput, () => service.stop(), fromMainWindow)
  requests.handle(
    'computerControlRequestPermission',
    value => {
      const { permission } = fields(value)
      const asked = permission === 'accessibility' || permission === 'screen_recording' ? permission : null
      return have(asked, 'That permission is not one Orvanta asks for.')
    },
    permission => {
      // The status goes back with the reply, so the page needs no second request.
      service.requestPermission(permission)
      return service.status()
    },
    fromMainWindow,
  )
  requests.handle(
    'computerControlOpenSystemSettings',
    value =>
      have(
        panes.find(pane => pane === fields(value).pane),
        'That settings pane is not known.',
      ),
    pane => openSystemSettings(pane),
    fromMainWindow,
  )
  requests.handle(
    'computerControlRunAction',
    value => {
      // Stands in the reader, so without the developer setting neither the tool nor its arguments
      // are looked at.
      if (!service.snapshot().dev) throw new Error('The developer hook is not enabled.')
      const { tool, arguments: given } = fields(value)
      return { tool: have(isComputerControlTool(tool) ? tool : null, 'That tool is not known.'), given: fields(given) }
    },
    ({ tool, given }) => service.runLocal(tool, given),
    fromMainWindow,
  )
}
