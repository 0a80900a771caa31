/*
 * Keeps the shortcut preferences as a single JSON record, so an account that saves replaces what
 * another had saved. Loading throws when the file can't be read, but gives null when there is no
 * content or the record doesn't pass the checks; the service then falls back to its defaults.
 */
import { fields, parseJson } from '../../../shared/plain-checks.ts'
import type { VoiceShortcutPreferences } from '../../../shared/voice.ts'
import type { StateFile } from '../../core/index.ts'
import { normalizeVoiceAccelerator } from './accelerator.ts'

/** The preferences of the account that saved last. */
export interface VoiceShortcutData {
  version: 1
  /** The digest of that account. */
  scope: string
  preferences: VoiceShortcutPreferences
}

/**
 * Takes the record whole or not at all. The accelerator is normalized again, so a stored 'ctrl+k'
 * comes back as 'Control+K', while one that no longer passes discards the entire record.
 */
const readShortcutData = (value: unknown): VoiceShortcutData | null => {
  const { version, scope, preferences } = fields(value)
  const { enabled, accelerator } = fields(preferences)
  const keys = normalizeVoiceAccelerator(accelerator)
  // Matches the form of a SHA-256 digest in lowercase hex, which is how the service writes the
  // scope.
  const isDigest = typeof scope === 'string' && /^[0-9a-f]{64}$/.test(scope)
  if (version !== 1 || !isDigest || typeof enabled !== 'boolean' || keys === null) return null
  return { version, scope, preferences: { enabled, accelerator: keys } }
}

export class VoiceShortcutStore {
  constructor(private readonly file: StateFile) {}

  /** Null when nothing usable is stored. */
  async load(): Promise<VoiceShortcutData | null> {
    const stored = await this.file.read()
    if (stored.kind === 'unreadable') throw new Error(`The voice shortcut could not be read (${stored.reason}).`)
    return stored.kind === 'content' ? readShortcutData(parseJson(stored.text)) : null
  }

  save(data: VoiceShortcutData): Promise<void> {
    return this.file.exclusive(() => this.file.replace(JSON.stringify(data)))
  }
}
