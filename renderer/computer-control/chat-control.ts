import type { OrvantaBridge } from '../../bridge/index.ts'
import type { ConsentRequest, ControlSession, DesktopActionUpdate } from '../../shared/computer-control/records.ts'
import type { ConsentDecision } from '../../shared/computer-control/tools.ts'
import { messageOf } from '../kit/index.ts'

type Bridge = NonNullable<OrvantaBridge['computerControl']>

export interface ChatControlState {
  /** The action that runs now, whatever chat it is for. */
  session: ControlSession | null
  consent: ConsentRequest | null
  stopping: boolean
  /** The last steps of each chat, in the order in which they began. */
  steps: Readonly<Record<number, readonly DesktopActionUpdate[]>>
}

const MOST_STEPS = 24

/** A known step changes in its place. */
const withStep = (steps: readonly DesktopActionUpdate[], update: DesktopActionUpdate): DesktopActionUpdate[] =>
  steps.some(({ action_id }) => action_id === update.action_id)
    ? steps.map(step => (step.action_id === update.action_id ? update : step))
    : [...steps, update].slice(-MOST_STEPS)

/** What the chat page knows of the assistant's work on this computer. */
export class ChatControl {
  private state: ChatControlState = { session: null, consent: null, stopping: false, steps: {} }
  private readonly listeners = new Set<() => void>()

  constructor(
    private readonly bridge: Bridge | null,
    private readonly onError: (message: string) => void,
  ) {}

  readonly get = (): ChatControlState => this.state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** Hears of everything until the returned function is called. */
  readonly start = (): (() => void) => {
    const { bridge } = this
    if (!bridge) return () => undefined
    let isHere = true
    /** What was told meanwhile is newer than the answer to the question how things stand. */
    let told: Partial<Pick<ChatControlState, 'session' | 'consent'>> = {}
    const hear = (part: typeof told) => {
      told = { ...told, ...part }
      this.change(part)
    }
    const stops = [
      bridge.onStatus(({ session }) => hear({ session })),
      bridge.onConsentRequested(consent => hear({ consent })),
      bridge.onActionUpdated(update => {
        const { steps } = this.state
        this.change({ steps: { ...steps, [update.chat_id]: withStep(steps[update.chat_id] ?? [], update) } })
      }),
    ]
    bridge
      .status()
      .then(({ session, consent }) => {
        if (isHere) this.change({ session, consent, ...told })
      })
      .catch(() => undefined) // The next event tells.
    return () => {
      isHere = false
      for (const stop of stops) stop()
    }
  }

  readonly stop = async (): Promise<void> => {
    if (!this.bridge) return
    this.change({ stopping: true })
    try {
      await this.bridge.stop()
    } catch (failure) {
      this.onError(messageOf(failure, 'Vyn could not be stopped yet.'))
    }
    this.change({ stopping: false })
  }

  /** Rejects when the answer came too late. */
  async decide(id: string, decision: ConsentDecision): Promise<void> {
    await this.bridge?.respondConsent({ id, decision })
    // The next question may stand there already.
    if (this.state.consent?.id === id) this.change({ consent: null })
  }

  private change(part: Partial<ChatControlState>): void {
    this.state = { ...this.state, ...part }
    for (const listener of this.listeners) listener()
  }
}
