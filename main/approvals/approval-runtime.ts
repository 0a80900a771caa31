import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type {
  AppWindow,
  Facts,
  Network,
  Notifications,
  Opener,
  Power,
  Sender,
  Stop,
  Vault,
} from '../../platform/index.ts'
import type { ApprovalRecovery } from '../../shared/approvals.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { fields, hasOnlyKeys } from '../../shared/checks.ts'
import { supportsVoiceConversations } from '../../shared/config.ts'
import type { Gets } from '../../shared/messages.ts'
import { bytesOf } from '../../shared/voice.ts'
import type { RealtimeService } from '../assistant/index.ts'
import {
  type Clock,
  type ConfigReader,
  type Http,
  isAttended,
  type LiveWindow,
  type Log,
  noInput,
  onPageLeft,
  type Requests,
  ScreenWatch,
  StateFile,
  sendEvent,
  unread,
} from '../core/index.ts'
import { ApiClient } from '../gateway/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import {
  ApprovalVoiceRelay,
  type AudioSessionArbiter,
  assertVoiceConversationsAvailable,
  openVoiceSocket,
} from '../voice/index.ts'
import { NativeApprovalSource } from './connection.ts'
import { AutomaticApprovalPromptService, type PromptPlace } from './inbox/automatic-prompts.ts'
import { ApprovalInboxService } from './inbox/inbox-service.ts'
import { ApprovalPreferencesStore } from './inbox/preferences.ts'
import { AutomaticApprovalPromptStore } from './inbox/prompt-history.ts'
import { ApprovalJournalStore } from './journal.ts'
import { nativeDocumentUrl } from './native-document.ts'
import { APPROVAL_NOTICE, PendingNotice } from './pending-notice.ts'
import { ApprovalReviewCoordinator, type ReviewMode } from './review/coordinator.ts'
import type { ApprovalVoiceContext } from './words/voice-context.ts'

interface ApprovalRuntimeOptions {
  access: VynAiAccess
  audio: AudioSessionArbiter
  realtime: Pick<RealtimeService, 'currentStatus' | 'onApprovalWake'>
  getWindow: LiveWindow
  showWindow(): void
  facts: Pick<Facts, 'os' | 'storeBuild' | 'userData'>
  power: Power
  notifications: Notifications
  opener: Pick<Opener, 'url'>
  vault: Vault
  network: Pick<Network, 'proxyFor'>
  config: ConfigReader
  http: Http
  clock: Clock
  log: Log
}

interface ApprovalRuntime {
  readonly inbox: ApprovalInboxService
  /** Resolves with the account's settings; its requests are read while the application goes on. */
  initialize(): Promise<void>
  /** True when the activated notification was one of its own. */
  activate(details: unknown): boolean
  dispose(): void
}

const LOCK_POLL_MS = 1_000
const mainFrameOnly = 'Use the Orvanta window to review native approvals.'

const isReviewUrl = (url: string): boolean => URL.canParse(url) && new URL(url).hash === '#/native-approvals'

const field = (value: unknown, key: string): string => {
  const text = fields(value)[key]
  if (typeof text !== 'string' || text.length > 200) throw new Error('That native approval request is invalid.')
  return text
}

/** The members of these names, when there are exactly those. */
const exactFields =
  <K extends string>(...keys: K[]) =>
  (value: unknown): Record<K, string> => {
    const given = fields(value)
    if (!hasOnlyKeys(given, keys) || Object.keys(given).length !== keys.length)
      throw new Error('Use the controls in the current approval review.')
    return Object.fromEntries(keys.map(key => [key, field(given, key)])) as Record<K, string>
  }

const requestOf = (value: unknown): string => field(value, 'requestId')
const viewOf = (value: unknown): string => field(value, 'viewId')

/** Builds the approvals and binds them to the person's session, screen and window: a review never outlives any of them. */
export const createApprovalRuntime = (requests: Requests, options: ApprovalRuntimeOptions): ApprovalRuntime => {
  const { access, audio, clock, config, facts, getWindow, http, log, network, power, realtime, vault } = options
  const { currentSession } = access
  const supported = facts.os === 'windows' || facts.os === 'macos'
  const file = (name: string) => new StateFile(join(facts.userData, name))
  let disposed = false
  /** The approvals page is to be opened. */
  let navigation = false
  let watched: AppWindow | null = null
  let stopWatching: Stop = () => undefined
  /** The page that last asked for something in the watched window. */
  let pageDocument: string | null = null
  /** The last review that ended in a decision. */
  let decided = ''
  const recoveries = new Map<string, { session: DesktopSession; requestId: string }>()

  // --- The screen and the window ---

  const screen = new ScreenWatch(power, isDark => {
    if (isDark) {
      left()
      notice.dismiss()
    } else inbox.wake()
  })
  const unlocked = () => supported && screen.isUnlocked

  const assertEligible = (mode: ReviewMode): void => {
    if (mode === 'voice') assertVoiceConversationsAvailable(facts.storeBuild)
    const isScreenThere = mode === 'voice' || supported ? unlocked() : screen.isLit
    const window = getWindow()
    if (!isScreenThere || !window || !isAttended(window) || (mode === 'manual' && !isReviewUrl(window.url)))
      throw new Error('Open Orvanta on an unlocked computer to review this request.')
  }

  const currentPlace = (): PromptPlace | null => {
    const window = getWindow()
    if (!window) return null
    return {
      window,
      document: window === watched ? pageDocument : null,
      visible: isAttended(window) && isReviewUrl(window.url),
    }
  }

  const left = () => {
    automatic.invalidate()
    coordinator.invalidate()
  }

  const watch = () => {
    const window = getWindow()
    if (disposed || !window || window === watched) return
    stopWatching()
    watched = window
    pageDocument = null
    const replaced = () => {
      pageDocument = null
      automatic.navigationStarted()
      coordinator.invalidate()
    }
    const remind = () => {
      if (automatic.hasHandoff()) announcePrompt()
    }
    const leaving = ['hide', 'minimize', 'blur', 'closed', 'crashed'] as const
    const stops = [
      ...leaving.map(event => window.on(event, left)),
      onPageLeft(window, [], replaced, url => {
        if (!isReviewUrl(url)) left()
      }),
      window.on('show', remind),
      window.on('focus', remind),
    ]
    stopWatching = () => {
      for (const stop of stops) stop()
    }
  }

  const openInbox = () => {
    navigation = true
    options.showWindow()
    sendEvent(getWindow, 'approvalInboxNavigate')
  }
  const announcePrompt = () => {
    sendEvent(getWindow, 'approvalInboxNavigate')
    sendEvent(getWindow, 'approvalReviewAutomaticReady')
  }

  // --- The parts ---

  const notice = new PendingNotice(options.notifications, openInbox)
  const source = new NativeApprovalSource({
    currentSession,
    createClient: () =>
      new ApiClient({ http, clock, log, vynApiUrl: () => config().vynApiUrl }, { routeFallback: false }),
    now: () => clock.now(),
  })
  const journal = new ApprovalJournalStore(file('native-approval-recovery.json'), vault, facts.os)

  /** A due proof is renewed before anything holds on to the session: the new one would end a review at once. */
  const renewProof = async (): Promise<boolean> => {
    try {
      await access.withVynAiSession(async () => undefined)
      return true
    } catch {
      return false
    }
  }

  const createGrant = (context: ApprovalVoiceContext, digest: string, key: string): Promise<unknown> => {
    const session = currentSession()
    const lease = audio.current
    const holds = () =>
      session !== null && currentSession() === session && lease?.kind === 'approval' && audio.owns(lease)
    return access.withVynAiSession(async signedIn => {
      if (!holds()) throw new Error('The approval session changed while connecting.')
      assertEligible('voice')
      const { approval_voice_v1: offered } = await access.vynAi.approvalVoiceCapabilities(signedIn)
      if (!offered)
        throw new Error('Spoken native approvals are unavailable. Review this request in the native application.')
      if (!holds()) throw new Error('The approval review ended while connecting.')
      assertEligible('voice')
      const input = { purpose: 'native_approval', context, context_digest: digest } as const
      return access.vynAi.startApprovalVoice(signedIn, input, key)
    })
  }

  const coordinator = new ApprovalReviewCoordinator({
    source,
    sourceOrigin: () => currentSession()?.siteUrl ?? '',
    assertEligible,
    audio,
    journal,
    emit(event) {
      sendEvent(getWindow, 'approvalReviewEvent', event)
      if (event.type !== 'state' || event.state.phase !== 'completed' || event.state.viewId === decided) return
      // The request no longer waits, whether or not the site would say so.
      decided = event.state.viewId
      void inbox.refresh()
    },
    createTransport: emit =>
      new ApprovalVoiceRelay({
        identity: currentSession,
        trustedOrigin: () => config().vynApiUrl,
        emit,
        create: createGrant,
        openSocket: openVoiceSocket({ network, clock }),
        clock,
      }),
    clock,
  })

  const inbox: ApprovalInboxService = new ApprovalInboxService({
    currentSession,
    source,
    voiceSupported: supported && supportsVoiceConversations(facts.storeBuild),
    store: new ApprovalPreferencesStore(file('native-approval-alerts.json')),
    keepRealtime: enabled => access.keepRealtimeInBackground(enabled, 'native-approvals'),
    isConnecting: () => realtime.currentStatus() === 'connecting',
    canNotify: () => unlocked() && getWindow()?.state.focused !== true,
    notify: (request, additional) => notice.show(request, additional),
    dismissNotifications: () => notice.dismiss(),
    offerAutomatic: (connection, waiting) => automatic.offer(connection, waiting),
    emit: status => sendEvent(getWindow, 'approvalInboxChanged', status),
    clock,
  })

  const automatic: AutomaticApprovalPromptService = new AutomaticApprovalPromptService({
    currentSession,
    enabled: () => inbox.status().automaticSpokenPrompts,
    unlocked,
    busy: () => audio.current !== null || coordinator.isOpen,
    renewProof,
    store: new AutomaticApprovalPromptStore(file('native-approval-prompt-history.json'), facts.os),
    currentPlace,
    showWindow() {
      options.showWindow()
      watch()
    },
    notify() {
      navigation = true
      announcePrompt()
    },
    clock,
  })

  // --- What the screens ask ---

  const startByHand = async (requestId: string, mode: ReviewMode): Promise<void> => {
    automatic.cancelHandoff()
    if (mode === 'voice') {
      coordinator.assertFree()
      assertEligible(mode)
      await renewProof()
    }
    await coordinator.start(requestId, { mode })
  }

  const openNative = async (requestId: string): Promise<void> => {
    const session = currentSession()
    if (!session) throw new Error('Sign in to view this native request.')
    const document = await inbox.nativeDocument(requestId)
    if (currentSession() !== session) throw new Error('The signed-in approval session changed.')
    await options.opener.url(nativeDocumentUrl(session.siteUrl, document))
  }

  const listRecoveries = async (): Promise<ApprovalRecovery[]> => {
    const session = currentSession()
    if (session?.backend !== 'erpnext') return []
    const connection = await source.open()
    const attempts = await journal.list(connection.capabilities.identity)
    connection.assertCurrent()
    if (currentSession() !== session) return []
    recoveries.clear()
    return attempts.map(({ requestId }, at) => {
      const recoveryId = randomUUID()
      recoveries.set(recoveryId, { session, requestId })
      return { recoveryId, label: `Previous native decision ${at + 1}` }
    })
  }

  const recover = async (recoveryId: string): Promise<void> => {
    const recovery = recoveries.get(recoveryId)
    if (!recovery || recovery.session !== currentSession())
      throw new Error('Refresh the native decision recovery list.')
    await coordinator.start(recovery.requestId, { mode: 'manual', recoveryOnly: true })
    const state = coordinator.current()
    if (state?.phase === 'uncertain') await coordinator.reconcile(state.viewId)
  }

  /** Every request begins to watch the window that it came from. */
  const serve = <K extends RequestKey, T>(
    key: K,
    read: (value: unknown) => T,
    act: (input: T) => Gets<K> | Promise<Gets<K>>,
  ): Stop =>
    requests.handle(
      key,
      read,
      (input, { document }: Sender) => {
        watch()
        pageDocument = document
        return act(input)
      },
      { mainFrameOnly },
    )

  const stops = [
    serve('approvalInboxStatus', noInput, () => inbox.status()),
    serve('approvalInboxConfigure', unread, input => inbox.configure(input)),
    serve('approvalInboxRefresh', noInput, () => inbox.refresh()),
    serve('approvalInboxOpenNative', requestOf, openNative),
    serve('approvalInboxNavigation', noInput, () => {
      const asked = navigation
      navigation = false
      return asked
    }),
    serve('approvalReviewManualStart', exactFields('requestId'), ({ requestId }) => startByHand(requestId, 'manual')),
    serve(
      'approvalReviewManualPrepare',
      value => {
        const { reason, ...ids } = fields(value)
        const named = exactFields('viewId', 'choiceId')(ids)
        if (typeof reason !== 'string') throw new Error('Provide the reason as text.')
        return { ...named, reason }
      },
      ({ viewId, choiceId, reason }) => coordinator.prepareManual(viewId, choiceId, reason),
    ),
    serve(
      'approvalReviewManualConfirm',
      exactFields('viewId', 'confirmationId'),
      async ({ viewId, confirmationId }) => {
        try {
          await coordinator.confirmManual(viewId, confirmationId)
        } finally {
          // The decision may have been made although its review ended before the answer.
          if (!disposed) void inbox.refresh()
        }
      },
    ),
    serve('approvalReviewCurrent', noInput, () => coordinator.current()),
    serve('approvalReviewDismiss', viewOf, viewId => coordinator.dismiss(viewId)),
    serve('approvalReviewReconcile', viewOf, viewId => coordinator.reconcile(viewId)),
    serve('approvalReviewRecoveries', noInput, listRecoveries),
    serve('approvalReviewRecover', value => field(value, 'recoveryId'), recover),
    serve('approvalReviewStart', requestOf, requestId => startByHand(requestId, 'voice')),
    serve('approvalReviewAutomaticPending', noInput, () => automatic.pending()),
    serve(
      'approvalReviewAutomaticStart',
      value => {
        assertVoiceConversationsAvailable(facts.storeBuild)
        if (Object.keys(fields(value)).length !== 1) throw new Error('Use the current automatic approval prompt.')
        return field(value, 'promptId')
      },
      async promptId => {
        const prompt = automatic.consume(promptId)
        await coordinator.start(prompt.request.request_id, { mode: 'voice', automatic: prompt })
      },
    ),
    serve(
      'approvalReviewDrained',
      value => [viewOf(value), field(value, 'segmentId')] as const,
      ([viewId, segmentId]) => coordinator.playbackDrained(viewId, segmentId),
    ),
    requests.listen('approvalReviewAudio', value => {
      assertVoiceConversationsAvailable(facts.storeBuild)
      const pcm = bytesOf(fields(value).pcm)
      if (pcm) coordinator.sendAudio(viewOf(value), field(value, 'listenId'), pcm)
    }),
    inbox.onStatus(() => {
      if (inbox.status().automaticSpokenPrompts) return
      automatic.invalidate()
      coordinator.invalidateAutomatic()
    }),
    access.onSessionChanged(() => {
      automatic.invalidate()
      coordinator.sessionChanged()
      recoveries.clear()
      navigation = false
      void inbox.sessionChanged()
    }),
    realtime.onApprovalWake(payload => inbox.wake(payload)),
    () => screen.stop(),
  ]

  /** A lock that no event has told of. */
  let stopPolling: Stop = () => undefined
  const poll = () => {
    stopPolling = clock.after(LOCK_POLL_MS, () => {
      if (!unlocked()) {
        automatic.invalidate()
        if (audio.current?.kind === 'approval' || coordinator.mode === 'manual') coordinator.invalidate()
      }
      poll()
    })
  }
  if (supported) poll()

  return {
    inbox,
    initialize: () => inbox.sessionChanged(),
    activate(details) {
      if (fields(details).arguments !== APPROVAL_NOTICE || !inbox.keepsProcessAlive) return false
      openInbox()
      return true
    },
    dispose() {
      if (disposed) return
      disposed = true
      automatic.dispose()
      coordinator.sessionChanged()
      inbox.dispose()
      stopPolling()
      stopWatching()
      for (const stop of stops) stop()
    },
  }
}
