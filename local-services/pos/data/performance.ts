/*
 * Works out the performance of one entity for a request, over its places and its time window or
 * else the default period.
 */
import type { Book } from '../../business/book.ts'
import { defaultPeriod, type PerformanceEntity, performanceOf } from '../../business/performance.ts'
import { type PosContext, placesOf, windowOf } from './common.ts'

export const performance = (book: Book, context: PosContext, entity: PerformanceEntity) => {
  const business = context.get('business')
  const locationIds = placesOf(context)
  // True as soon as the business has one location outside the account's own.
  const limited = business.locations.some(one => !context.get('account').locationIds.includes(one.id))
  const period = windowOf(context) ?? defaultPeriod(book)
  const scope = { companyIds: [business.id], locationIds, ...period }
  return performanceOf(book, entity, scope, one => String(one.id), String(entity.id), limited)
}
