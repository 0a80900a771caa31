import type { Sender } from '../../platform/index.ts'
import { assertRendererApiAccess, invoiceDetailRequest } from '../gateway/index.ts'
import { type DesktopSession, documentOutputScope, SessionExpiredError } from '../identity/index.ts'
import type { SessionParts } from '../session/index.ts'
import { outputNavigationGuard, type ViewGuard } from './navigation-guard.ts'

/** Whoever may open an invoice may have it as a document. */
export const assertInvoiceOutputWorkspace = (session: DesktopSession | null, doctype: string, name: string): void => {
  assertRendererApiAccess(session, invoiceDetailRequest(doctype, name))
}

/** The rule for everything that leaves the application as a document: one at a time, for one user and one view. */
export class DocumentOutputs {
  private inFlight = false

  constructor(private readonly broker: Pick<SessionParts['broker'], 'active' | 'generation' | 'afterRefusal'>) {}

  /** Refuses a second output while this one runs, the dialogs it shows included. */
  async exclusively<T>(from: Pick<Sender, 'window'>, work: (view: ViewGuard) => Promise<T>): Promise<T> {
    if (this.inFlight) throw new Error('Another document output is already in progress')
    this.inFlight = true
    try {
      return await this.watching(from, work)
    } finally {
      this.inFlight = false
    }
  }

  /** For what may run beside an output. */
  async watching<T>(from: Pick<Sender, 'window'>, work: (view: ViewGuard) => Promise<T>): Promise<T> {
    const view = outputNavigationGuard(from)
    try {
      return await work(view)
    } finally {
      view.dispose()
    }
  }

  /** Ends the session whose request for a document was refused; the dashboards that are kept of it stay. */
  async noticingExpiry<T>(session: DesktopSession, work: Promise<T>): Promise<T> {
    try {
      return await work
    } catch (failure) {
      if (failure instanceof SessionExpiredError) throw await this.broker.afterRefusal(failure, session, false)
      throw failure
    }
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
