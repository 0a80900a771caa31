/*
 * Shows one business record, in a drawer or as a full page. `useRecordActions` reads the record
 * and works out what may be done with it, and `useReading` turns the same query into a loading
 * line, an error or a notice above the fields. Fields, actions, line items and histories appear
 * only with a detail and without an error. The small functions before the component derive the
 * header's note, the target of the mail history and the record's own path from the props and the
 * actions. Turning and closing both ask `isLocked` first.
 */
import type { CommunicationTarget } from '../../shared/communications.ts'
import { numberOf, type RecordDomain } from '../../shared/records.ts'
import type { CommunicationHistoryProps } from '../communications/index.ts'
import { ErrorState, ReadNotice, resolveCurrency, Spinner, useReading } from '../kit/index.ts'
import { DetailFrame, LineItems, RecordFields } from '../record-frame/index.ts'
import {
  lazyPage,
  navigate,
  pathSegment,
  releaseInventoryAccess,
  sessionHintsVynAi,
  useAppStore,
} from '../shell/index.ts'
import { ActionRow } from './action-row.tsx'
import { InvoicePanels } from './invoice-panels.tsx'
import type { PerformanceTarget } from './performance-panel.tsx'
import { type RecordActions, type RecordDetailProps, useRecordActions } from './record-actions.ts'
import styles from './record-detail.module.css'
import { InventoryHistory } from './stock-history.tsx'

/** Its charts are heavy, and the drawer has none. */
const RecordPerformancePanel = lazyPage<PerformanceTarget>(
  async () => (await import('./performance-panel.tsx')).RecordPerformancePanel,
  () => null,
)

/**
 * Only its props are imported at the top, and a type import leaves nothing at run time, so the
 * mail code isn't pulled in from there.
 */
const CommunicationHistory = lazyPage<CommunicationHistoryProps>(
  async () => (await import('../communications/index.ts')).CommunicationHistory,
  () => null,
)

/** What can be done with the record, in a few words. */
const noteOf = ({ places, running }: RecordActions, domain: RecordDomain): string => {
  // A running action can drop out of `places` while its record is read again or its queries are
  // disabled. Asking for it by name keeps the note from falling back to `Read only` meanwhile.
  const isRunning = (...names: (typeof running)[]) => names.includes(running)
  // Drafts come before output: `isPrintable` doesn't look at `docstatus`, so a draft that can be
  // printed would match both.
  if (places.editInvoice || places.deleteInvoice || isRunning('invoice')) {
    return 'Live sales invoice draft · Draft actions available'
  }
  if (places.output || isRunning('print', 'pdf')) {
    const invoice = domain === 'purchases' ? 'purchase invoice' : 'sales invoice'
    // If only the running action led here, `places.output` is false and the note is shortened to
    // `PDF available`.
    return `Live ${invoice} · ${places.output ? 'Print and PDF' : 'PDF'} available`
  }
  // The flags of an expense rest on the detail alone and not on `since`, so they need no look at
  // the running action.
  if (places.editExpense || places.deleteExpense) return 'Live draft · Draft actions available'
  if (places.deleteContact || isRunning('contact')) return 'Live contact · Delete available'
  if (places.editProduct || places.deleteProduct || isRunning('product')) {
    return 'Live product · Product actions available'
  }
  return 'Live record · Read only'
}

/** The mail that can be about it. */
const mailTarget = ({ domain, contactKind, id }: RecordDetailProps): CommunicationTarget | null => {
  // The kind is part of a contact's target, so a contact without one has no mail history.
  if (domain === 'contacts') return contactKind ? { domain, name: id, contactKind } : null
  // Other domains, such as expenses and projects, get null and with it no mail history.
  return domain === 'inventory' || domain === 'sales' || domain === 'purchases' ? { domain, name: id } : null
}

/** Where a record has a page of its own besides the drawer. */
const ownPath = ({ domain, contactKind, id }: RecordDetailProps): string | null => {
  // The id `A/1` gives `/inventory/A%2F1`, to which the full page adds `/full`. Where this
  // function returns null, the frame gets no `onTurn`.
  if (domain === 'inventory') return `/inventory/${pathSegment(id)}`
  return domain === 'contacts' ? `/contacts/${contactKind}/${pathSegment(id)}` : null
}

/** One business record as the server tells it. It is created anew for each record. */
export const ReadOnlyRecordDetail = (props: RecordDetailProps) => {
  const { domain, contactKind, id, fullPage, onClose } = props
  const session = useAppStore(state => state.session)
  const actions = useRecordActions(props)
  const { record, isLocked } = actions
  const detail = record.data
  const { loading, error, retry, problem } = useReading(record.query)
  const currency = resolveCurrency(detail?.currency, session?.currency)
  const showInventoryHistory = domain === 'inventory' && session !== null && releaseInventoryAccess(session).history
  const path = ownPath(props)
  const mail = mailTarget(props)

  // The handlers call `isLocked()` at the moment of the click, as `actions.locked` is only as
  // recent as the last render. `InvoicePanels` stands outside the checks for the detail, so it is
  // mounted during loading and after an error too. The stock history waits for a successful read
  // of the record and ends with `alive`, so that a deletion doesn't set off another read of it.
  return (
    <DetailFrame
      kind={detail?.doctype ?? domain}
      label={detail ? `${detail.doctype} details` : 'Record details'}
      title={detail?.title || id}
      id={detail ? numberOf(detail) : id}
      status={error ? null : detail && (detail.status || 'Active')}
      note={noteOf(actions, domain)}
      fullPage={fullPage}
      onTurn={path === null ? undefined : () => isLocked() || navigate(fullPage ? path : `${path}/full`)}
      locked={actions.locked}
      onClose={() => isLocked() || onClose()}
    >
      {loading && (
        <p role="status" className={styles.quiet}>
          <Spinner /> Loading from Orvanta…
        </p>
      )}
      {error && <ErrorState message={error.message} retry={retry} />}
      {detail && !error && (
        <>
          <ReadNotice problem={problem} />
          <RecordFields fields={detail.fields} currency={currency} />
        </>
      )}
      <InvoicePanels actions={actions} id={id} />
      {detail && !error && (
        <>
          <ActionRow actions={actions} title={detail.title} number={numberOf(detail)} target={props} />
          {fullPage && (domain === 'inventory' || (domain === 'contacts' && contactKind)) && (
            <RecordPerformancePanel domain={domain} contactKind={contactKind} id={id} />
          )}
          <LineItems lines={detail.lineItems} currency={currency} />
          {showInventoryHistory && <InventoryHistory id={id} enabled={actions.alive && record.query.isSuccess} />}
          {mail && sessionHintsVynAi(session) && <CommunicationHistory target={mail} />}
        </>
      )}
    </DetailFrame>
  )
}
