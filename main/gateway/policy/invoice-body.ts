/*
 * Describes the body of a sales invoice, with one schema for a new draft and one for a changed
 * draft. Both come from the same builder and differ just in the line they accept, so a rule added
 * to the builder holds for both. The size check is separate, because it applies to the whole
 * request body.
 */
import { exactLine, isoDate, line, linesOrEmpty, textOrEmpty, z } from '../../../shared/checks.ts'
import { maximumInvoiceAmount, maximumInvoiceQuantity } from '../../../shared/invoice-limits.ts'
import { jsonBytes } from './json-size.ts'
import { isWithinTwoYears } from './periods.ts'

const LARGEST_BODY = 256 * 1024

const percentage = z.number().min(0).max(100)

const invoiceLine = z.strictObject({
  itemCode: line(140),
  quantity: z.number().min(0.000001).max(maximumInvoiceQuantity),
  uom: line(140),
  rate: z.number().min(0).max(maximumInvoiceAmount),
  discountPercentage: percentage,
  warehouse: line(140).optional(),
  description: linesOrEmpty(2000).optional(),
})

/** Names the line of the stored draft that this one came from. New lines have none. */
const changedLine = invoiceLine.extend({ key: exactLine(140).optional() })

/**
 * An invoice for Main takes lines for Main or without a warehouse, but none for Depot; without a
 * warehouse of its own it takes any mix. The total is counted before discounts, so 2 at 50 adds
 * 100 even with 100 percent off.
 */
const invoice = (item: z.ZodType<z.infer<typeof invoiceLine>>) =>
  z
    .strictObject({
      company: line(140),
      warehouse: line(140).optional(),
      customer: line(140),
      postingDate: isoDate,
      dueDate: isoDate,
      reference: textOrEmpty(100).optional(),
      taxesAndCharges: line(140).optional(),
      discountPercentage: percentage,
      remarks: linesOrEmpty(2000).optional(),
      // A draft moves no stock.
      updateStock: z.literal([false, 0]),
      items: z.array(item).min(1).max(100),
    })
    .refine(({ postingDate, dueDate }) => isWithinTwoYears(postingDate, dueDate))
    .refine(({ warehouse, items }) =>
      items.every(item => warehouse === undefined || item.warehouse === undefined || item.warehouse === warehouse),
    )
    // No line is negative, so the total also bounds each of them.
    .refine(({ items }) => items.reduce((gross, item) => gross + item.quantity * item.rate, 0) <= maximumInvoiceAmount)

export const newSalesInvoice = invoice(invoiceLine)
export const changedSalesInvoice = invoice(changedLine)

export const fitsInvoice = (body: unknown): boolean => jsonBytes(body) <= LARGEST_BODY
