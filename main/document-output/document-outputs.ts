import type { Sender } from '../../platform/index.ts'
import { assertRendererApiAccess, invoiceDetailRequest } from '../gateway/index.ts'
import { type DesktopSession, documentOutputScope } from '../identity/index.ts'
import type { SessionParts } from '../session/index.ts'
import { outputNavigationGuard, type ViewGuard } from './navigation-guard.ts'

/** Whoever may open an invoice may have it as a document. */
export const assertInvoiceOutputWorkspace = (session: DesktopSession | null, doctype: string, name: string): void => {
  assertRendererApiAccess(session, invoiceDetailRequest(doctype, name))
}

/** The rule for everything that leaves the application as a document: one at a time, for one user and one view. */
export class DocumentOutputs {
  private inFlight = false

  constructor(private readonly broker: Pick<SessionParts['broker'], 'active' | 'generation' | 'renewing'>) {}

  /** Refuses a second output while this one runs, the dialogs it shows included. */
  async exclusively<T>(work: () => Promise<T>): Promise<T> {
    if (this.inFlight) throw new Error('Another document output is already in progress')
    this.inFlight = true
    try {
      return await work()
    } finally {
      this.inFlight = false
    }
  }

  /** Begins when the request arrives: after a wait, the next view would be taken for the one that asked. */
  async watching<T>(from: Pick<Sender, 'window'>, work: (view: ViewGuard) => Promise<T>): Promise<T> {
    const view = outputNavigationGuard(from)
    try {
      return await work(view)
    } finally {
      view.dispose()
    }
  }

  /** Asks for a document between two looks at whether it may still be shown. */
  async asking<T>(session: DesktopSession, assertCurrent: () => void, ask: () => Promise<T>): Promise<T> {
    const answer = await this.broker.renewing(session, async () => {
      assertCurrent()
      return ask()
    })
    assertCurrent()
    return answer
  }

  /** The active session, if the document that was begun for `expected` may still be shown to it. */
  currentOutputSession(expected: DesktopSession, doctype: string, name: string): DesktopSession {
    const { active } = this.broker
    if (!active || documentOutputScope(active) !== documentOutputScope(expected))
      throw new Error('Your Orvanta session changed while preparing this document. Try again.')
    assertInvoiceOutputWorkspace(active, doctype, name)
    return active
  }

  /** What is to be checked after every wait, from now on. */
  fence(expected: DesktopSession, doctype: string, name: string, view: ViewGuard): () => void {
    const { generation } = this.broker
    return () => {
      this.currentOutputSession(expected, doctype, name)
      if (this.broker.generation !== generation) throw new Error('Your session changed while preparing this document.')
      view.assertCurrent()
    }
  }
}
