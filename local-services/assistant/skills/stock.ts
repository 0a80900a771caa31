/*
 * Answers two kinds of question about stock. “How many chairs do we have?” goes to levels, which
 * gives the quantities by location. Everything else gets a list of what to reorder: products that
 * are out or low are joined with their sales of the last 30 days, and from both follows the
 * quantity to order.
 */
import { addDays } from '../../business/days.ts'
import { figuresOf, quantitiesOf, stockFigures } from '../../business/figures.ts'
import { quantityOf } from '../../business/money.ts'
import { eachCompany, type Inquiry } from '../inquiry.ts'
import { matching } from '../names.ts'
import type { Skill, Task } from '../skill.ts'
import { count, plain, table } from '../writing.ts'

const SHOWN = 12
/** How much money there is, no stock tells. */
const HOW_MANY =
  /\bhow (?:many|much(?!\s+(?:cash|money)\b))\s+(.+?)\s+(?:do we have|(?:are|is) (?:there|left|in stock)|in stock)\b/i

/** What is where, of the products that are asked about. */
const levels = ({ book }: Task, phrase: string, { company, scope }: Inquiry): string | null => {
  // Only products of this company that track their stock and aren't archived can be found.
  const found = matching(
    book.products.filter(one => one.companyId === company.id && one.tracksStock && !one.archived),
    phrase,
    one => one.name,
  )
  if (found.length === 0) return null
  const places = company.locations.filter(({ id }) => scope.locationIds.includes(id))
  const rows = found
    .slice(0, SHOWN)
    .map(one => [plain(one.name), ...places.map(({ id }) => String(book.stockOf(one, [id]))), one.unit])
  // Adds up all products found, also those beyond the twelve rows shown.
  const total = found.reduce((sum, one) => sum + book.stockOf(one, scope.locationIds), 0)
  return `We have **${quantityOf(total)}** in stock.\n\n${table(['Product', ...places.map(one => one.name), 'Unit'], rows)}`
}

export const stock: Skill = {
  slug: 'stock',
  name: 'What to reorder',
  blurb: 'What runs low, and how much to order.',
  prompt: 'Which stock runs low, and what should we reorder now?',
  needs: ['product.view', 'stock_report.view', 'inventory'],
  records: 'Item',
  fits: text =>
    HOW_MANY.test(text) || /\b(stock|inventory|re-?orders?|restock|run(s|ning)? (low|out)|replenish)\b/i.test(text),
  answer: task =>
    eachCompany(task, async inquiry => {
      const { scope } = inquiry
      const { book } = task
      // The group holds the product asked about, here “chairs”. If the pattern doesn't match, it
      // is undefined and the reorder list follows.
      const asked = HOW_MANY.exec(task.text)?.[1]
      if (asked) {
        const found = await task.step('records', 'Look at the stock', () => levels(task, asked, inquiry))
        // levels gives null when no product matches, which is different from a product with a
        // stock of zero.
        return found ?? `We keep no “${plain(asked)}”.`
      }
      const state = await task.step(
        'records',
        'Compare the stock with the reorder levels',
        () => stockFigures(book, scope),
        found => [count(found.totalItems, 'product'), `${found.low.length} low`, `${found.out.length} out of stock`],
      )
      const needed = [...state.out, ...state.low]
      if (needed.length === 0) return `All ${state.totalItems} products are above their reorder levels.`
      // Today and the 29 days before it make 30. The scope is copied with new dates, so companies
      // and locations stay as asked.
      const sold = await task.step('records', 'See what sold in the last 30 days', () =>
        quantitiesOf(figuresOf(book, { ...scope, from: addDays(book.today, -29), to: book.today }).sales),
      )
      const rows = needed
        .map(({ productId, quantity }) => {
          const product = book.product(productId)
          // Sales are counted by variant but ordering is by product, so the variants are added up;
          // one that didn't sell counts as 0.
          const month = product?.variants.reduce((sum, { id }) => sum + (sold.get(id) ?? 0), 0) ?? 0
          // Enough for a month, and twice the level at which it is ordered again.
          const order = Math.ceil(Math.max(month, 2 * (product?.reorderLevel ?? 0)) - Math.max(0, quantity))
          // With 12.5 sold, a reorder level of 4 and 3 in stock, the larger of 12.5 and 8 counts,
          // less 3, which is 9.5 and rounds up to 10. A stock of -2 counts as 0 and gives 13. An
          // order of 0 or less, as with no sales and no reorder level, is filtered out below.
          return { product, quantity, month, order }
        })
        .filter(one => one.order > 0)
        .sort((left, right) => right.month - left.month)
      const out =
        state.out.length > 0 ? `${count(state.out.length, 'product is', 'products are')} out of stock and ` : ''
      const low = count(state.low.length, 'more runs low', 'more run low')
      // The rows are sorted by what sold, so those cut off here are the ones that sell no faster
      // than the rows shown.
      const more = rows.length - SHOWN
      return [
        `${out}${out ? low : low.replace('more ', 'products ')}. I would order these first, by what sells:`,
        table(
          ['Product', 'In stock', 'Sold in 30 days', 'Order'],
          rows
            .slice(0, SHOWN)
            .map(({ product, quantity, month, order }) => [
              plain(product?.name ?? ''),
              String(quantity),
              String(Math.round(month * 100) / 100),
              `${order} ${product?.unit ?? ''}`,
            ]),
        ),
        more > 0 ? `${count(more, 'slower product')} can wait.` : '',
      ]
        .filter(Boolean)
        .join('\n\n')
    }),
}
