import { errorText } from '../../shared/failures.ts'
import type { DownloadProgress, Facts, Release, UpdateClient } from '../index.ts'
import type { Report } from '../quit-order.ts'

/** The releases as the feed tells of them and as the network delivers them, until a test changes them. */
interface UpdateScript {
  /** None newer than the running version when null. */
  release: Release | null
  needsElevation: boolean
  /** What a step does before it succeeds: wait, fail, report progress. */
  onCheck(): void | Promise<void>
  onDownload(progress: (progress: DownloadProgress) => void): void | Promise<void>
  onInstall(): void | Promise<void>
}

export interface MemoryUpdates extends UpdateClient {
  readonly script: UpdateScript
  /** Every step that was asked for, the oldest first. */
  readonly steps: string[]
  /** The version that the next start would run. */
  readonly installed: string
  /** Whether a new start followed the end. */
  readonly restarted: boolean
}

export class ScriptedUpdates implements MemoryUpdates {
  readonly script: UpdateScript = {
    release: null,
    needsElevation: false,
    onCheck: () => undefined,
    onDownload: () => undefined,
    onInstall: () => undefined,
  }
  readonly steps: string[] = []
  installed: string
  restarted = false
  private downloaded: string | null = null
  private restart = false

  constructor(
    private readonly facts: Pick<Facts, 'version'>,
    private readonly quit: () => void,
    private readonly report: Report = () => undefined,
  ) {
    this.installed = facts.version
  }

  async check(feed: string) {
    this.steps.push(`check ${feed}`)
    await this.script.onCheck()
    const { release } = this.script
    return { release: release ?? { version: this.facts.version }, newer: release !== null }
  }

  async download({ signal, onProgress }: Parameters<UpdateClient['download']>[0]) {
    const { release, needsElevation } = this.script
    if (!release) throw new Error('There is no newer release to download.')
    this.steps.push(`download ${release.version}`)
    const stopped = new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
    })
    await Promise.race([stopped, this.script.onDownload(onProgress)])
    this.downloaded = release.version
    return { needsElevation }
  }

  async quitAndInstall({ silent }: { silent: boolean }) {
    this.steps.push(silent ? 'install silently' : 'install')
    await this.install()
    this.restart = true
    this.quit()
  }

  async finish(): Promise<void> {
    try {
      if (this.downloaded) await this.install()
      this.restarted = this.restart
    } catch (failure) {
      this.report('warn', 'The update could not be finished', { error: errorText(failure) })
    }
  }

  private async install(): Promise<void> {
    if (!this.downloaded) throw new Error('No update has been downloaded.')
    await this.script.onInstall()
    this.installed = this.downloaded
    this.downloaded = null
  }
}
