/*
 * Draws three cards of the expense composer: who claims, the settings of the whole claim, and its
 * total. They hold no state of their own. Owner and total are read from the draft, while the
 * settings card hands its changes up as functions from one draft to the next. What a change of
 * company or choice does to the rest of the draft is left to `withCompany` and `withChoice`.
 */
import { ComposerSection, cells, DateField, formatDocumentMoney, Money, SelectField } from '../../kit/index.ts'
import { initialFrom, useAppStore } from '../../shell/index.ts'
import styles from './expense-cards.module.css'
import {
  type ClaimChoice,
  type ExpenseClaimForm,
  type ExpenseClaimOptions,
  type ExpenseDraft,
  totalOf,
  withChoice,
  withCompany,
} from './expense-form.ts'

export const OwnerCard = ({ draft, options }: { draft: ExpenseDraft; options?: ExpenseClaimOptions }) => {
  // The draft holds the employee's id. Undefined comes out while the options are missing, when
  // nobody is chosen, or when the id isn't among those offered.
  const employee = options?.employees.find(({ name }) => name === draft.employee)
  return (
    <ComposerSection title="Expense owner" text="The employee claiming this business expense.">
      {employee ? (
        <div className={styles.owner}>
          <span className={cells.avatar} aria-hidden="true">
            {initialFrom(employee.employee_name)}
          </span>
          <span className={cells.stacked}>
            <strong>{employee.employee_name}</strong>
            <small>{employee.name}</small>
          </span>
          <span>{employee.department || 'No department'}</span>
          <span>{employee.company}</span>
        </div>
      ) : (
        <p className={styles.quiet}>
          {options?.employees.length ? 'No employee is chosen.' : 'No active employee is available for this company.'}
        </p>
      )}
    </ComposerSection>
  )
}

/** Also what a stored claim has, though it's no longer offered. */
const withStored = (choices: { value: string; label: string }[], value: string) =>
  choices.some(choice => choice.value === value)
    ? choices
    : [...choices, { value, label: `${value} (no longer offered)` }]

/** What holds for the whole claim. */
export const SettingsCard = ({
  draft,
  options,
  stored,
  onChange,
}: {
  draft: ExpenseDraft
  options?: ExpenseClaimOptions
  /**
   * The claim as the server has it; a new claim has none.
   */
  stored?: ExpenseClaimForm
  /**
   * Takes a function rather than a finished draft, so that a change builds on the latest draft and
   * not on the one this card was rendered with.
   */
  onChange: (change: (draft: ExpenseDraft) => ExpenseDraft) => void
}) => {
  // The empty list is made outside the selector. Inside, it would be a new array at each look,
  // which the store takes for a change.
  const companies = useAppStore(state => state.session?.companies) ?? []
  // Binds the field first, so that employee, project and cost center share one handler.
  const choose = (field: ClaimChoice) => (value: string) => onChange(now => withChoice(now, field, value, stored))
  // A stored project or cost center that is no longer offered stays selectable, marked as such.
  // The employee gets no such entry and has to be one of those offered. An empty employee is
  // called an error where there is somebody to choose.
  return (
    <ComposerSection title="Expense settings">
      <SelectField
        label="Company"
        value={draft.company}
        choices={companies.map(({ name }) => ({ value: name, label: name }))}
        onChange={company => onChange(now => withCompany(now, company, companies))}
      />
      <SelectField
        label="Employee"
        value={draft.employee}
        choices={[
          { value: '', label: 'Select employee' },
          ...(options?.employees ?? []).map(({ name, employee_name }) => ({ value: name, label: employee_name })),
        ]}
        error={draft.employee === '' && options?.employees.length ? 'Choose the employee.' : null}
        onChange={choose('employee')}
      />
      <DateField
        label="Posting date"
        value={draft.postingDate}
        error={draft.postingDate ? null : 'Choose a date.'}
        onChange={postingDate => onChange(now => ({ ...now, postingDate }))}
      />
      <SelectField
        label="Project"
        value={draft.project}
        choices={withStored(
          [
            { value: '', label: 'No project' },
            ...(options?.projects ?? []).map(({ name, project_name }) => ({ value: name, label: project_name })),
          ],
          draft.project,
        )}
        onChange={choose('project')}
      />
      <SelectField
        label="Cost center"
        value={draft.costCenter}
        choices={withStored(
          [
            { value: '', label: 'Company default' },
            ...(options?.costCenters ?? []).map(name => ({ value: name, label: name })),
          ],
          draft.costCenter,
        )}
        onChange={choose('costCenter')}
      />
    </ComposerSection>
  )
}

export const TotalCard = ({ draft, currency }: { draft: ExpenseDraft; currency: string }) => {
  // The wording follows it: '1 expense line', but '2 expense lines'.
  const count = draft.lines.length
  return (
    <ComposerSection title="Total claimed" className={styles.total}>
      <Money>{formatDocumentMoney(totalOf(draft), currency)}</Money>
      <p>
        {count} expense {count === 1 ? 'line' : 'lines'} · the server validates accounts and approval on save.
      </p>
    </ComposerSection>
  )
}
