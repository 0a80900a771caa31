/*
 * Keeps an application that lies in a single file up to date. A check reads the channel's feed and
 * remembers a newer release, a download puts its package into a folder among the user's data, and
 * an install copies it over the program file. Each step relies on what the one before left in the
 * fields, so a download without an offer and an install without a download throw. An install
 * happens either on request, before quitting, or in finish, at the end of the process, which also
 * starts the new version if that was asked for.
 */
import { spawn } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { access, constants, mkdir, realpath, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { errorText } from '../../../shared/failures.ts'
import type { DownloadProgress, Facts, Network, ReleaseFeed, UpdateClient } from '../../index.ts'
import type { Report } from '../../quit-order.ts'
import { isPublished, placePublished } from './published-file.ts'
import type { PublishedRelease } from './release-feed.ts'

const FEED_TIMEOUT = 30_000
const LONGEST_FEED = 1024 * 1024
const PROGRESS_INTERVAL = 100

/** What an installed build knows of itself. */
export interface Installation {
  /** The one file that holds the application; a newer release takes its place. */
  packageFile: string
  /** The address of the folder that holds the feeds and the packages. */
  feed: string
  /** The maker's public key. */
  key: string
}

interface PackageUpdatesOptions {
  /**
   * Undefined for a build that is not installed: a check then throws, while finish finds nothing
   * to do.
   */
  installation: Installation | undefined
  facts: Pick<Facts, 'version' | 'userData' | 'arguments' | 'environment'>
  network: Pick<Network, 'fetch'>
  quit(): void
  report: Report
}

const unreachable = (cause: unknown) =>
  new Error('The update server could not be reached. Check your connection and try again.', { cause })

const fetchFrom = async (network: Pick<Network, 'fetch'>, url: string, signal: AbortSignal): Promise<Response> => {
  let response: Response
  try {
    if (!url.startsWith('https://')) throw new Error('Releases come by https only.')
    // A redirect counts as a failure, so the https rule above also holds for the address that
    // really answers.
    response = await network.fetch(url, { signal, redirect: 'error' })
  } catch (cause) {
    throw unreachable(cause)
  }
  if (response.ok) return response
  await response.body?.cancel()
  throw new Error(`The update server could not answer (${response.status}).`)
}

/** The connection may also end halfway. */
async function* piecesOf(response: Response): AsyncIterable<Uint8Array> {
  try {
    yield* response.body ?? []
  } catch (cause) {
    throw unreachable(cause)
  }
}

const feedText = async (response: Response): Promise<string> => {
  const decoder = new TextDecoder()
  let text = ''
  for await (const piece of piecesOf(response)) {
    // A character may be split between two pieces. The decoder keeps its first bytes for the next
    // call, and the last decode after the loop gives out what is left.
    text += decoder.decode(piece, { stream: true })
    // Measured while the text arrives, so a feed without end is stopped early and does not fill
    // the memory.
    if (text.length > LONGEST_FEED) throw new Error('The list of Orvanta releases is longer than any can be.')
  }
  return text + decoder.decode()
}

/** Updates a build that lies in a single file. */
export class PackageUpdates implements UpdateClient {
  private offered: PublishedRelease | null = null
  private downloaded: PublishedRelease | null = null
  /**
   * Null means no new start; an empty list means a start without arguments.
   */
  private restart: readonly string[] | null = null

  constructor(private readonly options: PackageUpdatesOptions) {}

  async check(channel: ReleaseFeed) {
    const { feed, key } = this.installation
    const response = await fetchFrom(this.options.network, `${feed}/${channel}.json`, AbortSignal.timeout(FEED_TIMEOUT))
    const text = await feedText(response)
    // Its libraries would otherwise be read at every start.
    const { isNewer, readFeed } = await import('./release-feed.ts')
    const release = readFeed(text, key)
    const newer = isNewer(release.version, this.options.facts.version, channel)
    this.offered = newer ? release : null
    // The folder goes only while no download waits to be installed, because finish would still
    // need that file. Packages left by an earlier run are cleared here too.
    if (!newer && !this.downloaded) await rm(this.folder, { recursive: true, force: true })
    return { release, newer }
  }

  async download({ signal, onProgress }: Parameters<UpdateClient['download']>[0]) {
    // Taken once at the beginning, as another check may change the offer while the download runs.
    const release = this.offered
    if (!release) throw new Error('There is no newer release to download.')
    const kept = this.pathOf(release)
    if (!(await isPublished(kept, release.package))) {
      await mkdir(this.folder, { recursive: true, mode: 0o700 })
      // The feed has a time limit, but a package may take long, so just the caller's signal goes
      // along.
      const response = await fetchFrom(
        this.options.network,
        `${this.installation.feed}/${release.package.name}`,
        signal,
      )
      await placePublished(this.measured(response, release.package.size, onProgress), kept, release.package)
    }
    // A package that was already there came without a look at the signal. A cancelled download
    // must not be remembered, or finish would install it.
    signal.throwIfAborted()
    const previous = this.downloaded
    this.downloaded = release
    // The same package has the same path, and removing it then would delete the file just
    // accepted.
    if (previous && this.pathOf(previous) !== kept) await rm(this.pathOf(previous), { force: true })
    return { needsElevation: !(await this.mayInstall()) }
  }

  async quitAndInstall({ silent }: { silent: boolean }): Promise<void> {
    // If this throws, the application neither quits nor plans a new start. On success the download
    // is forgotten, so finish does not install it a second time.
    await this.install()
    // A link among the arguments was for that start alone.
    this.restart = silent ? this.options.facts.arguments.filter(argument => argument.startsWith('-')) : []
    this.options.quit()
  }

  /** The last act of the process: nothing of the application runs any more, and another instance may start. */
  async finish(): Promise<void> {
    const { report } = this.options
    try {
      // A download that nobody asked to install is put in place at an ordinary quit, without a new
      // start.
      if (this.downloaded) await this.install()
      if (this.restart) await this.startAgain(this.restart)
    } catch (failure) {
      report('warn', 'The update could not be finished', { error: errorText(failure) })
    }
  }

  private get installation(): Installation {
    if (!this.options.installation) throw new Error('Updates are only available in installed builds of Orvanta.')
    return this.options.installation
  }

  private get folder(): string {
    return join(this.options.facts.userData, 'updates')
  }

  private pathOf(release: PublishedRelease): string {
    return join(this.folder, release.package.sha512)
  }

  private async mayInstall(): Promise<boolean> {
    try {
      // The folder around the program file must be writable, and behind a link it is the folder of
      // the real file. A file that is missing also ends in false.
      await access(dirname(await realpath(this.installation.packageFile)), constants.W_OK)
      return true
    } catch {
      return false
    }
  }

  /**
   * This process goes on with the old file, which lasts as long as it is open. The copy is checked once more: the kept
   * one has lain in the user's folder, for days perhaps.
   */
  private async install(): Promise<void> {
    const release = this.downloaded
    if (!release) throw new Error('No update has been downloaded.')
    if (!(await this.mayInstall()))
      throw new Error('Orvanta may not replace its own program file. Ask whoever installed it for the new version.')
    const kept = this.pathOf(release)
    await placePublished(createReadStream(kept), await realpath(this.installation.packageFile), release.package)
    // Cleared only after the copy is in place, so that a failed install can be tried again in
    // finish.
    this.downloaded = null
    await rm(kept, { force: true })
  }

  private startAgain(words: readonly string[]): Promise<void> {
    const { environment } = this.options.facts
    return new Promise((resolve, reject) => {
      // The promise settles once the new process has started, not when it ends. Detached, without
      // shared streams and no longer counted by the event loop, it can outlive this one.
      const child = spawn(this.installation.packageFile, words, {
        env: environment as NodeJS.ProcessEnv,
        stdio: 'ignore',
        detached: true,
      })
      child.once('error', reject)
      child.once('spawn', resolve)
      child.unref()
    })
  }

  private async *measured(
    response: Response,
    total: number,
    onProgress: (progress: DownloadProgress) => void,
  ): AsyncIterable<Uint8Array> {
    const begun = performance.now()
    let told = begun
    let transferred = 0
    for await (const piece of piecesOf(response)) {
      yield piece
      transferred += piece.length
      const now = performance.now()
      // Progress is told at most every 100 milliseconds, except once the total is reached, so the
      // end is not swallowed. With 3,000,000 of 12,000,000 bytes after 1,500 milliseconds it says
      // 25 percent and 2,000,000 bytes per second.
      if (now - told < PROGRESS_INTERVAL && transferred < total) continue
      told = now
      const bytesPerSecond = Math.round((transferred * 1_000) / Math.max(now - begun, 1))
      onProgress({ percent: (transferred * 100) / total, transferred, total, bytesPerSecond })
    }
  }
}
