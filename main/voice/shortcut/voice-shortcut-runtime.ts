/*
 * Joins the shortcut service to the app: to the session, the screen lock, the main window and the
 * requests of its page. A press makes the service show the window and notify the page; the first
 * attended page that asks for the request is bound to it, and only that window and document can
 * redeem it. Leaving the window, replacing the bound page or an attempt by another one ends the
 * request. The watches and the service refer to each other through closures, so they must not call
 * back before all of them are created.
 */
import type { AppWindow, Facts, GlobalShortcuts, Power, Sender } from '../../../platform/index.ts'
import { supportsVoiceConversations } from '../../../shared/config.ts'
import type { PendingVoiceShortcut } from '../../../shared/opened-targets.ts'
import {
  type Clock,
  fromMainWindow,
  isAttended,
  type LiveWindow,
  noInput,
  type Requests,
  ScreenWatch,
  type StateFile,
  sendEvent,
  unread,
  WindowWatch,
} from '../../core/index.ts'
import { voiceSessionIdentity } from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import type { AudioSessionArbiter } from '../audio-session-arbiter.ts'
import { assertVoiceConversationsAvailable } from '../availability.ts'
import { VoiceShortcutService } from './shortcut-service.ts'
import { VoiceShortcutStore } from './shortcut-store.ts'

interface VoiceShortcutRuntimeOptions {
  access: Pick<VynAiAccess, 'currentSession' | 'onSessionChanged'>
  audio: AudioSessionArbiter
  getWindow: LiveWindow
  showWindow(): void
  facts: Pick<Facts, 'os' | 'storeBuild'>
  power: Power
  shortcuts: GlobalShortcuts
  file: StateFile
  clock: Clock
}

export interface VoiceShortcutRuntime {
  readonly service: VoiceShortcutService
  /** Refuses in builds without voice, and while the computer is locked. */
  assertAudioAllowed(): void
  /** Redeems a press for the page that was told of it. */
  consumeShortcut(requestId: string, from: Sender): void
  dispose(): void
}

/** The page that was told of a press; no other may answer it. */
interface Binding {
  requestId: string
  window: AppWindow
  document: string
}

export const createVoiceShortcutRuntime = (
  requests: Requests,
  { access, audio, getWindow, showWindow, facts, power, shortcuts, file, clock }: VoiceShortcutRuntimeOptions,
): VoiceShortcutRuntime => {
  // Both the build and the system must allow it. Elsewhere unlocked stays false, so a press could
  // never become eligible.
  const supported = supportsVoiceConversations(facts.storeBuild) && (facts.os === 'windows' || facts.os === 'macos')
  let disposed = false
  let binding: Binding | null = null

  const screen = new ScreenWatch(power, () => service.screenChanged(), supported ? clock : undefined)
  const unlocked = () => supported && screen.isUnlocked
  const notify = () => sendEvent(getWindow, 'voiceShortcutRequested')
  const unbind = () => {
    binding = null
  }
  // Ends the request as well as the binding. Calling unbind alone keeps the request, and the next
  // page that asks may then be bound to it.
  const left = () => {
    unbind()
    service.invalidate()
  }
  const view: WindowWatch = new WindowWatch('focus', {
    left,
    // A window that the press has opened loads its first page now: nothing is left with that.
    replaced() {
      if (binding && binding.window === view.current) left()
    },
    returned() {
      // Coming back to the window repeats the notice for a press that is still waiting, because a
      // page that asked while unattended got null.
      if (service.pending()) notify()
    },
  })

  const service = new VoiceShortcutService({
    store: new VoiceShortcutStore(file),
    shortcuts,
    audio,
    supported,
    // Worked out at each call from the current session and time, so the service must not keep the
    // result as if it were fixed.
    identity: () => voiceSessionIdentity(access.currentSession(), clock.now()),
    unlocked,
    showWindow() {
      showWindow()
      // Comes after showing, since the window may not exist before.
      view.watch(getWindow())
    },
    notify,
    now: () => clock.now(),
  })

  const pending = ({ window, document }: Sender): PendingVoiceShortcut | null => {
    const request = service.pending()
    if (!request) {
      unbind()
      return null
    }
    // Answers null without ending anything: the request waits, and the page can ask again once its
    // window is attended.
    if (!isAttended(window)) return null
    // A new request id replaces the former binding, so the page that asks first after a new press
    // gets it.
    if (binding?.requestId !== request.requestId) binding = { requestId: request.requestId, window, document }
    // A second page that asks costs the first one its request too; the keys must be pressed again.
    if (binding.window !== window || binding.document !== document) {
      left()
      return null
    }
    return request
  }

  const stops = [
    requests.handle('voiceShortcutStatus', noInput, () => service.status(), fromMainWindow),
    requests.handle('voiceShortcutConfigure', unread, value => service.configure(value), fromMainWindow),
    requests.handle('voiceShortcutPending', noInput, (_, from) => pending(from), fromMainWindow),
    service.onStatus(status => sendEvent(getWindow, 'voiceShortcutStatusChanged', status)),
    access.onSessionChanged(() => {
      // A renewed session drops the binding but not the request, so the page has to ask again
      // before it can redeem it.
      unbind()
      void service.sessionChanged()
    }),
    () => screen.stop(),
    () => view.stop(),
  ]

  return {
    service,
    assertAudioAllowed() {
      assertVoiceConversationsAvailable(facts.storeBuild)
      // A lit screen is needed on every system, an unlocked one just where the shortcut is
      // supported; otherwise voice could never start on the others.
      if (!screen.isLit || (supported && !unlocked())) throw new Error('Unlock this computer before starting voice.')
    },
    consumeShortcut(requestId, { window, document }) {
      const isBound =
        binding !== null &&
        binding.window === window &&
        binding.document === document &&
        binding.requestId === requestId
      if (!isAttended(window) || !isBound) {
        // A wrong attempt also voids the request, so an id can't be tried again from elsewhere.
        service.invalidate()
        throw new Error('Open the Orvanta window and press the voice shortcut again.')
      }
      // Still throws when the request has expired since the page asked for it.
      service.consume(requestId)
      unbind()
    },
    dispose() {
      if (disposed) return
      disposed = true
      unbind()
      // The service goes first: it clears its observers and takes back the keys while the watches
      // still stand.
      service.dispose()
      for (const stop of stops) stop()
    },
  }
}
