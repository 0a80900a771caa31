/*
 * Wires the approval services together and ties them to the session, the screen and the window.
 * The inbox reads the requests and hands waiting ones to the automatic prompts or the notice; the
 * coordinator runs a review over a voice relay and has the inbox read again once a decision
 * completes. A lost place, a dark screen, a changed account or a switched-off setting withdraws
 * what was offered. The services name each other in callbacks, so a callback must not run before
 * the constants it names have been declared.
 */
import { join } from 'node:path'
import type { Facts, Network, Notifications, Opener, Power, Vault } from '../../platform/index.ts'
import { fields } from '../../shared/checks.ts'
import { supportsVoiceConversations } from '../../shared/config.ts'
import {
  type Clock,
  type ConfigReader,
  type Http,
  type LiveWindow,
  type Log,
  type Requests,
  StateFile,
  sendEvent,
} from '../core/index.ts'
import { ApiClient } from '../gateway/index.ts'
import { approvalPreferenceScope } from '../identity/index.ts'
import type { RealtimeService } from '../realtime/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import { ApprovalVoiceRelay, type AudioSessionArbiter, openVoiceSocket } from '../voice/index.ts'
import { serveApprovals } from './approval-requests.ts'
import { NativeApprovalSource } from './connection.ts'
import { AutomaticApprovalPromptService } from './inbox/automatic-prompts.ts'
import { ApprovalInboxService } from './inbox/inbox-service.ts'
import { ApprovalPreferencesStore } from './inbox/preferences.ts'
import { AutomaticApprovalPromptStore } from './inbox/prompt-history.ts'
import { ApprovalJournalStore } from './journal.ts'
import { APPROVAL_NOTICE, PendingNotice } from './pending-notice.ts'
import { ApprovalRecoveries } from './recoveries.ts'
import { ApprovalReviewCoordinator } from './review/coordinator.ts'
import { ReviewPlace } from './review-place.ts'
import { createVoiceGrants } from './voice-grant.ts'

interface ApprovalRuntimeOptions {
  access: VynAiAccess
  /** The workspace perhaps no longer knows the session. */
  sessionRefused(): void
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

/** Builds the approvals and binds them to the person's session, screen and window: a review never outlives any of them. */
export const createApprovalRuntime = (requests: Requests, options: ApprovalRuntimeOptions): ApprovalRuntime => {
  const { access, audio, clock, config, facts, getWindow, http, log, network, opener, realtime, vault } = options
  const { currentSession } = access
  const file = (name: string) => new StateFile(join(facts.userData, name))
  /** Names the signed-in account. A renewed session has the same name. */
  const accountName = () => approvalPreferenceScope(currentSession(), clock.now())
  let account = accountName()
  let disposed = false
  /** The approvals page is to be opened. */
  let navigation = false
  /** When the confirmation that waits was shown. */
  let confirmingSince = Number.POSITIVE_INFINITY
  /** The last review that ended in a decision. */
  let decided = ''

  const left = () => {
    automatic.invalidate()
    coordinator.invalidate()
  }
  const place = new ReviewPlace(options, {
    left,
    // Gentler on the prompt than left: navigationStarted drops it only if a page has already taken
    // it. A prompt offered while the window is still loading survives that load, and one bound to
    // the old page ends with it.
    replaced() {
      automatic.navigationStarted()
      coordinator.invalidate()
    },
    // hasHandoff also discards a prompt that has run out or lost its window, so only one that
    // still holds is announced again.
    shown() {
      if (automatic.hasHandoff()) announcePrompt()
    },
    screen(isDark) {
      if (isDark) {
        left()
        notice.dismiss()
      } else inbox.wake()
    },
  })
  const assertEligible = place.assertEligible.bind(place)

  // The flag is set before the event is sent and stays until takeNavigation reads it, so the wish
  // is not lost if no page hears the event.
  const openInbox = () => {
    navigation = true
    options.showWindow()
    sendEvent(getWindow, 'approvalInboxNavigate')
  }
  const announcePrompt = () => {
    sendEvent(getWindow, 'approvalInboxNavigate')
    sendEvent(getWindow, 'approvalReviewAutomaticReady')
  }

  const notice = new PendingNotice(options.notifications, openInbox)
  // The two sources differ only in what a refused session sets off: the coordinator's reports it
  // through sessionRefused, the one for the inbox and the recoveries does nothing.
  const createSource = (refused: () => void) =>
    new NativeApprovalSource({
      currentSession,
      // Called for each connection, so a client configured for one session is not shared. It gets
      // no second route, since a decision must not be sent twice.
      createClient: () =>
        new ApiClient({ http, clock, log, vynApiUrl: () => config().vynApiUrl }, { routeFallback: false }),
      now: () => clock.now(),
      refused,
    })
  /** What is read by itself has no session checked: a site that lets nobody read it would have it renewed each time. */
  const source = createSource(() => undefined)
  const journal = new ApprovalJournalStore(file('native-approval-recovery.json'), vault, facts.os, log)
  const recoveries = new ApprovalRecoveries({ currentSession, source, journal, deciding: () => coordinator.deciding })

  /** A due proof is renewed before anybody waits for the voice. */
  const renewProof = async (): Promise<boolean> => {
    try {
      // The work itself is empty; only the renewal around it is wanted. A failure becomes false,
      // on which the automatic prompts leave the request unclaimed for a later offer.
      await access.withVynAiSession(async () => undefined)
      return true
    } catch {
      return false
    }
  }

  const coordinator: ApprovalReviewCoordinator = new ApprovalReviewCoordinator({
    source: createSource(options.sessionRefused),
    sourceOrigin: () => currentSession()?.siteUrl ?? '',
    assertEligible,
    audio,
    journal,
    emit(event) {
      sendEvent(getWindow, 'approvalReviewEvent', event)
      // Each confirming state sets the mark anew. It is taken from elapsed(), not now(), and may
      // only be compared with other readings of elapsed().
      if (event.type === 'state' && event.state.phase === 'confirming') confirmingSince = clock.elapsed()
      // If the view 'a' reports completed twice in a row, the first report sets decided to 'a' and
      // refreshes the inbox, and the second returns here.
      if (event.type !== 'state' || event.state.phase !== 'completed' || event.state.viewId === decided) return
      // The request no longer waits, whether or not the site would say so.
      decided = event.state.viewId
      void inbox.refresh()
    },
    createTransport: emit =>
      new ApprovalVoiceRelay({
        identity: accountName,
        trustedOrigin: () => config().vynApiUrl,
        emit,
        create: createVoiceGrants({ access, accountName, audio, assertEligible }),
        openSocket: openVoiceSocket({ network, clock }),
        clock,
      }),
    clock,
    log,
  })

  const inbox: ApprovalInboxService = new ApprovalInboxService({
    currentSession,
    source,
    voiceSupported: place.supported && supportsVoiceConversations(facts.storeBuild),
    store: new ApprovalPreferencesStore(file('native-approval-alerts.json')),
    keepRealtime: enabled => access.keepRealtimeInBackground(enabled, 'native-approvals'),
    isConnecting: () => realtime.currentStatus() === 'connecting',
    // A missing window counts as not focused: the optional chain gives undefined, which is not
    // true, so a notice may still be shown.
    canNotify: () => place.isUnlocked && getWindow()?.state.focused !== true,
    notify: (request, additional) => notice.show(request, additional),
    dismissNotifications: () => notice.dismiss(),
    offerAutomatic: (connection, waiting) => automatic.offer(connection, waiting),
    emit: status => sendEvent(getWindow, 'approvalInboxChanged', status),
    clock,
  })

  const automatic: AutomaticApprovalPromptService = new AutomaticApprovalPromptService({
    currentSession,
    enabled: () => inbox.status().automaticSpokenPrompts,
    unlocked: () => place.isUnlocked,
    busy: () => audio.current !== null || coordinator.isOpen,
    renewProof,
    store: new AutomaticApprovalPromptStore(file('native-approval-prompt-history.json'), facts.os),
    currentPlace: () => place.current(),
    showWindow() {
      options.showWindow()
      // The prompt service reads the current place straight after this call and withdraws the
      // prompt if there is none.
      place.watch()
    },
    notify() {
      navigation = true
      announcePrompt()
    },
    clock,
  })

  // Reads and clears: after one openInbox the first call gives true, the next false.
  const takeNavigation = () => {
    const asked = navigation
    navigation = false
    return asked
  }
  const stops = [
    serveApprovals(requests, {
      ...{ automatic, coordinator, currentSession, facts, inbox, opener, place, recoveries },
      ...{ renewProof, takeNavigation },
      confirmingSince: () => confirmingSince,
    }),
    inbox.onStatus(() => {
      // Status changes with the setting still on do nothing here; once it is off, the offered
      // prompt is dropped at once.
      if (inbox.status().automaticSpokenPrompts) return
      automatic.invalidate()
      coordinator.invalidateAutomatic()
    }),
    access.onSessionChanged(() => {
      const next = accountName()
      // The same name before and after only rereads the inbox and leaves an open review alone.
      // Null before and after is no renewal and takes the full reset below.
      const isRenewal = next !== null && next === account
      account = next
      if (isRenewal) {
        void inbox.refresh()
        return
      }
      // Another account or none: the prompt, the recoveries and the stored wish are cleared before
      // the inbox starts over, so that they are not carried across.
      automatic.invalidate()
      coordinator.sessionChanged()
      recoveries.clear()
      navigation = false
      void inbox.sessionChanged()
    }),
    realtime.onApprovalWake(payload => inbox.wake(payload)),
  ]

  return {
    inbox,
    initialize: () => inbox.sessionChanged(),
    activate(details) {
      // False leaves the notification to others. Its own notice is turned down too once the inbox
      // no longer keeps the process alive.
      if (fields(details).arguments !== APPROVAL_NOTICE || !inbox.keepsProcessAlive) return false
      openInbox()
      return true
    },
    // The coordinator is closed in the way a change of account closes it, and the subscriptions
    // are released last. A second call does nothing.
    dispose() {
      if (disposed) return
      disposed = true
      automatic.dispose()
      coordinator.sessionChanged()
      inbox.dispose()
      place.close()
      for (const stop of stops) stop()
    },
  }
}
