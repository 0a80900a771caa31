// Descriptions of products, from what the form shows and what the business knows of the product.

import type { Hono } from 'hono'
import type { Product } from '../../business/records.ts'
import { may, posData, posForbidden } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import type { Owner } from '../records.ts'
import { listed } from '../writing.ts'
import { ownerOf, textOf } from './common.ts'

/**
 * One limit for three places: the description that is read, the text that is returned, and the
 * `max_length` told to the client.
 */
const LONGEST = 2000

/**
 * What the form shows. `describe` takes an empty category, unit or description as not given and
 * leaves out its sentence or phrase.
 */
interface Facts {
  name: string
  category: string
  unit: string
  description: string
}

/**
 * Builds the text from short sentences and drops those without facts. Name "Milk Pan", category
 * "Kitchen", unit "Piece" and no product give "Milk Pan from our kitchen range. Sold by the
 * piece."
 */
const describe = ({ name, category, unit, description }: Facts, product?: Product): string => {
  const kind = category && ` from our ${category.toLowerCase()} range`
  const maker = product?.brand ? ` by ${product.brand}` : ''
  const choices = (product?.attributes ?? []).map(
    ({ attribute, values }) => `${attribute.toLowerCase()} (${listed(values, 'or')})`,
  )
  // Only the first paragraph of the present description is carried over, and not if it begins with
  // the name. A text made here begins that way, so sending it back does not repeat it inside the
  // new one.
  const [before = ''] = description.split('\n\n')
  const sentences = [
    `${name}${maker}${kind || ' for everyday use'}.`,
    before && !before.startsWith(name) ? before : '',
    choices.length > 0 ? `You can choose the ${listed(choices)}.` : '',
    product?.weight ? `It weighs ${product.weight} ${product.weightUom}.` : '',
    unit && `Sold by the ${unit.toLowerCase()}.`,
  ]
  // Empty entries go before the join, so no double spaces arise. The cut counts characters and may
  // fall within a word.
  return sentences.filter(Boolean).join(' ').slice(0, LONGEST)
}

export const productDescriptionRoutes = (app: Hono<SignedInEnv>, { world }: Assistant): void => {
  const { book } = world.business
  const accountOf = ({ person, service }: Owner) => world.account(person, service)
  // Both routes ask this, so what the options announce is what the POST route goes by.
  const mayDescribe = (owner: Owner) => may(accountOf(owner), 'inventory', 'product.create', 'product.update')

  app.get('/product-description-suggestions/options', context => {
    const available = mayDescribe(ownerOf(context))
    const reason = available ? {} : { reason: 'Your account may not change products.' }
    return context.json(posData({ available, max_length: LONGEST, ...reason }))
  })

  app.post('/product-description-suggestions', async context => {
    const owner = ownerOf(context)
    if (!mayDescribe(owner)) throw posForbidden('Your account may not change products.')
    const body = await readBody(context, 'name', 'sku', 'category', 'unit', 'description')
    // A POS business shows the product's number in its place.
    const sku = textOf(body, 'sku', 140)
    const companyIds = accountOf(owner).companies.map(({ id }) => id)
    // The number may be the product's id, its key or the key of one of its variants. Only
    // companies of the owner's account count, so another company's brand or weight cannot get into
    // the text. Without a match `describe` works from the form alone.
    const product = book.products.find(
      one =>
        companyIds.includes(one.companyId) &&
        [String(one.id), one.key, ...one.variants.map(({ key }) => key)].includes(sku),
    )
    const facts = {
      name: textOf(body, 'name', 140, true),
      category: textOf(body, 'category', 140),
      unit: textOf(body, 'unit', 140),
      description: textOf(body, 'description', LONGEST),
    }
    return context.json(posData({ description: describe(facts, product) }))
  })
}
