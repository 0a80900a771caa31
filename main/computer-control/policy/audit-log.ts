import { appendFile, mkdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AuditEntry } from '../../../shared/computer-control/index.ts'
import { isRecord, parseJson } from '../../../shared/plain-checks.ts'
import { errorText, type Log } from '../../core/index.ts'

const MAX_BYTES = 5 * 1024 * 1024
const DEFAULT_RECENT = 50
const MAX_RECENT = 500

const isEntry = (value: unknown): value is AuditEntry =>
  isRecord(value) && typeof value.at === 'string' && typeof value.outcome === 'string'

/** Everything that was asked of this computer and what became of it: one line for each, in two files of bounded size. */
export class AuditLog {
  private readonly file: string
  private readonly former: string
  private queue: Promise<void> = Promise.resolve()

  constructor(
    private readonly root: string,
    private readonly log: Log,
    private readonly maximum = MAX_BYTES,
  ) {
    this.file = join(root, 'audit.jsonl')
    this.former = join(root, 'audit.1.jsonl')
  }

  /** Never rejects. */
  append(entry: AuditEntry): Promise<void> {
    const line = `${JSON.stringify(entry)}\n`
    this.queue = this.queue.then(async () => {
      try {
        await this.write(line)
      } catch (failure) {
        this.log('error', 'Computer-control audit entry could not be written', { message: errorText(failure) })
      }
    })
    return this.queue
  }

  /** Resolves once every entry so far is in its file. */
  written(): Promise<void> {
    return this.queue
  }

  /** The newest first. */
  async recent(limit = DEFAULT_RECENT): Promise<AuditEntry[]> {
    await this.queue
    const most = Math.min(Math.max(limit, 1), MAX_RECENT)
    const entries: AuditEntry[] = []
    for (const file of [this.file, this.former]) {
      // Missing or unreadable: it tells nothing.
      const text = await readFile(file, 'utf8').catch(() => '')
      for (const line of text.split('\n').reverse()) {
        if (entries.length === most) return entries
        const entry = line === '' ? null : parseJson(line)
        if (isEntry(entry)) entries.push(entry)
      }
    }
    return entries
  }

  private async write(line: string): Promise<void> {
    await mkdir(this.root, { recursive: true })
    const size = await stat(this.file).then(
      found => found.size,
      () => 0,
    )
    if (size + Buffer.byteLength(line) > this.maximum) {
      await rm(this.former, { force: true })
      await rename(this.file, this.former).catch(() => undefined) // The entry counts more than the size.
    }
    await appendFile(this.file, line, { mode: 0o600 })
  }
}
