/*
 * Finds the products that brought in the most money and shows the top eight with quantity and
 * sales. The invoices are flattened into lines, and each line is assigned to its product before
 * amounts and quantities are summed.
 */
import { figuresOf, ranked, sumBy } from '../../business/figures.ts'
import { quantityOf } from '../../business/money.ts'
import { lineQuantityOf } from '../../business/records.ts'
import { eachCompany } from '../inquiry.ts'
import { thisYear } from '../period.ts'
import type { Skill } from '../skill.ts'
import { plain, table } from '../writing.ts'

export const products: Skill = {
  slug: 'products',
  name: 'Best sellers',
  blurb: 'The products that bring in the most.',
  prompt: 'What are our best selling products this quarter?',
  needs: ['product.view', 'inventory'],
  records: 'Item',
  fits: text =>
    /\b(best|top|most|popular|strongest)\b.*\b(products?|items?|goods|articles?|sellers?)\b|\bbestsellers?\b/i.test(
      text,
    ),
  answer: task =>
    eachCompany(
      task,
      async ({ period, scope, money }) => {
        const { book } = task
        const lines = await task.step(
          'records',
          'Add up the sales by product',
          () => figuresOf(book, scope).sales.flatMap(sale => sale.lines),
          found => [`${found.length.toLocaleString('en-US')} lines`],
        )
        // Lines carry a variant, so the variants of one product are summed together here. A
        // variant without a product goes under 0.
        const productOf = (line: (typeof lines)[number]) => book.productOf(line.variantId)?.id ?? 0
        const totals = sumBy(lines, productOf, line => line.total)
        // Uses the same key as the amounts, so that a ranked id finds its quantity. The ranking
        // itself goes by money: 2 sold for 900 come before 50 sold for 400.
        const quantities = sumBy(lines, productOf, lineQuantityOf)
        const best = ranked(totals, 8)
        const [first] = best
        if (!first) return `Nothing was sold ${period.name}.`
        const rows = best.map(([id, total]) => {
          // If the id finds no product, name and unit are left empty and the row still appears.
          const product = book.product(id)
          return [
            plain(product?.name ?? ''),
            `${quantityOf(quantities.get(id) ?? 0)} ${product?.unit ?? ''}`,
            money(total),
          ]
        })
        const name = plain(book.product(first[0])?.name ?? '')
        return `**${name}** sold best ${period.name}, for ${money(first[1])}.\n\n${table(['Product', 'Sold', 'Sales'], rows)}`
      },
      thisYear(task.book.today),
    ),
}
