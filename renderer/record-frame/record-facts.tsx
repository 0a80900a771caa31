import type { RecordDetail, RecordField } from '../../shared/records.ts'
import { classes, formatDocumentMoney, formatLineCell, formatNumber, Money, resolveCurrency } from '../kit/index.ts'
import styles from './record-facts.module.css'

/** The text of one field. `currency` is the record's own, for amounts that name none. */
export const displayField = ({ field, value, type, currency: own }: RecordField, currency: string): string => {
  if (type === 'Check') return value ? 'Yes' : 'No'
  if (typeof value !== 'number') return String(value)
  if (type !== 'Currency') return `${formatNumber(value)}${/percent/.test(field) ? '%' : ''}`
  return formatDocumentMoney(value, resolveCurrency(own, currency))
}

/** What is known of a record, as label and value. */
export const RecordFields = ({ fields, currency }: { fields: readonly RecordField[]; currency: string }) => (
  <dl className={styles.fields}>
    {fields.map(field => {
      const text = displayField(field, currency)
      return (
        <div key={field.field}>
          <dt>{field.label}</dt>
          <dd>{field.type === 'Currency' && typeof field.value === 'number' ? <Money>{text}</Money> : text}</dd>
        </div>
      )
    })}
  </dl>
)

/** Short and without a blank, it would break at its hyphens. */
const isCode = (text: string): boolean => text.length <= 24 && !text.includes(' ')

/** A document's lines. The first one names the columns. */
export const LineItems = ({ lines, currency }: { lines: RecordDetail['lineItems']; currency: string }) => {
  const [first] = lines
  if (!first) return null
  const columns = Object.keys(first).map(key => ({ key, numeric: typeof first[key] === 'number' }))
  return (
    <section aria-label="Line items" className={styles.section}>
      <h2>Line items</h2>
      <div className={styles.scroller}>
        <table className={styles.table}>
          <thead>
            <tr>
              {columns.map(({ key, numeric }) => (
                <th key={key} scope="col" className={classes(numeric && styles.numeric)}>
                  {key.replaceAll('_', ' ')}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {lines.map((line, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a document's lines have no names and keep their order
              <tr key={place}>
                {columns.map(({ key, numeric }) => {
                  const text = formatLineCell(key, line[key], currency)
                  return (
                    <td key={key} className={classes(numeric && styles.numeric, isCode(text) && styles.code)}>
                      {typeof line[key] === 'number' ? <Money>{text}</Money> : text}
                    </td>
                  )
                })}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </section>
  )
}
