import { fields } from '../../../../shared/checks.ts'
import type { RecordPage, StockMovementRow } from '../../../../shared/records.ts'
import { collect } from '../cursor-chain.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { datePart, firstText, items, numeric, positiveId, text } from '../readers.ts'
import { companyName, location, locationName } from '../scope.ts'
import { pageOf, pageParams } from './paging.ts'

export const productStockHistory: EndpointHandler = async (vyn, values): Promise<RecordPage<StockMovementRow>> => {
  const productId = String(positiveId(values.name, 'product stock history'))
  companyName(vyn.session, values.company)
  const place = location(vyn.session, values.warehouse)
  const paging = pageParams(values)
  const { items: movements } = await collect(vyn, '/inventory/movements')
  const changes = movements
    .filter(movement => !place || text(movement.location_id) === String(place.id))
    .flatMap(movement =>
      items(movement.lines)
        .map(fields)
        .filter(line => text(line.product_id) === productId)
        .map(line => ({ movement, line })),
    )
  return pageOf(changes, paging, ({ movement, line }) => ({
    id: `${text(movement.id)}:${firstText(line.variation_id, line.product_id)}`,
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
