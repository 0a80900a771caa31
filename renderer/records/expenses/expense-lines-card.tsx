/*
 * Draws the lines of an expense draft as an editable table and reports each edit to `onChange` as
 * a function from one draft to the next. The lines come in through `draft` and aren't copied here:
 * the card's own state is the key of the line to focus and the last announcement. Rows are found
 * by their key, while the position serves for display and labels.
 */
import { Plus, Trash2 } from 'lucide-react'
import { memo, useState } from 'react'
import { claimFields, expenseFields } from '../../../shared/requests/expenses.ts'
import {
  Button,
  ComposerRow,
  ComposerTable,
  DateField,
  IconButton,
  NumberField,
  notNegative,
  SelectField,
  TextField,
  Told,
} from '../../kit/index.ts'
import { type ExpenseDraft, type ExpenseLine, withLine, withNextLine, withoutLine } from './expense-form.ts'
import styles from './expense-lines-card.module.css'

/**
 * Takes a function instead of a finished draft, so a change is worked out from the draft that
 * function is handed, not from the one a row saw when it was last drawn.
 */
type Change = (change: (draft: ExpenseDraft) => ExpenseDraft) => void

/**
 * Same order as the cells in `Line`: a column added here needs a cell there.
 */
const heads = [
  { title: '#', area: 'position' },
  { title: 'Category / date', area: 'category' },
  { title: 'Description', area: 'description' },
  { title: 'Amount', area: 'amount', numeric: true },
  { title: '', area: 'remove' },
]

export const ExpenseLinesCard = ({
  draft: { lines },
  takesFocus,
  types,
  currency,
  onChange,
}: {
  draft: ExpenseDraft
  /**
   * Counts on the first render alone. The key of the line that is first then is kept, so turning
   * this on later, or adding lines, moves no focus.
   */
  takesFocus: boolean
  /**
   * When empty, a missing category shows no error, as there is nothing to choose from.
   */
  types: readonly string[]
  currency: string
  onChange: Change
}) => {
  /** Writing begins in it. */
  const [first] = useState(takesFocus ? lines[0]?.key : undefined)
  const [told, setTold] = useState('')
  // `>=` also covers a draft that already holds more lines than the maximum. The tooltip spells
  // its number out, so a new limit needs a new text there.
  const isFull = lines.length >= claimFields.expenses.maximum
  return (
    <ComposerTable
      title="Expense details"
      text="Add each category, date, purpose and claimed amount."
      heads={heads}
      line={styles.line}
      className={styles.table}
      foot={
        <>
          <Button
            icon={Plus}
            disabled={isFull}
            title={isFull ? 'An expense claim can contain at most 100 lines' : undefined}
            onClick={() => {
              // `lines` is still the list of this render, so the number told is its length plus
              // one: with 2 lines, "Expense 3 added".
              onChange(withNextLine)
              setTold(`Expense ${lines.length + 1} added`)
            }}
          >
            Add another expense
          </Button>
          <Told>{told}</Told>
        </>
      }
    >
      {lines.map((line, index) => (
        <Line
          key={line.key}
          line={line}
          position={index + 1}
          isOnly={lines.length === 1}
          isFirst={line.key === first}
          types={types}
          currency={currency}
          onChange={onChange}
        />
      ))}
    </ComposerTable>
  )
}

/** With a hundred of them, only the one that is being written is drawn again. */
const Line = memo(
  ({
    line: { key, expenseDate, expenseType, description, amount },
    position,
    isOnly,
    isFirst,
    types,
    currency,
    onChange,
  }: {
    /**
     * `memo` compares props by identity: a row is skipped only if its line object, `types` and
     * `onChange` are the same ones as before.
     */
    line: ExpenseLine
    position: number
    /**
     * Blocks the remove button, so this card can't leave a claim without lines.
     */
    isOnly: boolean
    isFirst: boolean
    types: readonly string[]
    currency: string
    onChange: Change
  }) => {
    const name = `Expense ${position}`
    // Sends just the changed field, with the key to find the line by, as a position may have
    // shifted.
    const update = (change: Partial<ExpenseLine>) => onChange(draft => withLine(draft, key, change))
    // The errors follow from the current values, so a line without a date shows its error at once,
    // touched or not. An amount of 0 counts as not entered and shows as an empty field.
    return (
      <ComposerRow className={styles.line}>
        <span role="cell" className={styles.position}>
          {position}
        </span>
        <span role="cell" className={styles.category}>
          <SelectField
            label={`${name} category`}
            quietLabel
            autoFocus={isFirst}
            value={expenseType}
            choices={[{ value: '', label: 'Select category' }, ...types.map(type => ({ value: type, label: type }))]}
            error={expenseType === '' && types.length > 0 ? 'Choose a category.' : null}
            onChange={type => update({ expenseType: type })}
          />
          <DateField
            label={`${name} date`}
            quietLabel
            value={expenseDate}
            error={expenseDate ? null : 'Choose a date.'}
            onChange={date => update({ expenseDate: date })}
          />
        </span>
        <span role="cell" className={styles.description}>
          <TextField
            label={`${name} description`}
            quietLabel
            limits={expenseFields.description}
            placeholder="What was this expense for?"
            value={description}
            onChange={event => update({ description: event.target.value })}
          />
        </span>
        <span role="cell" className={styles.amount}>
          <NumberField
            label={`${name} amount`}
            quietLabel
            before={currency}
            min={0.01}
            max={expenseFields.amount.maximum}
            value={amount === 0 ? '' : amount}
            onChange={value => update({ amount: notNegative(value) })}
          />
        </span>
        <span role="cell" className={styles.remove}>
          <IconButton
            label={`Remove expense ${position}`}
            icon={Trash2}
            disabled={isOnly}
            onClick={() => onChange(draft => withoutLine(draft, key))}
          />
        </span>
      </ComposerRow>
    )
  },
)
