/*
 * Looks for a newer release, downloads it and installs it when the user asks, or silently when an
 * earlier launch left it unfinished. A check leads from the feed's answer into the download and
 * ends in a staged update, while failures of either meet in one handler. What the screens hear
 * passes through one method that also keeps it as the last state. The staged update is held apart
 * from that state, so a failed check doesn't lose it. After a stop, late answers change nothing
 * and the service can't be started again.
 */
import { join } from 'node:path'
import type { DownloadProgress, Facts, Release, Stop, UpdateClient } from '../../platform/index.ts'
import type { ReleaseChannel } from '../../shared/config.ts'
import { withoutSystemWords } from '../../shared/failures.ts'
import type { UpdateState } from '../../shared/updates.ts'
import { type Clock, errorText, type LiveWindow, type Log, noInput, type Requests, sendEvent } from '../core/index.ts'
import { PendingUpdate } from './pending-update.ts'
import { releaseNotesText } from './release-notes.ts'
import { FileUpdateMemory, VolatileUpdateMemory } from './update-memory.ts'

const MINUTE = 60_000
const FIRST_CHECK_DELAY_MS = 20_000
const FINISH_PENDING_CHECK_DELAY_MS = 3_000
const CHECK_INTERVAL_MS = 6 * 60 * MINUTE
/**
 * An unfinished update that arrives later than this is only staged, so the application doesn't
 * restart in the middle of someone's work.
 */
const FINISH_ON_LAUNCH_WINDOW_MS = 10 * MINUTE
const FINISH_RETRY_MS = 45_000

interface UpdateServices {
  client: UpdateClient
  facts: Pick<Facts, 'packaged' | 'storeBuild' | 'version' | 'userData'>
  clock: Clock
  log: Log
}

interface StagedUpdate {
  version: string
  releaseNotes?: string
}

/** Keeps an installed build up to date, and tells the screens every step of it. */
export class UpdateService {
  private readonly pending: PendingUpdate
  private last: UpdateState
  private stopped = false
  /** Waits to be installed, whatever the screens were told since. */
  private staged: StagedUpdate | null = null
  /** A check is under way, or the download that followed it. */
  private checking = false
  /** The user waits for the answer. */
  private manual = false
  /**
   * Set from the offer until the download settles. A failure makes done resolve to false, so
   * waiting for it needs no catch.
   */
  private download: { stop: AbortController; done: Promise<boolean> } | null = null
  /**
   * Set from the request until the installation fails; manual turns true if the user asks while a
   * silent one is under way.
   */
  private installing: { manual: boolean } | null = null
  /** Until then an update of an earlier launch is installed as soon as it is there; 0 for never. */
  private installOnceDownloadedUntil = 0
  private readonly timers: Partial<Record<'first' | 'periodic' | 'retry' | 'install', Stop>> = {}

  constructor(
    private readonly liveWindow: LiveWindow,
    private readonly channel: ReleaseChannel,
    private readonly services: UpdateServices,
  ) {
    // Only a packaged build from outside the store keeps its update state on disk; for the others
    // it ends with the process.
    const { facts, log } = services
    const memory =
      facts.packaged && !facts.storeBuild
        ? new FileUpdateMemory(join(facts.userData, 'orvanta-updates.json'), log)
        : new VolatileUpdateMemory()
    this.pending = new PendingUpdate(memory, facts.version, log)
    this.last = { status: 'none', currentVersion: facts.version }
  }

  registerIpc(requests: Requests): void {
    requests.handle('appCheckForUpdates', noInput, () => this.check())
    requests.handle('appUpdateState', noInput, () => this.state())
    requests.handle('appInstallUpdate', noInput, () => this.install())
  }

  start(): void {
    const { facts, log, clock } = this.services
    // The periodic timer doubles as the sign that a start has already happened.
    if (this.stopped || this.timers.periodic) return
    if (facts.storeBuild) {
      log('info', 'Orvanta updater disabled for Mac App Store build')
      return
    }
    if (!this.active) {
      log('info', 'Orvanta updater disabled for development build', { channel: this.channel })
      return
    }
    const finish = this.pending.shouldFinishPendingOnLaunch()
    // Set only when a pending version may still be tried; this one value decides about retries,
    // the silent install and forgetting a withdrawn release.
    if (finish) this.installOnceDownloadedUntil = clock.now() + FINISH_ON_LAUNCH_WINDOW_MS
    this.after('first', finish ? FINISH_PENDING_CHECK_DELAY_MS : FIRST_CHECK_DELAY_MS, () => this.check(false))
    this.checkPeriodically()
  }

  /** The application quits. What has been downloaded is still installed: the platform does that at its very end. */
  stop(): void {
    if (this.stopped) return
    // Comes before the abort, so that the failure the abort causes finds the service stopped and
    // isn't told as an error.
    this.stopped = true
    for (const stop of Object.values(this.timers)) stop()
    this.installOnceDownloadedUntil = 0
    this.download?.stop.abort()
  }

  state(): UpdateState {
    return this.last
  }

  resend(): void {
    if (!this.stopped) sendEvent(this.liveWindow, 'appUpdateStateChanged', this.last)
  }

  /** Resolves when the feed has answered; a download goes on by itself. */
  async check(manual = true): Promise<void> {
    const { client, facts, log } = this.services
    if (this.stopped || facts.storeBuild) return
    if (!this.active) {
      if (manual) {
        const error = 'Updates are only available in installed builds of Orvanta.'
        this.tell({ status: 'error', manual, error })
      }
      return
    }
    // A download counts as part of its check, so no second one can begin beside it. A user who
    // joins turns the running check into a manual one, and the last state is sent again with that
    // mark.
    if (this.checking) {
      if (manual && !this.manual) {
        this.manual = true
        this.tell({ ...this.last, manual })
      }
      return
    }
    this.checking = true
    this.manual = manual
    log('info', 'Checking for Orvanta update', { channel: this.channel, manual })
    // With an update staged, a background check stays quiet and leaves the offer to install on the
    // screen.
    if (manual || !this.staged) this.tell({ status: 'checking', manual })
    try {
      const { release, newer } = await client.check(this.channel === 'beta' ? 'beta' : 'latest')
      // The application may have quit while the feed was answering.
      if (this.stopped) return
      if (newer) this.onAvailable(release)
      else this.onNotAvailable(release)
    } catch (failure) {
      this.onFailure(failure)
    }
  }

  /** Resolves when the installation is about to begin, after the download that may have to end first. */
  async install(): Promise<void> {
    if (!this.active) return
    // False means that the download failed or the application is quitting; a failure has already
    // been told, so nothing is added here.
    if (this.download && !(await this.download.done)) return
    if (this.staged) this.apply(false)
  }

  checkOrInstall(): Promise<void> {
    // During a download this goes to check, which joins what is under way instead of queueing an
    // install.
    return this.active && this.staged && !this.download ? this.install() : this.check()
  }

  private get active(): boolean {
    const { packaged, storeBuild } = this.services.facts
    return !this.stopped && packaged && !storeBuild && this.channel !== 'development'
  }

  // --- What the feed and the download say ---

  private onAvailable(release: Release): void {
    const { version } = release
    this.cancel('retry')
    this.services.log('info', 'Orvanta update available', { version, channel: this.channel, autoDownload: true })
    // A staged version is not downloaded again. A different one goes on below, and the old one
    // stays installable until the new one has arrived.
    if (this.staged?.version === version) {
      this.showStaged(this.endCheck())
      return
    }
    const offered = { version, releaseNotes: releaseNotesText(release.releaseNotes) }
    // The check isn't ended here: its manual mark must last through the download, where the user
    // may still join.
    this.tell({ status: 'available', ...offered, manual: this.manual })
    const stop = new AbortController()
    this.download = { stop, done: this.receive(offered, stop.signal) }
  }

  private onNotAvailable({ version }: Release): void {
    const manual = this.endCheck()
    this.cancel('retry')
    // This launch meant to finish a pending version, but the feed has nothing newer than the
    // running one. Forgetting it keeps the next launch from trying again.
    if (this.installOnceDownloadedUntil > 0) {
      this.installOnceDownloadedUntil = 0
      this.pending.forget()
    }
    this.services.log('info', 'Orvanta is up to date', { version, channel: this.channel })
    if (this.staged) this.showStaged(manual)
    else this.tell({ status: 'none', manual })
  }

  /** Answers whether the update is there. */
  private async receive(offered: StagedUpdate, signal: AbortSignal): Promise<boolean> {
    try {
      const { needsElevation } = await this.services.client.download({
        signal,
        onProgress: progress => this.onProgress(offered, progress),
      })
      if (this.stopped) return false
      this.onDownloaded(offered, needsElevation)
      return true
    } catch (failure) {
      this.onFailure(failure)
      return false
    } finally {
      this.download = null
    }
  }

  private onProgress(offered: StagedUpdate, progress: DownloadProgress): void {
    if (this.stopped) return
    // Rounded first, then held within 0 and 100: 100.4 becomes 100. The taskbar wants a fraction,
    // so 50 is passed on as 0.5.
    const percent = Math.min(Math.max(Math.round(progress.percent), 0), 100)
    this.showProgress(percent / 100)
    const { transferred, total, bytesPerSecond } = progress
    const { manual } = this
    this.tell({ status: 'downloading', ...offered, manual, percent, transferred, total, bytesPerSecond })
  }

  private onDownloaded(update: StagedUpdate, needsElevation: boolean): void {
    const { clock, log } = this.services
    const { version } = update
    // Taken before the update is shown, because ending the check also clears the manual mark.
    const manual = this.endCheck()
    this.cancel('retry')
    this.showProgress(null)
    this.pending.downloaded(version)
    this.staged = update
    log('info', 'Orvanta update downloaded', { version, needsElevation })
    this.showStaged(manual)

    // Must be read before the next line closes the window. Closing it limits a launch to one
    // silent install; after a failure the next try belongs to the user or the next launch.
    const finish = clock.now() <= this.installOnceDownloadedUntil
    this.installOnceDownloadedUntil = 0
    // A given-up version is still staged and shown, just not installed by itself.
    if (!finish || this.pending.isGivenUp(version)) return
    if (needsElevation) {
      log('info', 'Orvanta update needs elevation; waiting for a quit or a person', { version })
      return
    }
    // Counted only once an install is certain to be asked for, so a wait for elevation uses up no
    // attempt. With 1 stored this writes 2, and if that install fails too, the next launch gives
    // up.
    const attempt = this.pending.countAttempt()
    log('info', 'Finishing Orvanta update staged in a previous session', { version, attempt })
    this.apply(true)
  }

  private onFailure(failure: unknown): void {
    if (this.stopped) return
    const error = errorText(withoutSystemWords(failure))
    const manual = this.endCheck()
    this.showProgress(null)
    this.services.log('warn', 'Orvanta update failed', { message: errorText(failure), manual, installing: false })
    // Asked now and again when the timer fires, because the window can close in between: a failure
    // 588 seconds after the launch arms a retry for 633, beyond the 600 allowed.
    if (this.finishing) {
      this.after('retry', FINISH_RETRY_MS, () => {
        if (this.finishing) return this.check(false)
      })
    }
    // A background failure leaves a staged update on the screen. The user's own check gets the
    // error, along with the version that can still be installed.
    if (this.staged && !manual) this.showStaged(false)
    else this.tell({ status: 'error', error, manual, version: this.staged?.version })
  }

  /**
   * Callers must use the answer, as the field is already false when this returns.
   */
  private endCheck(): boolean {
    const { manual } = this
    this.checking = false
    this.manual = false
    return manual
  }

  private get finishing(): boolean {
    return this.services.clock.now() <= this.installOnceDownloadedUntil
  }

  // --- Installing ---

  /** On the next turn of the event loop, so that whoever asked for it still gets an answer. */
  private apply(silent: boolean): void {
    if (this.stopped) return
    if (this.installing) {
      // A second request starts no second install. If the user joins a silent one, a failure is
      // reported as theirs.
      this.installing.manual ||= !silent
      return
    }
    // The field and the callback share this object, so a mark changed after queueing is still seen
    // when the install fails.
    const installing = { manual: !silent }
    this.installing = installing
    this.after('install', 0, async () => {
      const { client, log } = this.services
      try {
        await client.quitAndInstall({ silent })
      } catch (failure) {
        // Only a failure clears this, which lets the user try again; the staged update is still
        // there for it.
        this.installing = null
        const error = errorText(withoutSystemWords(failure))
        log('warn', 'Orvanta quitAndInstall failed', { message: errorText(failure) })
        this.tell({ status: 'error', error, manual: installing.manual, version: this.staged?.version })
      }
    })
  }

  // --- Telling the screens ---

  private showStaged(manual: boolean): void {
    const { staged, last } = this
    // Repeating ready in the background would tell the screens nothing new, but a user who asked
    // is always answered.
    const shown = last.status === 'ready' && last.version === staged?.version
    if (manual || !shown) this.tell({ status: 'ready', ...staged, manual })
  }

  private tell(state: Omit<UpdateState, 'currentVersion'>): void {
    if (this.stopped) return
    // Stored before it is sent, so a screen that asks for the state gets the same one as the event
    // carries.
    this.last = { ...state, currentVersion: this.services.facts.version }
    this.resend()
  }

  private showProgress(part: number | null): void {
    const window = this.liveWindow()
    // Without a live window the progress is dropped, while the download goes on.
    if (window && !window.destroyed) window.setProgress(part)
  }

  // --- Time ---

  private checkPeriodically(): void {
    this.after('periodic', CHECK_INTERVAL_MS, () => {
      // The next round is set before the check runs, so a slow or failing check can't end the
      // series.
      this.checkPeriodically()
      return this.check(false)
    })
  }

  private after(name: keyof UpdateService['timers'], delay: number, run: () => Promise<void> | undefined): void {
    // One timer per name: setting it again replaces the one before, so retries don't pile up.
    this.cancel(name)
    this.timers[name] = this.services.clock.after(delay, () => void run())
  }

  private cancel(name: keyof UpdateService['timers']): void {
    this.timers[name]?.()
    delete this.timers[name]
  }
}
