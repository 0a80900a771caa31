/*
 * Renders two cards beside an invoice: the settings that hold for the whole of it and its
 * estimated totals. Neither card keeps form state. Values come in as props, and each edit leaves
 * through onChange as a function from the current form to the next one. Company, location and,
 * outside plain mode, the posting date go through the with… helpers, while the other fields are
 * merged in directly. TotalsCard only formats amounts that were worked out before.
 */
import { invoiceFields } from '../../../shared/requests/invoices.ts'
import {
  ComposerSection,
  DateField,
  formatDocumentMoney,
  Money,
  NumberField,
  SelectField,
  TextField,
} from '../../kit/index.ts'
import { type ScopeOption, useAppStore } from '../../shell/index.ts'
import { type DraftTotals, percentageOf, wrongPercentage } from './draft-lines.ts'
import {
  type InvoiceForm,
  isDueTooLate,
  latestDueDate,
  type TaxTemplate,
  withCompany,
  withLocation,
  withPostingDate,
} from './invoice-form.ts'
import styles from './side-cards.module.css'

/**
 * Only an empty string is reported; whether a date that is there makes sense isn't checked here.
 */
const missing = (date: string) => (date ? null : 'Choose a date.')

/** What holds for the whole invoice. */
export const SettingsCard = ({
  form,
  isPlain,
  companyFixed,
  locations,
  taxTemplates,
  onChange,
}: {
  form: InvoiceForm
  /** The business keeps only a date, no terms, taxes or discounts. */
  isPlain: boolean
  /**
   * Locks the company alone; the location and the other fields can still be changed.
   */
  companyFixed: boolean
  locations: readonly ScopeOption[]
  taxTemplates: readonly TaxTemplate[]
  /**
   * Takes a change instead of a finished form, so it can be applied to the latest form and doesn't
   * put back values from an older render.
   */
  onChange: (change: (form: InvoiceForm) => InvoiceForm) => void
}) => {
  // The fallback stands outside the selector, which would otherwise hand back a new array each
  // time it ran. Without a session there are no companies to choose from.
  const companies = useAppStore(state => state.session?.companies) ?? []
  const choices = companies.map(({ name }) => ({ value: name, label: name }))
  // A shallow merge: fields that aren't named keep their value, and one named as undefined is
  // cleared. That is how choosing a due date by hand drops chosenDueDate. In plain mode one date
  // is written to both postingDate and dueDate, since no due date is shown there.
  const set = (change: Partial<InvoiceForm>) => onChange(now => ({ ...now, ...change }))
  return (
    <ComposerSection title="Invoice settings">
      <SelectField
        label="Company"
        value={form.company}
        choices={choices}
        disabled={companyFixed}
        onChange={company => onChange(now => withCompany(now, company, companies))}
      />
      <SelectField
        label="Business location"
        value={form.location}
        choices={locations}
        onChange={location => onChange(now => withLocation(now, location))}
      />
      {isPlain ? (
        <DateField
          label="Invoice date"
          value={form.postingDate}
          error={missing(form.postingDate)}
          onChange={date => set({ postingDate: date, dueDate: date })}
        />
      ) : (
        <>
          <div className={styles.pair}>
            <DateField
              label="Invoice date"
              value={form.postingDate}
              error={missing(form.postingDate)}
              onChange={date => onChange(now => withPostingDate(now, date))}
            />
            <DateField
              label="Due date"
              value={form.dueDate}
              min={form.postingDate}
              max={latestDueDate(form)}
              error={isDueTooLate(form) ? 'An invoice is due within two years.' : missing(form.dueDate)}
              onChange={dueDate => set({ dueDate, chosenDueDate: undefined })}
            />
          </div>
          <TextField
            label="Reference"
            placeholder="PO or external reference"
            limits={invoiceFields.reference}
            value={form.reference}
            onChange={event => set({ reference: event.target.value })}
          />
          <div className={styles.named}>
            <SelectField
              label="Tax template"
              value={form.taxTemplate}
              choices={[
                { value: '', label: 'No tax template' },
                ...taxTemplates.map(({ name, title }) => ({ value: name, label: title })),
              ]}
              onChange={taxTemplate => set({ taxTemplate })}
            />
            <NumberField
              label="Invoice discount"
              unit="%"
              min={0}
              max={100}
              value={form.discountPercentage}
              error={wrongPercentage(form.discountPercentage)}
              onChange={value => set({ discountPercentage: percentageOf(value) })}
            />
          </div>
        </>
      )}
    </ComposerSection>
  )
}

/**
 * Adds nothing up itself. In plain mode only the total is shown, so it has to be complete when it
 * arrives.
 */
export const TotalsCard = ({
  totals,
  currency,
  isPlain,
}: {
  totals: DraftTotals
  currency: string
  isPlain: boolean
}) => {
  // The discount is expected without a sign, as the markup puts the minus in front: 15 is shown as
  // "- " and the formatted 15. NaN gets no minus. A tax rate of 19 adds "(19%)" to its label, and
  // 0 adds nothing.
  const { subtotal, discount, tax, total, taxRate } = totals
  const money = (value: number) => <Money>{formatDocumentMoney(value, currency)}</Money>
  return (
    <section className={styles.totals} aria-label="Draft estimate">
      <dl>
        {!isPlain && (
          <>
            <div>
              <dt>Estimated subtotal</dt>
              <dd>{money(subtotal)}</dd>
            </div>
            <div>
              <dt>Estimated invoice discount</dt>
              <dd>
                {!Number.isNaN(discount) && '- '}
                {money(discount)}
              </dd>
            </div>
            <div>
              <dt>Estimated tax {taxRate !== 0 && `(${taxRate}%)`}</dt>
              <dd>{money(tax)}</dd>
            </div>
          </>
        )}
        <div>
          <dt>Estimated total</dt>
          <dd>{money(total)}</dd>
        </div>
      </dl>
      <p>Preview only. The server calculates the authoritative taxes and totals after the draft is saved.</p>
    </section>
  )
}
