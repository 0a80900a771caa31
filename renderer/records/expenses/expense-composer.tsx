import { useQuery } from '@tanstack/react-query'
import { Save } from 'lucide-react'
import { useState } from 'react'
import { claimFields } from '../../../shared/requests/expenses.ts'
import {
  Button,
  ComposerColumns,
  ComposerNotices,
  ComposerSection,
  ComposerToolbar,
  ErrorState,
  Notice,
  PageLoader,
  ReadNotice,
  resolveCurrency,
  TextArea,
  useReading,
  useUnsaved,
} from '../../kit/index.ts'
import { navigate, pathSegment, SaveButton, useAppStore, useSaveShortcut, useSaving } from '../../shell/index.ts'
import { OwnerCard, SettingsCard, TotalCard } from './expense-cards.tsx'
import {
  blockedReason,
  claimOfForm,
  cleared,
  companyInView,
  type ExpenseDraft,
  fitted,
  newClaim,
  sentClaim,
} from './expense-form.ts'
import { ExpenseLinesCard } from './expense-lines-card.tsx'
import { expenseOptionsQuery, saveExpense, useExpenseDraft, useExpenseSaved } from './expense-queries.ts'

/** Writes a new claim, or changes the draft that `expenseId` names. It submits none. */
export const ExpenseComposer = ({ expenseId }: { expenseId?: string }) => {
  const isNew = expenseId === undefined
  const session = useAppStore(state => state.session)
  const [draft, setDraft] = useState(() =>
    newClaim(isNew ? companyInView(session, useAppStore.getState().filters) : ''),
  )

  // The stored claim fills the form once. What is read of it later only tells whether it may still be changed.
  const stored = useExpenseDraft(expenseId)
  const [loaded, setLoaded] = useState(isNew)
  if (!loaded && stored.since && stored.query.data) {
    setLoaded(true)
    setDraft(claimOfForm(stored.query.data))
  }

  const asked = useQuery(expenseOptionsQuery(draft.company))
  // The last options stay in use while an account with other rights reads everything anew.
  const options = asked.data ?? draft.fittedTo
  if (loaded && options && options !== draft.fittedTo) setDraft(fitted(draft, options, isNew))

  const tellSaved = useExpenseSaved()
  const saving = useSaving(
    isNew ? 'The new expense claim' : `Expense claim ${expenseId}`,
    'The expense could not be saved',
  )
  const mayWrite = isNew ? options?.canCreate === true : stored.query.data?.actions?.canEdit === true
  const blocked = blockedReason(draft)
  const canSave = loaded && options !== undefined && mayWrite && blocked === '' && !saving.running
  const save = () => {
    if (!canSave) return
    saving.save(async () => {
      const { id } = await saveExpense(expenseId, sentClaim(draft))
      tellSaved()
      return `/expenses/${pathSegment(id)}`
    })
  }
  useSaveShortcut(save)
  useUnsaved(() => {
    const beginning = isNew ? cleared(draft) : stored.query.data && claimOfForm(stored.query.data)
    return beginning !== undefined && JSON.stringify(sentClaim(draft)) !== JSON.stringify(sentClaim(beginning))
  })

  const reading = useReading(stored.query)
  const choices = useReading(asked)
  const failed =
    !isNew && (reading.error || (!loaded && reading.problem)) ? reading : choices.error ? choices : undefined
  if (failed && !stored.query.isFetching) {
    return <ErrorState message={failed.error?.message ?? failed.problem?.message ?? ''} retry={failed.retry} />
  }
  if (!loaded || (!options && asked.isLoading)) return <PageLoader />

  const label = isNew ? 'Save to drafts' : 'Save changes'
  const currency = resolveCurrency(options?.currency, session?.currency)
  /** Who claims and what for has to fit the company's choices at once. */
  const choose = (change: Partial<Pick<ExpenseDraft, 'employee' | 'project' | 'costCenter'>>) =>
    setDraft(now => {
      const next = { ...now, ...change }
      return now.fittedTo ? fitted(next, now.fittedTo, isNew) : next
    })
  return (
    <>
      <ComposerToolbar
        caption="Business expense"
        title={isNew ? 'New Expense' : `Edit ${expenseId}`}
        backLabel="Back to expenses"
        blocked={saving.running || !mayWrite ? '' : blocked}
        onBack={() => navigate(isNew ? '/expenses' : `/expenses/${pathSegment(expenseId)}`)}
      >
        {isNew && (
          <Button
            disabled={saving.running}
            onClick={() => {
              setDraft(cleared)
              saving.forget()
            }}
          >
            Clear expense
          </Button>
        )}
        <SaveButton label={label} icon={Save} saving={saving.running} canSave={canSave} onSave={save} />
      </ComposerToolbar>
      <ComposerNotices>
        {saving.failure && (
          <Notice tone="danger" dismissLabel="Dismiss error" onDismiss={saving.forget}>
            {saving.failure}
          </Notice>
        )}
        {draft.amountsDropped && (
          <Notice tone="warning" onDismiss={() => setDraft(now => ({ ...now, amountsDropped: false }))}>
            {draft.company} uses another currency, so the amounts were taken out. Enter them again in that currency.
          </Notice>
        )}
        {isNew && options && options.canCreate !== true && (
          <Notice tone="danger">You do not have permission to create Expense Claim drafts for this company.</Notice>
        )}
        <ReadNotice problem={reading.problem ?? choices.problem} />
      </ComposerNotices>
      <ComposerColumns
        busy={saving.running}
        side={
          <>
            <SettingsCard draft={draft} options={options} onChange={setDraft} onChoose={choose} />
            <TotalCard draft={draft} currency={currency} />
          </>
        }
      >
        <OwnerCard draft={draft} options={options} />
        <ExpenseLinesCard draft={draft} types={options?.expenseTypes ?? []} currency={currency} onChange={setDraft} />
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
