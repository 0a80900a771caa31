/*
 * Holds one expense claim as draft state and draws the cards that edit it. A new claim starts from
 * the company in view, while a stored one is filled in from its query before the form appears. The
 * options of the draft's company are queried separately, and the draft is refitted whenever
 * another options object arrives. The cards hand their changes to `setDraft`; saving sends the
 * draft through `write` and then refreshes what was read of expenses.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { Save } from 'lucide-react'
import { useCallback, useState } from 'react'
import { claimFields } from '../../../shared/requests/expenses.ts'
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
  ReadNotice,
  resolveCurrency,
  TextArea,
  useReading,
  useUnsaved,
} from '../../kit/index.ts'
import { DraftEndNotice, DraftEndState, refreshAfterSave, SaveFailure, useDraftEnd } from '../../record-frame/index.ts'
import {
  navigate,
  pathSegment,
  SaveButton,
  useAppStore,
  usePassingTime,
  useSaveShortcut,
  useSaving,
  useScopeInView,
} from '../../shell/index.ts'
import { CLOSED, mayChange, useClaimChanges } from './claim-changes.ts'
import { OwnerCard, SettingsCard, TotalCard } from './expense-cards.tsx'
import {
  blockedReason,
  claimOfForm,
  cleared,
  companyInView,
  type ExpenseClaimForm,
  fitted,
  newClaim,
  sentClaim,
  withToday,
} from './expense-form.ts'
import { ExpenseLinesCard } from './expense-lines-card.tsx'
import { createExpense, expenseOptionsQuery, useExpenseDraft } from './expense-queries.ts'

/** Writes a new claim, or changes the draft that `expenseId` names. It submits none. */
export const ExpenseComposer = ({ expenseId }: { expenseId?: string }) => {
  const isNew = expenseId === undefined
  const session = useAppStore(state => state.session)
  const [draft, setDraft] = useState(() =>
    newClaim(isNew ? companyInView(session, useAppStore.getState().filters) : ''),
  )

  // The page may have been left open overnight.
  usePassingTime(useCallback(() => setDraft(withToday), []))

  // The stored claim fills the form once. What is read of it later only tells whether it may still be changed.
  const stored = useExpenseDraft(expenseId)
  // The version that the form was last filled from. `isWritten`, `fitted` and `saveChanges` all
  // take it as their base, so it has to change together with the draft, as `load` does.
  const [shown, setShown] = useState<ExpenseClaimForm>()
  const load = (form: ExpenseClaimForm) => {
    setShown(form)
    setDraft(claimOfForm(form))
  }
  // Setting state while rendering makes React render again before it shows anything. `!shown` ends
  // this after one load, so a later refetch can't overwrite what has been typed.
  if (!isNew && !shown && stored.since && stored.query.data) load(stored.query.data)
  const loaded = isNew || shown !== undefined

  const asked = useQuery(expenseOptionsQuery(draft.company))
  // The last options stay in use while an account with other rights reads everything anew.
  const options = asked.data ?? draft.fittedTo
  // Compared by identity: `fitted` stores `options` in `fittedTo`, so the next render finds them
  // equal and the loop ends. `loaded` keeps the empty placeholder draft of a stored claim from
  // being fitted.
  if (loaded && options && options !== draft.fittedTo) setDraft(fitted(draft, options, shown))

  const client = useQueryClient()
  const saving = useSaving(
    isNew ? 'The new expense claim' : `Expense claim ${expenseId}`,
    'The expense could not be saved',
    draft,
  )
  const { saveChanges, newer, isUnread, forgetNewer } = useClaimChanges(expenseId ?? '')
  const write = async (mayGoOn: () => void): Promise<string> => {
    if (!shown) return (await createExpense(sentClaim(draft), saving.formKey)).id
    try {
      return await saveChanges(draft, shown, mayGoOn)
    } catch (failure) {
      // The claim may have been submitted or deleted.
      if (failureKind(failure) !== 'unavailable') void stored.query.refetch()
      // Thrown again so that `saving.save` learns of the failure. The refetch isn't awaited; its
      // result reaches `mayWrite` and `isClosed` in a later render.
      throw failure
    }
  }
  const mayWrite = isNew ? options?.canCreate === true : mayChange(stored.query.data)
  const blocked = blockedReason(draft)
  const canSave = loaded && options !== undefined && mayWrite && blocked === '' && !saving.running
  const save = () => {
    // The shortcut gets this function without `canSave`, so the condition has to be checked here
    // as well as on the button.
    if (!canSave || isUnread()) return
    saving.save(async mayGoOn => {
      const id = await write(mayGoOn)
      refreshAfterSave(client, { domain: 'expenses', id })
      return `/expenses/${pathSegment(id)}`
    })
  }
  useSaveShortcut(save)
  const isWritten = () => {
    // `cleared` keeps the draft's company, so the company field itself never differs; employee,
    // categories and line dates are compared with the usual ones. A stored claim that isn't loaded
    // yet has no beginning and counts as unwritten.
    const beginning = isNew ? cleared(draft) : shown && claimOfForm(shown)
    // Drafts can't be compared directly, since `cleared` gives its line a new random key.
    // `sentClaim` leaves keys out and builds both sides in the same property order. Changing an
    // amount from 0 to 12.5 counts as written; setting it back to 0 doesn't.
    return beginning !== undefined && JSON.stringify(sentClaim(draft)) !== JSON.stringify(sentClaim(beginning))
  }
  useUnsaved(isWritten)
  /** Whoever is busy in the header goes on there; whoever has chosen the company here goes on in the lines. */
  const [takesFocus, setTakesFocus] = useState(true)
  useScopeInView(filters => {
    if (!isNew || !draft.inView || isWritten()) return
    setTakesFocus(false)
    // `fittedTo` goes first, so that `cleared` leaves employee and category empty. Otherwise the
    // old company's usual ones would be filled in, and `fitted` would take them for choices when
    // the new options arrive.
    setDraft(now => ({ ...cleared({ ...now, fittedTo: undefined }), company: companyInView(session, filters) }))
  })
  const { error } = stored.query
  // An "unavailable" failure tells nothing about the claim, so it doesn't close it; other failures
  // do.
  const isClosed = error ? failureKind(error) !== 'unavailable' : shown !== undefined && stored.since && !mayWrite
  const end = useDraftEnd({
    domain: 'expenses',
    id: expenseId ?? '',
    closed: !isNew && isClosed,
    name: `Expense claim ${expenseId}`,
    page: `/expenses/${pathSegment(expenseId ?? '')}`,
    list: '/expenses',
  })

  const reading = useReading(stored.query)
  const choices = useReading(asked)
  const failed =
    !isNew && (reading.error || (!loaded && reading.problem)) ? reading : choices.error ? choices : undefined
  // Once something is written, the form stays on screen with `DraftEndNotice` above it instead of
  // being replaced.
  if (end.sentence && !isWritten()) return <DraftEndState {...end} />
  if (failed && !stored.query.isFetching && !end.looking && !end.sentence) {
    return <ErrorState message={failed.error?.message ?? failed.problem?.message ?? ''} retry={failed.retry} />
  }
  // Choosing another company can lead here too, as `withCompany` removes `fittedTo` and no options
  // are left until the new ones load. The draft survives because its state lives in this
  // component, not in the cards.
  if (!loaded || (!options && asked.isLoading)) return <PageLoader />

  const label = isNew ? 'Save to drafts' : 'Save changes'
  const currency = resolveCurrency(options?.currency, session?.currency)
  return (
    <>
      <ComposerToolbar
        caption="Business expense"
        title={isNew ? 'New Expense' : `Edit ${expenseId}`}
        backLabel="Back to expenses"
        blocked={saving.running || end.looking || end.sentence ? '' : mayWrite ? blocked : isClosed ? CLOSED : ''}
        onBack={() => navigate(isNew ? '/expenses' : `/expenses/${pathSegment(expenseId)}`)}
      >
        {isNew && (
          <Button
            disabled={saving.running}
            onClick={() => {
              // Clearing comes first because `withToday` leaves a begun claim alone. A claim
              // opened on the 3rd and cleared on the 4th moves to the 4th, but a posting date
              // chosen by hand stays.
              setDraft(now => withToday(cleared(now)))
              saving.beginAnew()
            }}
          >
            Clear expense
          </Button>
        )}
        <SaveButton label={label} icon={Save} saving={saving.running} canSave={canSave} onSave={save} />
      </ComposerToolbar>
      <ComposerNotices>
        <DraftEndNotice {...end} />
        {!end.sentence && (
          <SaveFailure
            saving={saving}
            newer={newer}
            open={version => {
              // Replaces everything typed with the newer version and makes it the new base. The
              // loaded draft has no `fittedTo`, so the next render fits it again.
              load(version)
              forgetNewer()
            }}
            dismissible
          />
        )}
        {draft.amountsDropped && (
          <Notice tone="warning" onDismiss={() => setDraft(now => ({ ...now, amountsDropped: false }))}>
            {draft.company} uses another currency, so the amounts were taken out. Enter them again in that currency.
          </Notice>
        )}
        {isNew && options && options.canCreate !== true && (
          <Notice tone="danger">You do not have permission to create Expense Claim drafts for this company.</Notice>
        )}
        <ReadNotice problem={(!end.looking && !end.sentence && reading.problem) || choices.problem} />
      </ComposerNotices>
      <ComposerColumns
        busy={saving.running}
        side={
          <>
            <SettingsCard draft={draft} options={options} stored={shown} onChange={setDraft} />
            <TotalCard draft={draft} currency={currency} />
          </>
        }
      >
        <OwnerCard draft={draft} options={options} />
        <ExpenseLinesCard
          draft={draft}
          takesFocus={takesFocus || !draft.inView}
          types={options?.expenseTypes ?? []}
          currency={currency}
          onChange={setDraft}
        />
        <ComposerSection title="Expense notes" text="Optional context for the approver or accounts team.">
          <TextArea
            label="Expense notes"
            quietLabel
            limits={claimFields.remark}
            placeholder="Add a business reason, receipt reference or reimbursement note…"
            value={draft.remark}
            onChange={event => setDraft(now => ({ ...now, remark: event.target.value }))}
          />
        </ComposerSection>
      </ComposerColumns>
    </>
  )
}
