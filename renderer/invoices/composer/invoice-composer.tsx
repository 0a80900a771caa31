/*
 * Renders the page on which a sales invoice draft is written or changed, and holds its state while
 * it is open. The form starts from the workspace filters, or is filled once from the stored draft.
 * Its company, location and searches make up the request for options, and the answer flows back
 * into the form through `withOptions`. From form, options and stored draft the render derives what
 * may be edited, what blocks saving and which state to show. Saving reads the options anew before
 * it creates an invoice, but sends an existing one with the version it was loaded from.
 */
import { useQueryClient } from '@tanstack/react-query'
import { Save } from 'lucide-react'
import { useCallback, useDeferredValue, useMemo, useState } from 'react'
import { beginning } from '../../../shared/plain-checks.ts'
import { invoiceFields, soughtInInvoices } from '../../../shared/requests/invoices.ts'
import {
  Button,
  ComposerColumns,
  ComposerNotices,
  ComposerSection,
  ComposerToolbar,
  ErrorState,
  failureKind,
  Notice,
  PageLoader,
  RetryButton,
  resolveCurrency,
  TextArea,
  useUnsaved,
} from '../../kit/index.ts'
import { DraftEndNotice, DraftEndState, refreshAfterSave, SaveFailure, useDraftEnd } from '../../record-frame/index.ts'
import {
  navigate,
  pathSegment,
  resolveWarehouseScope,
  SaveButton,
  useAppStore,
  usePassingTime,
  useSaveShortcut,
  useSaving,
  useScopeInView,
} from '../../shell/index.ts'
import {
  createInvoice,
  type OptionsRequest,
  useDraftCurrency,
  useFreshOptions,
  useInvoiceDraft,
  useInvoiceOptions,
} from './composer-queries.ts'
import { CustomerCard } from './customer-card.tsx'
import { useDraftChanges } from './draft-changes.ts'
import { addItem, draftTotals, withoutPrices } from './draft-lines.ts'
import {
  blockedReason,
  cleared,
  type InvoiceForm,
  invoiceOfDraft,
  isAnswerTo,
  isLocationLost,
  locationChoices,
  newInvoice,
  type SalesInvoiceDraft,
  type SalesInvoiceOptions,
  sentInvoice,
  withOptions,
  withScopeInView,
  withToday,
} from './invoice-form.ts'
import { type ChangeLines, LinesCard } from './lines-card.tsx'
import { SettingsCard, TotalsCard } from './side-cards.tsx'
import { useSoughtProducts } from './sought-products.ts'

const LOST_LOCATION = 'This location is no longer available. Choose a permitted location before saving.'

/** Writes a new draft, or changes the one that `invoiceId` names. It submits none. */
export const SalesInvoiceComposer = ({
  invoiceId,
  initialCustomerId,
}: {
  invoiceId?: string
  initialCustomerId?: string
}) => {
  const isNew = invoiceId === undefined
  const session = useAppStore(state => state.session)
  const backend = session?.backend
  const isPlain = backend === 'vyn'
  // The filters are read once with `getState`, without subscribing to them. Later changes of the
  // scope reach the form through `useScopeInView` below, which has its own conditions for letting
  // them in.
  const [form, setForm] = useState(() => newInvoice(session, useAppStore.getState().filters, initialCustomerId))

  // The page may have been left open overnight.
  usePassingTime(useCallback(() => setForm(withToday), []))

  // The draft fills the form once; its version then stays the one that was changed.
  const stored = useInvoiceDraft(invoiceId)
  const [loaded, setLoaded] = useState<SalesInvoiceDraft>()
  // Both states have to change together: `loaded` supplies the version sent on saving and the
  // baseline for `isWritten`, so a form from another version would be compared with, and saved
  // over, the wrong one.
  const load = (draft: SalesInvoiceDraft) => {
    setLoaded(draft)
    setForm(invoiceOfDraft(draft))
  }
  // Sets state during the render, which is sound because `!loaded` turns false at once. Without
  // that guard each refetch of the stored draft would replace what has been typed.
  if (!loaded && stored.settled && stored.draft) load(stored.draft)
  const number = loaded?.number || invoiceId
  const own = useDraftCurrency(isPlain ? undefined : invoiceId)

  const [customerSearch, setCustomerSearch] = useState('')
  // What the server finds for the beginning of an id is compared with the whole.
  const customerQuery = beginning(form.awaitedCustomer || customerSearch.trim(), soughtInInvoices.maximum)
  const sought = useSoughtProducts(form, !own.isAwaited)
  // Company and location go in at once, while the two searches are deferred and may lag behind the
  // typing. This is why an answer's `requestedCustomers` is compared with the current
  // `customerQuery` further down.
  const request: OptionsRequest = {
    company: form.company,
    location: form.location,
    customerQuery: useDeferredValue(customerQuery),
    itemQuery: useDeferredValue(sought.search.trim()),
  }
  const asked = useInvoiceOptions(request)
  // The last options stay in use while others are on their way, and when these fail.
  const [held, setHeld] = useState<SalesInvoiceOptions>()
  const answer = isAnswerTo(asked.data, form) ? asked.data : undefined
  if (answer && answer !== held) setHeld(answer)
  const failure = asked.error ?? sought.error
  // After a change of company or location neither the answer nor the held options match the form,
  // so this is undefined until the right ones arrive. `isReady` needs it, so saving waits as well.
  const options = answer ?? (isAnswerTo(held, form) ? held : undefined)
  // A stored draft must be loaded first, as the form still holds a new invoice's company until
  // then. `withOptions` gives back the same object when nothing changes; the comparison with
  // `form` is what ends the repeated renders.
  if (answer && (isNew || loaded)) {
    // Say customer C-7 is awaited. An answer that was searched for an empty text and lacks C-7
    // leaves it awaited; a finished answer for C-7 without it makes it the missed customer.
    const isSought = !asked.isFetching && !asked.error && answer.requestedCustomers === customerQuery
    const next = withOptions(form, answer, backend, isSought)
    if (next !== form) setForm(next)
  }

  // The permission is taken from the latest stored draft, which refetches may change, and not from
  // the loaded copy. The name is compared too, so that another invoice's answer can't allow
  // editing.
  const mayEdit =
    loaded !== undefined &&
    stored.since &&
    stored.draft?.name === invoiceId &&
    typeof stored.draft?.modified === 'string' &&
    loaded.modified !== '' &&
    stored.draft.actions?.canEdit === true
  const locationLost = isLocationLost(form, session, options)
  const mayWrite = !failure && (isNew ? options?.canCreate === true : mayEdit)
  const blocked = blockedReason(form, sought.isAwaited)

  const readFreshOptions = useFreshOptions()
  const client = useQueryClient()
  const readOptions = () => void client.refetchQueries({ queryKey: ['sales-invoice-options'], type: 'active' })
  const customer = form.customer?.customer_name || form.customer?.name
  const saving = useSaving(
    isNew ? `The new invoice for ${customer}` : `Invoice ${number}`,
    'The invoice draft could not be saved',
    form,
  )
  const { saveChanges, newer, forgetNewer } = useDraftChanges(invoiceId ?? '')
  // Rejects instead of returning a failure, and resolves to the id that the caller navigates to.
  // `mayGoOn` is called between the fresh read and the creation, so if it throws, nothing is
  // created.
  const write = async (mayGoOn: () => void): Promise<string> => {
    if (!isNew) {
      if (!mayEdit || !loaded) throw new Error('Edit permission is no longer available for this draft.')
      // Sends the version that the form was filled from, not that of `stored.draft`: a refetch may
      // have brought a later one, whose changes this form doesn't contain.
      return saveChanges(form, loaded.modified, mayGoOn).catch(failure => {
        // The draft may have been submitted or deleted.
        if (failureKind(failure) !== 'unavailable') void stored.refetch()
        throw failure
      })
    }
    const fresh = await readFreshOptions(request)
    mayGoOn()
    if (!isAnswerTo(fresh, form) || fresh.canCreate !== true) {
      throw new Error('Create permission is no longer available for this company.')
    }
    // The location is checked against the fresh options just for the 'vyn' backend and a location
    // that isn't empty. Elsewhere `withOptions` already replaces or empties one that can't be
    // found.
    const isPlaceless = backend !== 'vyn' || form.location === ''
    if (!isPlaceless && !resolveWarehouseScope(form.location, fresh.warehouses, backend)) throw new Error(LOST_LOCATION)
    return (await createInvoice(sentInvoice(form, false), saving.formKey)).id
  }
  const isReady = options !== undefined && !locationLost && form.awaitedCustomer === '' && blocked === ''
  const canSave = mayWrite && isReady && !saving.running
  const save = () => {
    // The shortcut is given this same function without `canSave`, so the check has to be made here
    // and not just by the button.
    if (!canSave) return
    saving.save(async mayGoOn => {
      const id = await write(mayGoOn)
      refreshAfterSave(client, { domain: 'sales', id })
      return `/sales/${pathSegment(id)}`
    })
  }
  useSaveShortcut(save)
  // Compares what would be sent, so fields such as `today` or `inView` don't count. A new invoice
  // is measured against its own cleared form, which keeps company, location and dates: a discount
  // of 5 counts as written, another invoice date doesn't.
  const isWritten = () => {
    const beginning = isNew ? cleared(form, options) : loaded && invoiceOfDraft(loaded)
    const written = (one: InvoiceForm) => JSON.stringify(sentInvoice(one, !isNew))
    return beginning ? written(form) !== written(beginning) : false
  }
  useUnsaved(isWritten)
  useScopeInView(filters => {
    // `withLocation` sets `inView` to false, so a location chosen in the form isn't overwritten by
    // the scope in view. An invoice with something written in it stays where it is, too.
    if (isNew && form.inView && !sought.isAwaited && !isWritten())
      setForm(now => withScopeInView(now, session, filters))
  })
  // An error of the kind 'unavailable' doesn't count as closed, since it tells nothing about the
  // draft itself. Other kinds do, as does a loaded draft that may no longer be edited.
  const isClosed = stored.error
    ? failureKind(stored.error) !== 'unavailable'
    : loaded !== undefined && stored.since && !mayEdit
  const end = useDraftEnd({
    domain: 'sales',
    id: invoiceId ?? '',
    closed: !isNew && isClosed,
    name: `Invoice ${number}`,
    page: `/sales/${pathSegment(invoiceId ?? '')}`,
    list: '/sales',
  })

  const changeLines = useCallback<ChangeLines>(change => setForm(now => ({ ...now, lines: change(now.lines) })), [])
  const taxRate = options?.taxTemplates.find(({ name }) => name === form.taxTemplate)?.estimatedRate ?? 0
  const totals = useMemo(
    () => draftTotals(form.lines, form.discountPercentage, taxRate),
    [form.lines, form.discountPercentage, taxRate],
  )

  // The early returns start here, below the last hook, because hooks must run in the same order in
  // each render. An ended draft with unsaved changes goes on to the form, so that they stay
  // visible under the notice.
  if (end.sentence && !isWritten()) return <DraftEndState {...end} />
  if (!isNew && !loaded) {
    return stored.error && !stored.isFetching && !end.looking ? (
      <ErrorState message={stored.error.message} retry={() => void stored.refetch()} />
    ) : (
      <PageLoader />
    )
  }
  if (!isNew && stored.settled && !mayEdit && !end.sentence && !end.looking) {
    return <ErrorState message="This Sales Invoice draft is no longer editable." retry={() => void stored.refetch()} />
  }
  if (!held && asked.isLoading) return <PageLoader />
  // Asks for `held` and not `options`, so a failure after a change of company keeps the form on
  // the page. With a lost location the form is shown even without options, as another location is
  // chosen there.
  if (!held && asked.error && !locationLost) {
    return <ErrorState message={asked.error.message} retry={() => void asked.refetch()} />
  }

  const currency =
    own.isUnknown && !own.isAwaited ? '' : resolveCurrency(own.currency, options?.currency, session?.currency)
  // A draft's company stays: its currency is known while another location's options are read.
  const isForeign = own.isAwaited
    ? undefined
    : own.isUnknown || resolveCurrency(own.currency, held?.currency) !== resolveCurrency(held?.currency, own.currency)
  // None is offered at a price that may be in another currency.
  const products = (isForeign !== undefined && options?.items) || []
  const saveLabel = isNew ? 'Save to drafts' : 'Save changes'
  return (
    <>
      <ComposerToolbar
        caption="Sales invoice"
        title={isNew ? 'New invoice' : `Edit ${number}`}
        backLabel="Back to sales"
        blocked={saving.running || !mayWrite ? '' : blocked}
        onBack={() => navigate(isNew ? '/sales' : `/sales/${pathSegment(invoiceId)}`)}
      >
        {isNew && (
          <Button
            disabled={saving.running}
            onClick={() => {
              sought.clear()
              // `cleared` keeps the dates and `withToday` then renews untouched ones. Opened on 3
              // March and cleared on the 4th, both dates become the 4th; an invoice date typed as
              // the 10th stays.
              setForm(now => withToday(cleared(now, options)))
              setCustomerSearch('')
              saving.beginAnew()
            }}
          >
            Clear invoice
          </Button>
        )}
        <SaveButton label={saveLabel} icon={Save} saving={saving.running} canSave={canSave} onSave={save} />
      </ComposerToolbar>
      <ComposerNotices>
        <DraftEndNotice {...end} />
        {!end.sentence && (
          <SaveFailure
            saving={saving}
            newer={newer}
            open={version => {
              // Replaces the form together with its version, so the unsaved changes are gone and
              // the next save is based on the newer draft.
              load(version)
              forgetNewer()
            }}
            mayReplace={false}
            dismissible
          />
        )}
        {form.linesDropped && (
          <Notice tone="warning" onDismiss={() => setForm(now => ({ ...now, linesDropped: false }))}>
            {form.company} uses another currency, so the products were taken out. Add them again at its prices.
          </Notice>
        )}
        {form.missedCustomer && !form.customer && (
          <Notice tone="warning" onDismiss={() => setForm(now => ({ ...now, missedCustomer: undefined }))}>
            {form.company} doesn’t have this customer. Choose another company or customer.
          </Notice>
        )}
        {locationLost && <Notice tone="danger">{LOST_LOCATION}</Notice>}
        {stored.error && !end.sentence && !end.looking && (
          <Notice tone="danger" action={<RetryButton retry={() => void stored.refetch()} />}>
            The latest draft could not be refreshed. Your unsaved changes have been kept.
          </Notice>
        )}
        {held && failure && (
          <Notice tone="danger" action={<RetryButton retry={readOptions} />}>
            Invoice options could not be refreshed. Your draft has been kept.
          </Notice>
        )}
        {isNew && options?.canCreate === false && (
          <Notice tone="danger">You do not have permission to create Sales Invoice drafts for this company.</Notice>
        )}
      </ComposerNotices>
      <ComposerColumns
        busy={saving.running}
        side={
          <>
            <SettingsCard
              form={form}
              isPlain={isPlain}
              companyFixed={!isNew}
              locations={locationChoices(form, session, options)}
              taxTemplates={options?.taxTemplates ?? []}
              onChange={setForm}
            />
            <TotalsCard totals={totals} currency={currency} isPlain={isPlain} />
          </>
        }
      >
        <CustomerCard
          customer={form.customer}
          fixed={!isNew}
          customers={options?.customers ?? []}
          search={customerSearch}
          waiting={options?.requestedCustomers !== customerQuery}
          namesOnly={isPlain && isNew}
          onSearch={setCustomerSearch}
          onChange={customer => setForm(now => ({ ...now, customer, awaitedCustomer: '' }))}
        />
        <LinesCard
          lines={form.lines}
          products={isForeign ? products.map(withoutPrices) : products}
          currency={currency}
          isForeign={isForeign}
          hasDiscounts={!isPlain}
          foundBy={own.isAwaited ? undefined : options?.requestedItems}
          isFresh={!asked.isStale}
          sought={sought}
          onAdd={product => {
            const priced = isForeign ? withoutPrices(product) : product
            setForm(now => ({ ...now, lines: addItem(now.lines, priced, now.location) }))
          }}
          onChange={changeLines}
        />
        <ComposerSection title="Invoice notes" text="Optional information shown with the invoice.">
          <TextArea
            label="Invoice notes"
            quietLabel
            limits={invoiceFields.remarks}
            placeholder="Add payment instructions, delivery notes or a thank-you message…"
            value={form.remarks}
            onChange={event => setForm(now => ({ ...now, remarks: event.target.value }))}
          />
        </ComposerSection>
      </ComposerColumns>
    </>
  )
}
