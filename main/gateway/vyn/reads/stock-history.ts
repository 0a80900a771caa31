/*
 * Builds a product's stock history out of the inventory movements of the whole business. The
 * movements are read through `vyn.lists`, narrowed to the named location, and split into one row
 * for each line of the product; the page is cut from these rows, not from the movements.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { datePart, firstText, items, numeric, positiveId, text } from '../readers.ts'
import { companyName, location, locationName } from '../scope.ts'
import { pageOf, pageParams } from './paging.ts'

/** The movement's lines of one product. Each has an id of its own: two of one variation would pass for the same. */
const changesOf = (movement: Fields, productId: string) => {
  // Counts within one movement, in line order: two lines of variation 4 in movement 7 become "7:4"
  // and "7:4:2". A line without a variation uses the product's id instead.
  const seen = new Map<string, number>()
  return items(movement.lines)
    .map(fields)
    .filter(line => text(line.product_id) === productId)
    .map(line => {
      const id = `${text(movement.id)}:${firstText(line.variation_id, line.product_id)}`
      const count = (seen.get(id) ?? 0) + 1
      seen.set(id, count)
      return { id: count === 1 ? id : `${id}:${count}`, movement, line }
    })
}

export const productStockHistory: EndpointHandler<'product_stock_history'> = async (vyn, values) => {
  const productId = String(positiveId(values.name, 'product stock history'))
  companyName(vyn.session, values.company)
  const place = location(vyn.session, values.warehouse)
  const paging = pageParams(values)
  // No parameters are given, so product and location are sorted out below. As `values` is also the
  // key, each product has a kept list of its own.
  const { items: movements } = await vyn.lists.forPage('/inventory/movements', values)
  const changes = movements
    .filter(movement => !place || text(movement.location_id) === String(place.id))
    .flatMap(movement => changesOf(movement, productId))
  return pageOf(changes, paging, ({ id, movement, line }) => ({
    id,
    date: datePart(movement.occurred_at),
    time: text(movement.occurred_at).slice(11, 19),
    voucherType: text(movement.type),
    voucherNo: firstText(movement.reference, movement.id),
    quantity: numeric(line.quantity_delta),
    balance: 0,
    valuationRate: 0,
    warehouse: place?.name ?? locationName(vyn.session, movement.location_id),
  }))
}
