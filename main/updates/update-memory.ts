import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { fields } from '../../shared/checks.ts'
import { errorText, type Log } from '../core/index.ts'

/** pendingVersion waits to be installed, pendingAttempts counts its silent installs, givenUpVersion gets no more. */
type UpdateMemoryKey = 'pendingVersion' | 'pendingAttempts' | 'givenUpVersion'

/** What outlives a start. It never fails its callers. */
export interface UpdateMemory {
  get(key: UpdateMemoryKey): string | undefined
  set(key: UpdateMemoryKey, value: string): void
  delete(key: UpdateMemoryKey): void
}

export class VolatileUpdateMemory implements UpdateMemory {
  private readonly entries = new Map<UpdateMemoryKey, string>()

  get(key: UpdateMemoryKey): string | undefined {
    return this.entries.get(key)
  }

  set(key: UpdateMemoryKey, value: string): void {
    this.entries.set(key, value)
  }

  delete(key: UpdateMemoryKey): void {
    this.entries.delete(key)
  }
}

/** Written at once and in order: an attempt that isn't on disk when the process is replaced would not count. */
export class FileUpdateMemory implements UpdateMemory {
  private loaded: Record<string, unknown> | null = null

  constructor(
    private readonly path: string,
    private readonly log: Log,
  ) {}

  get(key: UpdateMemoryKey): string | undefined {
    const value = this.entries[key]
    return typeof value === 'string' ? value : undefined
  }

  set(key: UpdateMemoryKey, value: string): void {
    this.entries[key] = value
    this.save()
  }

  delete(key: UpdateMemoryKey): void {
    delete this.entries[key]
    this.save()
  }

  private get entries(): Record<string, unknown> {
    this.loaded ??= this.load()
    return this.loaded
  }

  private load(): Record<string, unknown> {
    try {
      return { ...fields(JSON.parse(readFileSync(this.path, 'utf8'))) }
    } catch {
      // Missing or damaged, it only costs a count: the next change writes it anew.
      return {}
    }
  }

  private save(): void {
    const beside = `${this.path}.tmp`
    try {
      mkdirSync(dirname(this.path), { recursive: true })
      rmSync(beside, { force: true })
      writeFileSync(beside, JSON.stringify(this.entries), { mode: 0o600, flush: true })
      renameSync(beside, this.path)
    } catch (failure) {
      this.log('warn', 'Orvanta could not persist updater state', { message: errorText(failure) })
    }
  }
}
