/*
 * Keeps the alert settings of one account in a JSON file, together with the scope that says whose
 * they are. load checks only their form; comparing the scope with the current account is left to
 * the caller.
 */
import type { ApprovalAlertSettings } from '../../../shared/approvals.ts'
import { fields, parseJson } from '../../../shared/checks.ts'
import type { StateFile } from '../../core/index.ts'

interface ApprovalPreferences extends ApprovalAlertSettings {
  scope: string
}

/** The settings of the account that saved last. */
export class ApprovalPreferencesStore {
  constructor(private readonly file: StateFile) {}

  /** Null when nothing usable is stored. */
  async load(): Promise<ApprovalPreferences | null> {
    const stored = await this.file.read()
    // Kept apart from null: a file that can't be read isn't the same as no settings.
    if (stored.kind === 'unreadable') throw new Error(`The approval settings could not be read (${stored.reason}).`)
    const { scope, enabled, automaticSpokenPrompts } = fields(stored.kind === 'content' ? parseJson(stored.text) : null)
    if (typeof scope !== 'string' || !/^[0-9a-f]{64}$/.test(scope) || typeof enabled !== 'boolean') return null
    // Anything but a stored true counts as no.
    return { scope, enabled, automaticSpokenPrompts: automaticSpokenPrompts === true }
  }

  save({ scope, enabled, automaticSpokenPrompts }: ApprovalPreferences): Promise<void> {
    return this.file.exclusive(() => this.file.replace(JSON.stringify({ scope, enabled, automaticSpokenPrompts })))
  }
}
