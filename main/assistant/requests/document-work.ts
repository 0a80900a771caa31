/*
 * Serves the requests about documents prepared in a chat: reading the work, giving feedback on it
 * and opening one document in the browser. Readers separate the target, a chat and an iteration,
 * from anything else before asserting its shape. Opening is the delicate path: it notes the
 * broker's generation, fetches the work, and then compares the session again before any address is
 * opened.
 */
import {
  assertVynAiDocumentFeedback,
  assertVynAiDocumentTarget,
  VYN_AI_DOCUMENT_WORK_LIMIT,
  type VynAiDocumentFeedback,
  type VynAiDocumentTarget,
  vynAiNativeDocumentUrl,
} from '../../../shared/assistant/index.ts'
import { exactObject } from '../../../shared/checks.ts'
import { type DesktopSession, hasSameOutputIdentity } from '../../identity/index.ts'
import { fail } from './input.ts'
import { retryableFailure } from './retryable-failure.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const TARGET = ['chatId', 'iterationId']

const readTarget = (value: unknown): VynAiDocumentTarget => {
  const target = exactObject(value, TARGET, 'That document review request is invalid.')
  assertVynAiDocumentTarget(target)
  return target
}

const readFeedback = (value: unknown): VynAiDocumentFeedback => {
  const feedback = exactObject(value, [...TARGET, 'message', 'clientToken'], 'That feedback request is invalid.')
  assertVynAiDocumentFeedback(feedback)
  return feedback
}

const readSelection = (value: unknown): { target: VynAiDocumentTarget; index: number } => {
  // The index is split off so that the assertion sees only the two fields of a target.
  const { documentIndex, ...target } = exactObject(
    value,
    [...TARGET, 'documentIndex'],
    'That document selection is invalid.',
  )
  assertVynAiDocumentTarget(target)
  // Indexes run from 0 to one below the limit. Whether a document stands at that place is known
  // only once the work has been fetched.
  const isIndex =
    typeof documentIndex === 'number' &&
    Number.isSafeInteger(documentIndex) &&
    documentIndex >= 0 &&
    documentIndex < VYN_AI_DOCUMENT_WORK_LIMIT
  return { target, index: isIndex ? documentIndex : fail('That document is not available.') }
}

/**
 * Companies are matched by exact name, with no trimming or change of case.
 */
const belongsTo = ({ companies }: DesktopSession, company: string): boolean =>
  companies.some(({ name }) => name === company)

/** The business documents that the assistant has prepared in a workspace. */
export const registerDocumentWork = (services: AssistantRequestServices): void => {
  const { requests, broker, vynAi, opener } = services
  const calls = new AssistantCalls(services)
  requests.handle('vynAiDocumentWork', readTarget, target => calls.read(session => vynAi.documentWork(session, target)))
  requests.handle('vynAiDocumentFeedback', readFeedback, async feedback => {
    try {
      // Awaited inside the try so that a rejection reaches the catch and is handed to
      // retryableFailure, which can answer it.
      return await calls.changeChats(session => vynAi.documentFeedback(session, feedback))
    } catch (failure) {
      return retryableFailure(failure, 'Vyn AI could not accept that feedback.')
    }
  })
  requests.handle('vynAiOpenWorkDocument', readSelection, async ({ target, index }) => {
    // Taken before the first wait; read later, it would already include a change of session and
    // the comparison below would prove nothing.
    const { generation } = broker
    const found = await calls.read(async session => {
      if (session.backend !== 'erpnext') return fail('This document belongs to an ERP workspace.')
      const work = await vynAi.documentWork(session, target)
      // Unfinished work gives undefined, as does an index past the end, and both meet the same
      // refusal as a foreign company.
      const document = work.state === 'completed' ? work.documents[index] : undefined
      return document && belongsTo(session, document.company)
        ? { document, session }
        : fail('That completed document is not available to this account.')
    })
    // The session is read afresh after the wait. Its generation, backend, identity and companies
    // must all still fit, because the address is built from this session's site and not from the
    // earlier one's.
    const { active } = broker
    const isSame =
      broker.generation === generation &&
      active?.backend === 'erpnext' &&
      hasSameOutputIdentity(found.session, active) &&
      belongsTo(active, found.document.company)
    if (!isSame) return fail('Your session changed while opening this document.')
    await opener.url(vynAiNativeDocumentUrl(active.siteUrl, found.document))
  })
}
