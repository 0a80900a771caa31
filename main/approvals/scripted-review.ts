// For tests: reviews at the workspace of this machine, with the person's screen and the application's files played.

import { join } from 'node:path'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type { ApprovalReviewEvent, ApprovalReviewState } from '../../shared/approvals.ts'
import { createHttp, type Http, StateFile } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { ApiClient } from '../gateway/index.ts'
import { localSiteSession } from '../gateway/local-site.ts'
import type { DesktopSession } from '../identity/index.ts'
import { ApprovalVoiceRelay, AudioSessionArbiter } from '../voice/index.ts'
import { ScriptedVoiceSocket } from '../voice/scripted-socket.ts'
import { NativeApprovalSource } from './connection.ts'
import { ApprovalJournalStore } from './journal.ts'
import type { ApprovalRequest } from './records/records.ts'
import { ApprovalReviewCoordinator, type ReviewOptions } from './review/coordinator.ts'

/** Of the services on this machine, what reviews are made with. */
interface Services {
  workspaces: string[]
  password: string
  switches: { requests(): { path: string; status: number | null }[] }
}

const log = () => undefined

/**
 * Holds what the reviews of one test share: clock, vault, audio arbiter and recorded events. A
 * test may change isOffline, refusal or session at any time; they are read through closures at
 * each use, so a coordinator that has already started sees the change too.
 */
export class ScriptedReviews {
  readonly platform = createMemoryPlatform()
  readonly clock = new ManualClock(Date.now())
  readonly audio = new AudioSessionArbiter()
  readonly events: ApprovalReviewEvent[] = []
  /**
   * Filled by the log function of start, one object for each message; what the HTTP client and the
   * journal log is thrown away.
   */
  readonly logged: object[] = []
  /** No connection can be made. */
  isOffline = false
  /** Why no review may run now; empty when one may. */
  refusal = ''

  /**
   * Signing in has to be awaited, which a constructor cannot do, so instances come from signIn.
   * The session stays writable: null plays a person who has signed out.
   */
  private constructor(
    readonly services: Services,
    readonly folder: string,
    public session: DesktopSession | null,
  ) {}

  static async signIn(services: Services, folder: string, who = 'mara'): Promise<ScriptedReviews> {
    // Uses the first workspace alone, whatever others the services have.
    const session = await localSiteSession(services.workspaces[0] ?? '', who, services.password)
    return new ScriptedReviews(services, folder, session)
  }

  client(): ApiClient {
    const { clock } = this
    const online = createHttp()
    // The flag is read at each request, so a client made earlier goes offline and comes back with
    // it. The request is sent to another local port instead of being refused here, which leaves
    // the failure to the real HTTP code.
    const http: Http = request => online(this.isOffline ? { ...request, url: 'http://127.0.0.1:2' } : request)
    return new ApiClient({ http, clock, log, vynApiUrl: () => '' }, { routeFallback: false })
  }

  /**
   * A test may give its own client maker, for instance to watch requests or hold them back.
   */
  source(createClient: () => Pick<ApiClient, 'configure' | 'request'> = () => this.client()): NativeApprovalSource {
    return new NativeApprovalSource({
      currentSession: () => this.session,
      createClient,
      now: () => this.clock.now(),
      refused: () => undefined,
    })
  }

  journal(): ApprovalJournalStore {
    // Each call makes a new store over the same file name and the same vault, so one coordinator
    // can find what an earlier one left behind.
    const file = new StateFile(join(this.folder, 'native-approval-recovery.json'))
    return new ApprovalJournalStore(file, this.platform.vault, 'linux', log)
  }

  /** A start of the application: another one finds the same files. */
  start(changed: Partial<ReviewOptions> = {}): ApprovalReviewCoordinator {
    // The changed options are spread last and win over those below.
    return new ApprovalReviewCoordinator({
      source: this.source(),
      sourceOrigin: () => this.session?.siteUrl ?? '',
      assertEligible: () => {
        if (this.refusal) throw new Error(this.refusal)
      },
      audio: this.audio,
      journal: this.journal(),
      emit: event => this.events.push(event),
      // A review by voice needs the createTransport of SpokenReview passed among the changed
      // options; without it, the attempt throws.
      createTransport: () => {
        throw new Error('This review is silent')
      },
      clock: this.clock,
      // The level is dropped, and the context's members lie beside the message.
      log: (_level, message, context) => this.logged.push({ message, ...context }),
      ...changed,
    })
  }

  /** The first waiting request of this kind. */
  async request(kind: 'workflow' | 'expense' | 'leave' | 'ai_action', doctype?: string): Promise<ApprovalRequest> {
    // Opens a source of its own, apart from any coordinator, and throws when nothing fits, so a
    // test stops here and not later on an undefined request.
    const { items } = await (await this.source().open()).inbox(kind)
    const found = items.find(({ summary }) => doctype === undefined || summary.doctype === doctype)
    if (!found) throw new Error(`No ${kind} is waiting`)
    return found
  }

  /** The decisions that reached the site, and how it answered. */
  decisions() {
    // Chosen by path alone, so a decision that the site turned down counts as well.
    return this.services.switches.requests().filter(({ path }) => path.endsWith('.decide_approval'))
  }
}

/** The voice service reads what it is told to, and the page plays it. */
export class SpokenReview {
  readonly socket = new ScriptedVoiceSocket()
  /**
   * The digest given with the latest grant; ready repeats it.
   */
  private context = ''

  constructor(private readonly reviews: ScriptedReviews) {}

  /**
   * A property and not a method, so it keeps its this when handed over by itself as an option.
   */
  readonly createTransport: ReviewOptions['createTransport'] = emit =>
    new ApprovalVoiceRelay({
      // Read anew at each call, so a change of session in the test reaches the relay.
      identity: () => this.reviews.session?.user.id ?? null,
      trustedOrigin: () => 'https://pos.vyn.test/mobile-app/v1',
      emit,
      create: async (_context, digest) => {
        this.context = digest
        return {
          purpose: 'native_approval',
          context_digest: digest,
          session_id: 'session',
          ticket: 'a-ticket-for-one-review',
          expires_at: this.reviews.clock.in(60_000),
          websocket_url: 'wss://pos.vyn.test/vyn-ai/live-voice',
        }
      },
      openSocket: this.socket.open,
      clock: this.reviews.clock,
    })

  ready(): void {
    // The socket has to be joined before the service can say anything on it. The grant must have
    // been made by then too, or the digest is still empty.
    this.socket.join()
    const context_digest = this.context
    this.socket.say({ type: 'session.ready', session_id: 'session', purpose: 'native_approval', context_digest })
  }

  /** What the service was last told to speak, or to listen for. */
  get told(): Record<string, string | null> {
    // Takes the last object sent and passes over entries of other types. Something must have been
    // sent before this is read.
    return this.socket.sent.findLast(sent => typeof sent === 'object') as Record<string, string | null>
  }

  /** Reads the text aloud, whole and as it was given. */
  speak(text = this.told.text): string {
    // Read once, before anything is said: the relay may answer the messages below, and told would
    // then be a different one. Passing another text plays a service that strays from what it was
    // given.
    const { segment_id, review_digest } = this.told
    this.socket.say({ type: 'approval.spoken', segment_id, text, review_digest })
    this.socket.say({ type: 'playback.start', item_id: segment_id })
    this.socket.play(480)
    this.socket.say({ type: 'playback.done', item_id: segment_id })
    return segment_id ?? ''
  }

  listen(): string {
    // Everything but the type is sent back unchanged, so the window that opens is the one that was
    // asked for.
    const { type: _, ...window } = this.told
    this.socket.say({ type: 'approval.listening', ...window })
    return window.listen_id ?? ''
  }

  hear(text: string): void {
    // Call this while the request to listen is still the last message sent, since the ids come
    // from there.
    const { listen_id, review_digest } = this.told
    this.socket.say({ type: 'approval.transcript', listen_id, review_digest, item_id: 'i', final: true, text })
  }
}

export const stateOf = (coordinator: ApprovalReviewCoordinator): ApprovalReviewState => {
  const state = coordinator.current()
  if (!state) throw new Error('There is no review')
  return state
}

/**
 * A label that is not among the actions gives an empty string and no error.
 */
export const choiceOf = (state: ApprovalReviewState, label: string): string =>
  state.actions.find(action => action.label === label)?.choiceId ?? ''
