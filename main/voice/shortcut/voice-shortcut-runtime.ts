import type { AppWindow, Facts, GlobalShortcuts, Power, Sender, Stop } from '../../../platform/index.ts'
import { supportsVoiceConversations } from '../../../shared/config.ts'
import type { PendingVoiceShortcut } from '../../../shared/opened-targets.ts'
import {
  type Clock,
  fromMainWindow,
  isAttended,
  type LiveWindow,
  noInput,
  onPageLeft,
  type Requests,
  ScreenWatch,
  type StateFile,
  sendEvent,
  unread,
} from '../../core/index.ts'
import { type VynAiAccess, voiceSessionIdentity } from '../../session/index.ts'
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

const LOCK_POLL_MS = 1000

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
  const supported = supportsVoiceConversations(facts.storeBuild) && (facts.os === 'windows' || facts.os === 'macos')
  let disposed = false
  let binding: Binding | null = null
  let watched: AppWindow | null = null
  let stopWatching: Stop = () => undefined

  const screen = new ScreenWatch(power, () => service.screenChanged())
  const unlocked = () => supported && screen.isUnlocked
  const notify = () => sendEvent(getWindow, 'voiceShortcutRequested')
  const unbind = () => {
    binding = null
  }
  const left = () => {
    unbind()
    service.invalidate()
  }
  const watch = () => {
    const window = getWindow()
    if (disposed || !window || window === watched) return
    stopWatching()
    watched = window
    const remind = () => {
      if (service.pending()) notify()
    }
    const stops = [
      ...(['hide', 'minimize', 'closed', 'blur', 'crashed'] as const).map(event => window.on(event, left)),
      // A window that the press has opened loads its first page now: nothing is left with that.
      onPageLeft(window, [], () => {
        if (binding?.window === window) left()
      }),
      window.on('show', remind),
      window.on('focus', remind),
    ]
    stopWatching = () => {
      for (const stop of stops) stop()
    }
  }

  const service = new VoiceShortcutService({
    store: new VoiceShortcutStore(file),
    shortcuts,
    audio,
    supported,
    identity: () => voiceSessionIdentity(access.currentSession(), clock.now()),
    unlocked,
    showWindow() {
      showWindow()
      watch()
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
    if (!isAttended(window)) return null
    if (binding?.requestId !== request.requestId) binding = { requestId: request.requestId, window, document }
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
      unbind()
      void service.sessionChanged()
    }),
    () => screen.stop(),
  ]

  let stopPolling: Stop = () => undefined
  let wasUnlocked = unlocked()
  const poll = () => {
    stopPolling = clock.after(LOCK_POLL_MS, () => {
      if (unlocked() !== wasUnlocked) {
        wasUnlocked = !wasUnlocked
        service.screenChanged()
      }
      poll()
    })
  }
  if (supported) poll()

  return {
    service,
    assertAudioAllowed() {
      assertVoiceConversationsAvailable(facts.storeBuild)
      if (!screen.isLit || (supported && !unlocked())) throw new Error('Unlock this computer before starting voice.')
    },
    consumeShortcut(requestId, { window, document }) {
      const isBound =
        binding !== null &&
        binding.window === window &&
        binding.document === document &&
        binding.requestId === requestId
      if (!isAttended(window) || !isBound) {
        service.invalidate()
        throw new Error('Open the Orvanta window and press the voice shortcut again.')
      }
      service.consume(requestId)
      unbind()
    },
    dispose() {
      if (disposed) return
      disposed = true
      unbind()
      stopPolling()
      stopWatching()
      service.dispose()
      for (const stop of stops) stop()
    },
  }
}
