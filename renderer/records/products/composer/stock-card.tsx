/*
 * Shows the stock side of the product form, choosing one of three views in a fixed order. A
 * variable product gets only a hint that its variants carry the stock, a saved product gets a
 * read-only table, and a new one may enter opening quantities and costs. Opening rows live in the
 * form's `openingStock`; `OpeningStock` writes them back through `set`, and both subtotals and
 * total are worked out again from them on each render.
 */
import {
  ComposerSection,
  formatDocumentMoney,
  formatQuantity,
  Money,
  NumberField,
  SelectField,
} from '../../../kit/index.ts'
import type { Amount, ProductStock } from '../product-record.ts'
import type { CardProps } from './card-props.ts'
import styles from './product-composer.module.css'

/** What there is of the product, or what it begins with. */
export const StockCard = (props: CardProps & { currency: string }) => {
  const { form, rights } = props
  // Asked before `isNew`, so a variable product gets this hint whether or not it has been saved,
  // and never reaches the stock table or the opening rows below.
  if (form.productType === 'variable') {
    return (
      <ComposerSection title="Variant inventory" text="Stock is tracked on each generated variant.">
        <p className={styles.plain}>
          Save the variable product first, then use each generated variant to receive or adjust stock at your business
          locations.
        </p>
      </ComposerSection>
    )
  }
  // From here on the product has been saved, so its quantities are only displayed; nothing in this
  // branch is given `set`.
  if (!rights.isNew) {
    return (
      <ComposerSection
        title="Business location stock"
        text="Current quantities are read-only here; future movements remain in stock history."
        flush
      >
        <StockTable stock={form.stock ?? []} unit={form.stockUom} />
      </ComposerSection>
    )
  }
  const mayOpen = rights.sees('openingStock')
  // Both must hold: the product keeps stock and the role sees the field. This decides the title,
  // the flush layout and whether the entry table is drawn at all.
  const opens = form.maintainStock && mayOpen
  return (
    <ComposerSection
      title={opens ? 'Opening stock' : 'Product availability'}
      text={
        mayOpen
          ? 'Set the starting quantity and unit cost for each business location.'
          : 'Opening stock is not available for this role.'
      }
      flush={opens}
    >
      {opens ? (
        <OpeningStock {...props} />
      ) : (
        <p className={styles.plain}>This product is available without an opening-stock submission.</p>
      )}
    </ComposerSection>
  )
}

/**
 * Rows are keyed by warehouse, so `stock` should name each one once. Missing reserved or projected
 * quantities read as 0, and an empty list gives a note instead of a bare table head.
 */
const StockTable = ({ stock, unit }: { stock: readonly ProductStock[]; unit: string }) =>
  stock.length === 0 ? (
    <p className={styles.note}>No stock movements recorded yet.</p>
  ) : (
    <table className={styles.table} aria-label="Business location stock">
      <thead>
        <tr>
          <th>Business location</th>
          <th className={styles.figure}>Available</th>
          <th className={styles.figure}>Reserved</th>
          <th className={styles.figure}>Projected</th>
        </tr>
      </thead>
      <tbody>
        {stock.map(({ warehouse, quantity, reservedQuantity, projectedQuantity }) => (
          <tr key={warehouse}>
            <td>
              <strong>{warehouse}</strong>
            </td>
            <td className={styles.figure}>
              {formatQuantity(quantity)} {unit}
            </td>
            <td className={styles.figure}>{formatQuantity(reservedQuantity ?? 0)}</td>
            <td className={styles.figure}>{formatQuantity(projectedQuantity ?? 0)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )

/**
 * `Number('')` is 0, so a row with only one of its two fields filled in is worth 0 rather than
 * NaN. A quantity of 3 at 2.5 gives 7.5.
 */
const worthOf = ({ quantity, valuationRate }: { quantity: Amount; valuationRate: Amount }): number =>
  Number(quantity) * Number(valuationRate)

/**
 * Lists the warehouses from `options`, not the rows of the form, so places without an entry can be
 * filled in too. Seeing the table and changing it are separate rights: without
 * `may('openingStock')` the fields are drawn but disabled.
 */
const OpeningStock = ({ form, options, rights, set, currency }: CardProps & { currency: string }) => {
  const { company, openingStock } = form
  const writable = rights.may('openingStock')
  // An empty company means none has been chosen yet, and then the warehouses of all companies are
  // listed.
  const places = options.warehouses.filter(one => company === '' || one.company === company)
  const money = (value: number) => <Money>{formatDocumentMoney(value, currency)}</Money>
  return (
    <>
      {rights.sees('company') && (
        <div className={styles.company}>
          <SelectField
            label="Company"
            value={company}
            choices={options.companies.map(({ name }) => ({ value: name, label: name }))}
            disabled={!rights.may('company')}
            onChange={chosen => set('company', chosen)}
          />
        </div>
      )}
      <table className={styles.table} aria-label="Opening stock">
        <thead>
          <tr>
            <th>Business location</th>
            <th className={styles.amount}>Quantity</th>
            <th className={styles.amount}>Unit cost</th>
            <th className={styles.figure}>Subtotal</th>
          </tr>
        </thead>
        <tbody>
          {places.map(({ name, company: owner }) => {
            // A warehouse without an entry gets a blank row made for this render. It joins the
            // form only when somebody types into it, so untouched places are not added to
            // `openingStock`.
            const row = openingStock.find(({ warehouse }) => warehouse === name) ?? {
              warehouse: name,
              quantity: '',
              valuationRate: '',
            }
            // Replaces the row by identity, which works because `row` was found in this same
            // array; a blank row matches nothing and is simply appended. The changed row moves to
            // the end, but the table keeps its order, as that comes from `places`. With A at 5 × 2
            // and B at 1 × 4, entering 6 for A leaves B, then A at 6 × 2, and the total becomes
            // 16.
            const enter = (fields: { quantity: Amount } | { valuationRate: Amount }) =>
              set('openingStock', [...openingStock.filter(one => one !== row), { ...row, ...fields }])
            return (
              <tr key={`${owner} ${name}`}>
                <td>
                  <strong>{name}</strong>
                  <small>{owner}</small>
                </td>
                <td>
                  <NumberField
                    label={`${name} opening quantity`}
                    name={`quantity ${name}`}
                    quietLabel
                    min={0}
                    disabled={!writable}
                    value={row.quantity}
                    onChange={value => enter({ quantity: value })}
                  />
                </td>
                <td>
                  <NumberField
                    label={`${name} unit cost`}
                    name={`cost ${name}`}
                    quietLabel
                    min={0.000001}
                    disabled={!writable}
                    value={row.valuationRate}
                    onChange={value => enter({ valuationRate: value })}
                  />
                </td>
                <td className={styles.figure}>{money(worthOf(row))}</td>
              </tr>
            )
          })}
        </tbody>
        <tfoot>
          <tr>
            <th scope="row" colSpan={3}>
              Total opening value
            </th>
            <td className={styles.figure}>{money(openingStock.reduce((sum, row) => sum + worthOf(row), 0))}</td>
          </tr>
        </tfoot>
      </table>
    </>
  )
}
