import { randomUUID } from 'node:crypto'
import { failureKind } from '../../../shared/failures.ts'
import type { AppWindow, PageMessages, Sender, Stop } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import { failureText } from '../../wire.ts'
import type { FromPage, Told } from '../page-protocol.ts'
import type { NativePage } from './host.ts'
import type { MessageFiles } from './message-files.ts'
import { DocumentPort } from './port.ts'

/** What the page's script asks of its window, beside the bridge's own messages. */
export interface Requested {
  told(what: Told, about: string): void
  /** Whether the page may listen. Resolves once the browser knows. */
  microphone(open: boolean): Promise<void>
  /** Before the page learns where they lie. */
  filesGiven(paths: string[]): void
}

type Answerer = Parameters<PageMessages['onRequest']>[0]

interface Context {
  frame: string
  document: string
  /** The page itself, not a frame in it nor a world beside it. */
  isPage: boolean
}

interface Partner {
  sender: Sender
  port: DocumentPort
}

/** The messages between a window and whichever document its page holds. Nobody else is heard. */
export class Conversation implements PageMessages {
  /** The name under which the page's script finds its way to speak, and by which it is known. */
  readonly binding = `orvanta-${randomUUID()}`
  /** The same for what guards the page. */
  readonly guardBinding = `orvanta-${randomUUID()}`

  private readonly signals = new Listeners<[from: Sender, channel: string, value: unknown]>()
  private readonly contexts = new Map<number, Context>()
  private answerer: Answerer | null = null
  private partner: Partner | null = null
  /** How often the page listens at this moment. */
  private listening = 0

  constructor(
    private readonly window: AppWindow,
    private readonly files: MessageFiles,
    private readonly requested: Requested,
    private readonly log: (message: string, context: Record<string, unknown>) => void,
  ) {}

  get hasPartner(): boolean {
    return this.partner !== null
  }

  onRequest(answer: Answerer): Stop {
    this.answerer = answer
    return () => {
      if (this.answerer === answer) this.answerer = null
    }
  }

  onSignal(listener: (from: Sender, channel: string, value: unknown) => void): Stop {
    return this.signals.add(listener)
  }

  send(channel: string, ...payload: [] | [unknown]): void {
    this.partner?.port.send(['event', channel, ...payload])
  }

  attach({ id: page, session }: NativePage): void {
    session.on('Runtime.executionContextCreated', ({ context: { id, uniqueId, auxData } }) => {
      const { frameId, isDefault } = auxData as { frameId: string; isDefault: boolean }
      this.contexts.set(id, { frame: frameId, document: uniqueId, isPage: isDefault && frameId === page })
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (this.isPartner(executionContextId)) this.end()
      this.contexts.delete(executionContextId)
    })
    session.on('Runtime.executionContextsCleared', () => {
      this.contexts.clear()
      this.end()
    })
    session.on('Runtime.consoleAPICalled', ({ executionContextId, args: [name, port, field] }) => {
      const from = this.contexts.get(executionContextId)
      if (name?.value !== this.binding || !from?.isPage || !port?.objectId || !field?.objectId) return
      const partner: Partner = {
        sender: { window: this.window, frame: from.frame, document: from.document, mainFrame: true },
        port: new DocumentPort(session, port.objectId, field.objectId, this.files, {
          deliver: message => {
            if (this.partner === partner) this.hear(partner, message)
          },
          lost: failure => {
            // What a replaced document still had to say or to hear is nobody's any more.
            if (this.partner === partner) this.log('A message was lost', { error: String(failure) })
          },
        }),
      }
      this.partner = partner
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (!this.isPartner(executionContextId)) return
      if (name === this.binding) this.partner?.port.receive(payload)
      else if (name === this.guardBinding) {
        const [, what, about] = /^(\w+)(?: (.*))?$/s.exec(payload) ?? []
        this.requested.told(what as Told, about ?? '')
      }
    })
    session.tell('Runtime.enable')
    // Otherwise the browser notes the place of every Error in the page, and parses whole scripts again to find it. The
    // page's libraries make some while they load. Their own stacks stay.
    session.tell('Runtime.setMaxCallStackSizeToCapture', { size: 0 })
    session.tell('Runtime.addBinding', { name: this.binding })
    session.tell('Runtime.addBinding', { name: this.guardBinding })
  }

  /** The document is gone; until the next one speaks, nobody hears. */
  end(): void {
    if (this.listening > 0) this.requested.microphone(false).catch(() => undefined) // The browser has gone.
    this.listening = 0
    this.partner = null
  }

  private isPartner(context: number): boolean {
    return this.partner !== null && this.contexts.get(context)?.document === this.partner.sender.document
  }

  private hear(partner: Partner, message: FromPage): void {
    const { sender, port } = partner
    if (message[0] === 'request') {
      const [, id, channel, ...value] = message
      this.answer(port, id, async () => {
        if (!this.answerer) throw new Error('This request is not available.')
        return this.answerer(sender, channel, ...value)
      })
    } else if (message[0] === 'signal') this.signals.emit(sender, message[1], message[2])
    else if (message[0] === 'paths')
      this.answer(port, message[1], async () => {
        const paths = await port.paths(message[1])
        this.requested.filesGiven(paths.filter(path => path !== ''))
        return paths
      })
    else if (message[0] === 'microphone') {
      this.listening++
      this.answer(port, message[1], () =>
        this.requested.microphone(true).catch(failure => {
          this.heardEnough()
          throw failure
        }),
      )
    } else if (message[0] === 'microphoneClosed') this.heardEnough()
  }

  /** The page has closed one of its microphones. With the last one its permission to listen ends. */
  private heardEnough(): void {
    if (this.listening > 0 && --this.listening === 0) this.requested.microphone(false).catch(() => undefined) // The browser has gone.
  }

  private answer(port: DocumentPort, id: number, ask: () => Promise<unknown>): void {
    ask()
      .then(value => port.send(['answer', id, value]))
      .catch((failure: unknown) => port.send(['failure', id, failureText(failure), failureKind(failure)]))
  }
}
