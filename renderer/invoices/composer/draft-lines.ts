// The lines of an invoice draft: how they change, whether they may be saved, and what they come to. The sums are a
// preview; the server works out those that count.

import { compact } from '../../../shared/plain-checks.ts'
import {
  invoiceFields,
  invoiceLineFields,
  maximumInvoiceAmount,
  type ProductOption,
} from '../../../shared/requests/invoices.ts'
import { fits } from '../../../shared/requests/shapes.ts'
import { notNegative, type TypedNumber } from '../../kit/index.ts'

export type { ProductOption }

/** What tells a product from others of its name. */
export const productNote = ({ sku, itemCode }: ProductOption, more: string): string =>
  [sku ?? itemCode, more].filter(Boolean).join(' · ')

export interface InvoiceDraftLine extends ProductOption {
  key: string
  quantity: number
  uom: string
  rate: number
  discountPercentage: number
  /** Absent for none. */
  warehouse?: string
  /** The server's own key of a line that it already has. */
  sourceKey?: string
}

type Lines = readonly InvoiceDraftLine[]

export const percentageOf = (value: TypedNumber): number => Math.min(100, notNegative(value))

/** For an invoice in another currency than its prices. */
export const withoutPrices = (product: ProductOption): ProductOption => ({
  ...product,
  units: product.units.map(({ uom, conversionFactor }) => ({ uom, conversionFactor })),
})

/** One more of a product: on its line in the usual unit, or on a new one. A price that nobody knows is to be entered. */
export const addItem = (lines: Lines, product: ProductOption, location: string): InvoiceDraftLine[] => {
  const [{ uom: named, rate = Number.NaN } = { uom: '', rate: 0 }] = product.units
  const uom = named || product.stockUom
  const there = lines.find(line => line.itemCode === product.itemCode && line.uom === uom)
  if (there) return updateLine(lines, there.key, { quantity: there.quantity + 1 })
  const key = crypto.randomUUID()
  const line = { ...product, key, quantity: 1, uom, rate, discountPercentage: 0, warehouse: location || undefined }
  return [...lines, line]
}

export const updateLine = (
  lines: Lines,
  key: string,
  change: Partial<Pick<InvoiceDraftLine, 'quantity' | 'rate' | 'discountPercentage'>>,
): InvoiceDraftLine[] => lines.map(line => (line.key === key ? { ...line, ...change } : line))

/** The price follows the unit where the product has one for it. In another currency than its prices it is to be entered. */
export const changeUnit = (lines: Lines, key: string, uom: string, isForeign: boolean): InvoiceDraftLine[] =>
  lines.map(line => {
    if (line.key !== key) return line
    const rate = isForeign ? Number.NaN : line.units.find(unit => unit.uom === uom)?.rate
    return { ...line, uom, rate: rate ?? line.rate }
  })

export const removeLine = (lines: Lines, key: string): InvoiceDraftLine[] => lines.filter(line => line.key !== key)

export const moveLines = (lines: Lines, location: string): InvoiceDraftLine[] =>
  lines.map(line => ({ ...line, warehouse: location || undefined }))

const grossOf = ({ quantity, rate }: InvoiceDraftLine) => quantity * rate

export const lineEstimate = (line: InvoiceDraftLine): number => grossOf(line) * (1 - line.discountPercentage / 100)

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

export interface DraftTotals {
  subtotal: number
  discount: number
  tax: number
  total: number
  taxRate: number
}

export const draftTotals = (lines: Lines, discountPercentage: number, taxRate: number): DraftTotals => {
  const subtotal = sum(lines.map(lineEstimate))
  const discount = (subtotal * Math.min(100, Math.max(0, discountPercentage))) / 100
  const tax = ((subtotal - discount) * taxRate) / 100
  return { subtotal, discount, tax, total: subtotal - discount + tax, taxRate }
}

const isDescriptionHeld = ({ description }: InvoiceDraftLine) => fits(invoiceLineFields.description, description)

const isAmount = (value: number) => value >= 0 && value <= maximumInvoiceAmount

export const isQuantityValid = ({ quantity }: InvoiceDraftLine): boolean => fits(invoiceLineFields.quantity, quantity)

/** What people type is kept from 0 to 100; what was written elsewhere may lie beyond. */
export const wrongPercentage = (value: number): string | null =>
  fits(invoiceLineFields.discountPercentage, value) ? null : 'From 0 to 100.'

/** Why a server would refuse them; empty when it takes them. Discounts do not count: the gross amounts have to fit. */
export const blockedLines = (lines: Lines): string => {
  const { minimum, maximum } = invoiceFields.items
  if (lines.length < minimum) return 'Add a product to continue.'
  if (lines.length > maximum) return `An invoice has at most ${maximum} lines.`
  const uncounted = lines.find(line => !isQuantityValid(line))
  if (uncounted) return `Enter a quantity of ${uncounted.itemName} to continue.`
  if (lines.some(({ rate, discountPercentage }) => !(rate >= 0) || wrongPercentage(discountPercentage))) {
    return 'Correct the marked number to continue.'
  }
  // The form doesn't show descriptions, and an update without one would delete it.
  const undescribed = lines.find(line => line.sourceKey && !isDescriptionHeld(line))
  if (undescribed) {
    return `The description of ${undescribed.itemName} is too long to be saved. Remove the product and add it again to continue.`
  }
  const areHeld =
    lines.every(line => fits(invoiceLineFields.rate, line.rate) && isAmount(grossOf(line))) &&
    isAmount(sum(lines.map(grossOf)))
  return areHeld ? '' : 'An amount is too large to be saved.'
}

/**
 * A line as it is sent. An update names the lines that the server already has. A description that is too long is left
 * out: a new line has it from its product, which the server knows.
 */
export const sentLine = (line: InvoiceDraftLine, location: string, isUpdate: boolean) =>
  compact({
    key: (isUpdate && line.sourceKey) || undefined,
    itemCode: line.itemCode,
    quantity: line.quantity,
    uom: line.uom,
    rate: line.rate,
    discountPercentage: line.discountPercentage,
    warehouse: line.warehouse || location || undefined,
    description: (isDescriptionHeld(line) && line.description) || undefined,
  })
