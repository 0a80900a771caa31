/*
 * Puts the parts of computer control together and hands back the few calls that the rest of the
 * main process needs. Events of the realtime connection enter the service through three observers,
 * and what it reports leaves through `emit` to the window. The policy store and the audit log
 * share one folder under the user data, while hand-off files lie under the person's home. Whoever
 * creates the runtime must await `dispose`, or the last journal entries may not be written.
 */
import { join } from 'node:path'
import type { AuditEntry } from '../../shared/computer-control/index.ts'
import { type Clock, type LiveWindow, type Log, sendEvent } from '../core/index.ts'
import type { RealtimeService } from '../realtime/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import { BannerWindow } from './banner/banner-window.ts'
import { HelperProcessClient } from './helper/helper-client.ts'
import { startHelperProcess } from './helper/start-helper-process.ts'
import { AuditLog } from './policy/audit-log.ts'
import { PolicyStore } from './policy/policy-store.ts'
import { createRightsQuestion } from './policy/rights-question.ts'
import { ComputerControlService } from './service/computer-control-service.ts'
import { HandoffFolder } from './tools/handoff-folder.ts'
import { createHooks, type HookPlatform, type SettingsPane } from './tools/hooks.ts'

interface ComputerControlOptions {
  platform: HookPlatform
  getWindow: LiveWindow
  access: VynAiAccess
  realtime: Pick<
    RealtimeService,
    'setVynAiEventObserver' | 'setStatusObserver' | 'setVynAiReconcileObserver' | 'currentStatus'
  >
  /** The compiled helper process. */
  helperScript: string
  clock: Clock
  log: Log
}

export interface ComputerControlRuntime {
  readonly service: ComputerControlService
  /** The newest first. */
  auditRecent(limit: number): Promise<AuditEntry[]>
  openSystemSettings(pane: SettingsPane): Promise<void>
  /** Rejects unless the person gives the assistant this right, in a window of the system. */
  confirmRight(question: string): Promise<void>
  /** Resolves once the journal of what was done is written. */
  dispose(): Promise<void>
}

/** Builds computer control and binds it to the assistant's events. No process starts before one is needed. */
export const createComputerControl = (options: ComputerControlOptions): ComputerControlRuntime => {
  const { access, clock, getWindow, helperScript, log, platform, realtime } = options
  const { facts } = platform
  const root = join(facts.userData, 'computer-control')
  const policy = new PolicyStore(root, log, clock)
  const audit = new AuditLog(root, log)
  const helper = new HelperProcessClient({
    spawn: () => startHelperProcess(helperScript),
    // `hooks` is declared further down because it needs this helper itself. That works only while
    // the helper doesn't ask for its context in its constructor.
    context: () => ({ platform: hooks.platform, resourcesPath: join(facts.applicationRoot, 'resources') }),
    clock,
    log,
  })
  const hooks = createHooks(platform, helper, getWindow)
  const banner = new BannerWindow({
    clock,
    strip: strip => platform.windows.strip(strip),
    // Like `hooks` above, `service` doesn't exist yet; the arrow looks it up when the person
    // presses.
    onStop: () => void service.stop(),
    // The result is dropped, so an answer that comes too late from the banner passes silently,
    // while the page's own request reports it as an error.
    onConsent: (id, decision) => void service.respondConsent(id, decision),
  })
  // The developer setting is on only when the variable is exactly "1"; "true" leaves it off.
  const service: ComputerControlService = new ComputerControlService({
    policy,
    audit,
    helper,
    banner,
    folder: new HandoffFolder(join(facts.home, 'Orvanta', 'Vyn AI')),
    access,
    hooks,
    emit: {
      status: status => sendEvent(getWindow, 'computerControlStatusChanged', status),
      consent: request => sendEvent(getWindow, 'computerControlConsentRequested', request),
      action: update => sendEvent(getWindow, 'computerControlActionUpdated', update),
    },
    clock,
    log,
    dev: facts.environment.ORVANTA_COMPUTER_CONTROL_DEV === '1',
  })
  realtime.setVynAiEventObserver(event => service.handleRealtimeEvent(event))
  realtime.setStatusObserver(status => service.handleRealtimeStatus(status))
  realtime.setVynAiReconcileObserver(chats => service.handleReconcile(chats))
  // Handed over once directly, so the service knows the present connection before it starts and
  // needn't wait for a change.
  service.handleRealtimeStatus(realtime.currentStatus())
  // Not awaited: the runtime is returned at once, and its start may still be under way when the
  // first request arrives.
  void service.start()
  return {
    service,
    auditRecent: limit => audit.recent(limit),
    openSystemSettings: pane => hooks.openSystemSettings(pane),
    confirmRight: createRightsQuestion(platform.dialogs, getWindow, clock),
    async dispose() {
      // The observers go first, so no event reaches a service that has been disposed of. The
      // journal is awaited last, after the service that writes to it has ended.
      realtime.setVynAiEventObserver(null)
      realtime.setStatusObserver(null)
      realtime.setVynAiReconcileObserver(null)
      service.dispose()
      banner.dispose()
      await audit.written()
    },
  }
}
