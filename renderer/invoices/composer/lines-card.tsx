import { ChevronDown, Package, Trash2 } from 'lucide-react'
import { type CSSProperties, memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { soughtInInvoices } from '../../../shared/requests/invoices.ts'
import {
  ComposerRow,
  ComposerTable,
  classes,
  comeIntoView,
  formatDocumentMoney,
  IconButton,
  Money,
  Notice,
  NumberField,
  notNegative,
  PlainIconButton,
  SearchChoices,
  SelectField,
  Told,
} from '../../kit/index.ts'
import {
  changeUnit,
  type InvoiceDraftLine,
  isQuantityValid,
  lineEstimate,
  type ProductOption,
  percentageOf,
  productNote,
  removeLine,
  updateLine,
  wrongPercentage,
} from './draft-lines.ts'
import styles from './lines-card.module.css'
import { type SoughtProducts, soughtAs } from './sought-products.ts'

export type ChangeLines = (change: (lines: readonly InvoiceDraftLine[]) => InvoiceDraftLine[]) => void

const headsOf = (hasDiscounts: boolean) => [
  { title: '#', area: 'position' },
  { title: 'Product', area: 'product' },
  { title: 'Quantity / unit', area: 'quantity' },
  { title: 'Price', area: 'price', numeric: true },
  ...(hasDiscounts ? [{ title: 'Discount', area: 'discount', numeric: true }] : []),
  { title: '', area: 'remove' },
  { title: 'Estimate', area: 'estimate', numeric: true },
]

const longest = (texts: readonly unknown[]): number => Math.max(0, ...texts.map(text => String(text).length))

/**
 * The room that the figures of a column take, in pixels: none is ever cut. It grows by several digits at once, since each
 * step lays all rows out.
 */
const widths = (lines: readonly InvoiceDraftLine[], currency: string) => {
  const field = (values: readonly unknown[], least: number, edges: number) =>
    `${Math.max(least, edges + 24 * Math.ceil(longest(values) / 3))}px`
  return {
    '--quantity': field(
      lines.map(line => line.quantity),
      72,
      24,
    ),
    '--price': field(
      lines.map(line => line.rate),
      104,
      24,
    ),
    '--discount': field(
      lines.map(line => line.discountPercentage),
      80,
      45,
    ),
    '--estimate': `${34 * Math.ceil(longest(lines.map(line => estimateOf(line, currency))) / 4)}px`,
  } as CSSProperties
}

const priceOf = ({ units: [usual] }: ProductOption, currency: string) =>
  usual && usual.rate === undefined ? '—' : formatDocumentMoney(usual?.rate ?? 0, currency)

const estimateOf = (line: InvoiceDraftLine, currency: string) => formatDocumentMoney(lineEstimate(line), currency)

/** What is sold, and below it the search that adds more. */
export const LinesCard = ({
  lines,
  products,
  currency,
  isForeign,
  hasDiscounts,
  foundBy,
  isFresh,
  sought,
  onAdd,
  onChange,
}: {
  lines: readonly InvoiceDraftLine[]
  products: readonly ProductOption[]
  currency: string
  /** The products' prices are in another currency, or may be. Undefined until that is known. */
  isForeign: boolean | undefined
  hasDiscounts: boolean
  /** What the products were found by. Undefined while there are none yet. */
  foundBy: string | undefined
  /** Otherwise their prices may have changed, and what is picked is looked up before it is added. */
  isFresh: boolean
  sought: SoughtProducts
  onAdd: (product: ProductOption) => void
  onChange: ChangeLines
}) => {
  const [open, setOpen] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const note = useRef<HTMLDivElement>(null)
  const [told, setTold] = useState('')

  const add = (product: ProductOption) => {
    onAdd(product)
    const before = lines.find(({ itemCode }) => itemCode === product.itemCode)
    setTold(`${product.itemName} added${before ? ` to the ${before.quantity} there` : ''}`)
  }
  const { search, setSearch, readAgain } = sought
  const isNamed = (product: ProductOption) => Number(soughtAs(product) === search.trim())
  /** The field is free for the next one. */
  const free = () => {
    setOpen(false)
    sought.free()
  }
  // Whoever waits at the till doesn't wait for the live events' next turn.
  useEffect(() => void readAgain?.(), [readAgain])
  // Before the next key is heard.
  useLayoutEffect(() => {
    if (!sought.found) return
    const { text, products: found } = sought.found
    const [product, ...others] = found
    if (product && others.length === 0) {
      sought.settle()
      add(product)
      return
    }
    sought.settle(product ? 'Several found' : 'Not found')
    const input = field.current
    if (!product || open || search !== '' || !input || document.activeElement !== input) return
    // Whoever typed a word chooses from the list. The next code takes its place.
    input.value = text
    input.select()
    setSearch(text)
    setOpen(true)
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever it says something else
  useLayoutEffect(() => comeIntoView(note.current), [sought.note])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new line pushes it down, while the next one is scanned
  useLayoutEffect(() => {
    if (document.activeElement === field.current) comeIntoView(note.current)
  }, [told])

  return (
    <ComposerTable
      title="Products & services"
      text={`Add products, then adjust quantity, unit${hasDiscounts ? ', price and discount' : ' and price'}.`}
      heads={headsOf(hasDiscounts)}
      line={styles.line}
      className={classes(styles.table, !hasDiscounts && styles.undiscounted)}
      style={widths(lines, currency)}
      empty={
        lines.length === 0 && (
          <div className={styles.empty}>
            <Package size={22} />
            <strong>No products added yet</strong>
            <span>Search below to add the first invoice line.</span>
          </div>
        )
      }
      foot={
        <>
          <SearchChoices
            ref={field}
            label="Add a product"
            placeholder={sought.isAwaited ? 'Searching for a product…' : 'Search products by name or SKU'}
            text={search}
            limits={soughtInInvoices}
            end={
              <PlainIconButton
                label="Show products"
                icon={ChevronDown}
                aria-expanded={open}
                onClick={() => {
                  setOpen(!open)
                  // Its keys move through the products.
                  if (!open) field.current?.focus()
                }}
              />
            }
            open={open}
            // Enter takes the first one, and a scanned code may begin others.
            items={products.toSorted((one, other) => isNamed(other) - isNamed(one))}
            keyOf={({ itemCode }) => itemCode}
            row={product => ({
              title: product.itemName,
              detail: productNote(product, product.stockUom),
              end: <Money>{priceOf(product, currency)}</Money>,
            })}
            emptyText="No matching products found."
            waiting={foundBy !== search.trim()}
            onEnter={code => {
              free()
              sought.lookUp(code)
            }}
            onText={text => {
              setOpen(true)
              setSearch(text)
            }}
            onOpen={() => {
              // Who has entered a word waits for its products, not for all of them.
              if (search !== '' || !sought.isWordAwaited) setOpen(true)
            }}
            onClose={() => setOpen(false)}
            onPick={product => {
              free()
              if (isFresh) add(product)
              else sought.lookUp(foundBy ?? '', product)
            }}
          />
          {sought.note && (
            <div ref={note} className={styles.note}>
              <Notice
                tone="warning"
                onDismiss={() => {
                  sought.dismiss()
                  field.current?.focus()
                  // The next code takes the place of what was left there.
                  field.current?.select()
                  setOpen(false)
                }}
              >
                {sought.note}
              </Notice>
            </div>
          )}
          <Told>{told}</Told>
        </>
      }
    >
      {lines.map((line, index) => (
        <Line
          key={line.key}
          line={line}
          position={index + 1}
          currency={currency}
          isForeign={isForeign}
          hasDiscounts={hasDiscounts}
          onChange={onChange}
        />
      ))}
    </ComposerTable>
  )
}

/** With a hundred of them, only the one that is being written is drawn again. */
const Line = memo(
  ({
    line,
    position,
    currency,
    isForeign,
    hasDiscounts,
    onChange,
  }: {
    line: InvoiceDraftLine
    position: number
    currency: string
    isForeign: boolean | undefined
    hasDiscounts: boolean
    onChange: ChangeLines
  }) => {
    const { key, itemName, itemGroup, uom } = line
    const units = line.units.map(unit => unit.uom)
    const update = (change: Parameters<typeof updateLine>[2]) => onChange(lines => updateLine(lines, key, change))
    return (
      <ComposerRow className={styles.line}>
        <span role="cell" className={styles.position}>
          {position}
        </span>
        <span role="cell" className={styles.product}>
          <strong>{itemName}</strong>
          <small>{productNote(line, itemGroup || 'Product')}</small>
        </span>
        <span role="cell" className={styles.quantity}>
          <NumberField
            label={`${itemName} quantity`}
            quietLabel
            min={0.001}
            value={line.quantity}
            error={isQuantityValid(line) ? null : 'Above 0.'}
            onChange={value => update({ quantity: notNegative(value) })}
          />
          <SelectField
            label={`${itemName} unit`}
            quietLabel
            value={uom}
            choices={(units.includes(uom) ? units : [uom, ...units]).map(unit => ({ value: unit, label: unit }))}
            disabled={isForeign === undefined}
            onChange={unit => onChange(lines => changeUnit(lines, key, unit, isForeign === true))}
          />
        </span>
        <span role="cell" className={styles.price}>
          <NumberField
            label={`${itemName} price`}
            quietLabel
            min={0}
            value={line.rate}
            error={line.rate < 0 ? 'Not below 0.' : null}
            onChange={value => update({ rate: notNegative(value) })}
          />
        </span>
        {hasDiscounts && (
          <span role="cell" className={styles.discount}>
            <NumberField
              label={`${itemName} discount`}
              quietLabel
              unit="%"
              min={0}
              max={100}
              value={line.discountPercentage}
              error={wrongPercentage(line.discountPercentage)}
              onChange={value => update({ discountPercentage: percentageOf(value) })}
            />
          </span>
        )}
        <span role="cell" className={styles.remove}>
          <IconButton
            label={`Remove ${itemName}`}
            icon={Trash2}
            onClick={() => onChange(lines => removeLine(lines, key))}
          />
        </span>
        <span role="cell" className={styles.estimate}>
          <Money>{estimateOf(line, currency)}</Money>
        </span>
      </ComposerRow>
    )
  },
)
