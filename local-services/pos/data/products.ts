/*
 * Serves the product catalogue, its stock and the choices for a sales draft. Product routes go
 * through one readable list, narrowed by permission, company and location, so a change reaches
 * just the products that the account can also see. Changes follow a fixed path: check the
 * permission, read the body, check it, hand the input to the business functions and answer with
 * the same view that reading uses. Lists are filtered and paged first and shaped last. Categories
 * have no ids of their own; their place in the book's list serves as one.
 */
import type { Hono } from 'hono'
import { found } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { stockState } from '../../business/figures.ts'
import { priceOf, priceText } from '../../business/money.ts'
import type { Product } from '../../business/records.ts'
import {
  byClientId,
  createProduct,
  type ProductInput,
  setArchived,
  updateProduct,
} from '../../business/writes/index.ts'
import { type Account, may, type PosEnv, posForbidden, posInvalid, posPage } from '../../contract.ts'
import { answer, Body, companyOf, have, idOf, moment, type PosContext, placesOf } from './common.ts'
import { performance } from './performance.ts'
import { version } from './version.ts'

/**
 * One of these permissions is enough to read, including the stock ones. After that the product
 * must belong to a company of the account and share at least one location with it, so a product
 * without locations is seen by nobody.
 */
export const readableProducts = (book: Book, account: Account): Product[] => {
  const permitted = may(
    account,
    'product.view',
    'product.create',
    'product.update',
    'stock_report.view',
    'stock_reconciliation.create',
  )
  if (!permitted) throw posForbidden()
  return book.products.filter(
    product =>
      account.companies.some(company => company.id === product.companyId) &&
      product.locationIds.some(id => account.locationIds.includes(id)),
  )
}

export const productRoutes = (app: Hono<PosEnv>, book: Book): void => {
  const readable = (context: PosContext) => readableProducts(book, context.get('account'))
  const product = (context: PosContext): Product =>
    have(
      readable(context).find(one => one.id === idOf(context)),
      'product',
    )
  // Products hold the name of their unit, not its id. A name that the book doesn't know still
  // yields an answer, with empty id and symbol.
  const unitOf = (name: string) => {
    const unit = book.units.find(one => one.name === name)
    return { id: String(unit?.id ?? ''), name, symbol: unit?.symbol ?? '' }
  }

  const view = (context: PosContext, one: Product) => {
    const { currency } = context.get('business')
    // Stock state and quantities cover only the places that the request covers and the product
    // has. The location_ids in the answer still list all locations of the product, so the two can
    // differ.
    const places = placesOf(context).filter(id => one.locationIds.includes(id))
    const maintained = may(context.get('account'), 'product.update')
    const state = stockState(book, one.id, places)
    // Disabled variants are left out, and a price that is null loses its key instead of showing as
    // zero. Quantities go out as texts: 3 in one place and 4 in another give "7". The category id
    // is its position plus one, which pick below turns back.
    return {
      id: String(one.id),
      name: one.name,
      sku: one.key,
      type: one.type,
      description: one.description || null,
      brand: one.brand === '' ? null : { name: one.brand },
      category: { id: String(book.categories.indexOf(one.category) + 1), name: one.category },
      unit: unitOf(one.unit),
      location_ids: one.locationIds.map(String),
      for_selling: one.forSale,
      tracks_inventory: one.tracksStock,
      active: !one.archived,
      low_stock: state === 'low' || state === 'out',
      version: version(one),
      revision: one.revision,
      actions: { canArchive: maintained && !one.archived, canRestore: maintained && one.archived },
      variations: one.variants
        .filter(variant => !variant.disabled)
        .map(variant => ({
          id: String(variant.id),
          name: variant.name,
          sku: variant.key,
          ...(variant.price === null ? {} : { selling_price: priceText(variant.price, currency) }),
          ...(variant.cost === null ? {} : { purchase_price: priceText(variant.cost, currency) }),
          quantity_available: String(places.reduce((sum, id) => sum + book.quantityAt(variant.id, id), 0)),
          stock_by_location: places.map(id => ({
            location_id: String(id),
            location_name: book.locationName(id),
            quantity_available: String(book.quantityAt(variant.id, id)),
          })),
        })),
    }
  }

  app.get(
    '/products',
    answer(context => {
      const { q = '', archived } = context.req.query()
      // Without archived=1 the list holds just active products; with it, just archived ones. The
      // text may also match the key of a variant, disabled ones included.
      const rows = readable(context).filter(
        one =>
          one.archived === (archived === '1') &&
          found(q, one.name, one.key, one.category, ...one.variants.map(variant => variant.key)),
      )
      const page = posPage(rows, context.req.query(), context.get('business').currency)
      return { ...page, items: page.items.map(one => view(context, one)) }
    }),
  )
  app.get(
    '/products/:id{[0-9]+}',
    answer(context => ({
      record: view(context, product(context)),
      currency: context.get('business').currency,
    })),
  )
  // Looking the product up comes first, so an account that can't read it is stopped before any
  // figures are worked out.
  app.get(
    '/products/:id{[0-9]+}/performance',
    answer(context => performance(book, context, { type: 'item', id: product(context).id })),
  )

  // Undoes the numbering by position: id 1 is names[0]. Id 0 or one past the end finds undefined
  // and is refused under the given field. An id therefore holds only while the order of the list
  // stays the same.
  const pick = <T extends string>(names: readonly T[], id: number, field: string): T => {
    const name = names[id - 1]
    if (name === undefined) throw posInvalid({ [field]: ['This record was not found.'] })
    return name
  }
  // Read once, when the routes are set up. Since pick goes by position while clients receive the
  // unit's own id, the unit with id 3 has to stand third in the book.
  const unitNames = book.units.map(unit => unit.name)

  app.post(
    '/products',
    answer(async context => {
      const account = context.get('account')
      if (!may(account, 'product.create')) throw posForbidden()
      const body = await Body.read(context)
      // All fields are read before body.check(), and nothing is stored until it has passed. The
      // archived state is the opposite of the active flag that clients send.
      const input = {
        clientId: body.clientId(),
        name: body.text('name', 140, true),
        description: body.text('description', 2000),
        sku: body.text('sku', 140),
        locationIds: body.ids('location_ids'),
        forSale: body.flag('for_selling'),
        tracksStock: body.flag('tracks_inventory'),
        archived: !body.flag('active'),
        cost: priceOf(body.decimal('purchase_price_including_tax')),
        price: priceOf(body.decimal('selling_price_including_tax')),
      }
      const unit = body.id('unit_id')
      const category = body.id('category_id')
      const type = body.text('type', 20, true)
      body.check()
      if (type !== 'single') throw posInvalid({ type: ['Only single products can be created here.'] })
      // One location outside the places of the request refuses the whole product; it isn't quietly
      // dropped from the list.
      if (input.locationIds.some(id => !placesOf(context).includes(id)))
        throw posInvalid({ location_ids: ['A location is not available.'] })
      // A repeated request with the same client id gets the product made the first time, so a
      // retry doesn't create a second one. In that case the rest of the input is ignored, and unit
      // and category aren't even looked up.
      const made =
        byClientId(book.products, input.clientId) ??
        createProduct(book, {
          ...input,
          companyId: companyOf(book, context).id,
          unit: pick(unitNames, unit, 'unit_id'),
          category: pick(book.categories, category, 'category_id'),
          opening: [],
        })
      return { record: view(context, made) }
    }, 201),
  )

  app.put(
    '/products/:id{[0-9]+}',
    answer(async context => {
      // Seeing a product takes less than changing it, so this check is needed on top of the lookup
      // on the next line.
      if (!may(context.get('account'), 'product.update')) throw posForbidden()
      const stored = product(context)
      const body = await Body.read(context)
      // Sets the version that the client started from against the current one, so that an edit
      // made on an older state can be told apart.
      body.fence('base_version', version(stored))
      // Starts empty and gains a key only for a field that was sent. This keeps "not sent"
      // distinct from an empty text or a false flag.
      const input: ProductInput = {}
      if (body.has('name')) input.name = body.text('name', 140, true)
      if (body.has('description')) input.description = body.text('description', 2000)
      if (body.has('category_id')) input.category = pick(book.categories, body.id('category_id'), 'category_id')
      if (body.has('unit_id')) input.unit = pick(unitNames, body.id('unit_id'), 'unit_id')
      if (body.has('for_selling')) input.forSale = body.flag('for_selling')
      if (body.has('tracks_inventory')) input.tracksStock = body.flag('tracks_inventory')
      if (body.has('active')) input.archived = !body.flag('active')
      // The service takes both prices or none.
      if (body.has('purchase_price_including_tax') || body.has('selling_price_including_tax')) {
        // An empty text stands for a price that the product doesn't have.
        const price = (name: string) =>
          body.has(name) && body.text(name, 20) === '' ? null : priceOf(body.decimal(name))
        // Both are set as soon as either was sent. A price missing from the body doesn't count as
        // null: it skips the test for empty text and goes to body.decimal like a filled one.
        input.cost = price('purchase_price_including_tax')
        input.price = price('selling_price_including_tax')
      }
      body.check()
      return { record: view(context, updateProduct(book, stored, input)) }
    }),
  )

  app.put(
    '/products/:id{[0-9]+}/archive',
    answer(async context => {
      if (!may(context.get('account'), 'product.update')) throw posForbidden()
      const stored = product(context)
      const body = await Body.read(context)
      const archived = body.flag('archived')
      body.fence('base_version', version(stored))
      body.check()
      // One route archives and restores, depending on the flag. The answer is built from stored
      // afterwards, so it relies on setArchived changing that very object.
      setArchived(book, stored, archived)
      return { record: view(context, stored) }
    }),
  )

  app.get(
    '/inventory/options',
    answer(context => {
      // Called for its refusal alone; the list isn't used. Whoever may read products may also read
      // these options.
      readable(context)
      // The category ids follow the same count from one as view and pick, so a client can send
      // them back unchanged. Of the account's permissions, just those on products are passed on.
      return {
        permissions: context.get('account').permissions.filter(name => name.startsWith('product.')),
        categories: book.categories.map((name, index) => ({ id: String(index + 1), name })),
        units: book.units.map(unit => ({ ...unit, id: String(unit.id) })),
      }
    }),
  )

  app.get(
    '/inventory/movements',
    answer(context => {
      // Stricter than the product list: product.view alone doesn't open the movements.
      if (!may(context.get('account'), 'stock_report.view')) throw posForbidden()
      const { id } = companyOf(book, context)
      const places = placesOf(context)
      // A movement has one location and shows up when that is among the places of the request,
      // whichever products its lines name.
      const rows = book.movements.filter(one => one.companyId === id && places.includes(one.locationId))
      const page = posPage(rows, context.req.query(), context.get('business').currency)
      return {
        ...page,
        items: page.items.map(one => ({
          id: String(one.id),
          type: one.type,
          reference: one.reference,
          occurred_at: moment(one.date, one.time),
          location_id: String(one.locationId),
          lines: one.lines.map(line => ({
            product_id: String(line.productId),
            variation_id: String(line.variantId),
            quantity_delta: String(line.quantity),
          })),
        })),
      }
    }),
  )

  // What the sales draft composer chooses from.
  app.get(
    '/sales/customers',
    answer(context => {
      const { q = '' } = context.req.query()
      const { id } = companyOf(book, context)
      // A customer without a company counts as belonging to the current one, whichever that is.
      // The id must match in full, so "12" finds customer 12 but not 112, unless name, email or
      // mobile contain it.
      const rows = book.contacts.filter(
        one =>
          one.kind === 'customer' &&
          (one.companyId ?? id) === id &&
          (String(one.id) === q.trim() || found(q, one.displayName, one.email, one.mobile)),
      )
      const page = posPage(rows, context.req.query())
      return { ...page, items: page.items.map(one => ({ id: String(one.id), name: one.displayName })) }
    }),
  )
  app.get(
    '/sales/variations',
    answer(context => {
      const { q = '', location_id } = context.req.query()
      if (location_id === undefined) throw posInvalid({ location_id: ['The location id field is required.'] })
      // Takes the first place of the request. The 0 keeps this a number when there is none, and
      // then no product matches unless a location has that id.
      const [place = 0] = placesOf(context)
      const { id, currency } = companyOf(book, context)
      // Makes one row for each variant, so a product with three enabled variants fills three rows
      // and the page size counts variants, not products.
      const rows = book.products
        .filter(one => one.companyId === id && one.forSale && !one.archived && one.locationIds.includes(place))
        .flatMap(one =>
          one.variants
            .filter(variant => !variant.disabled && found(q, book.itemName(variant.id), variant.key))
            .map(variant => ({ one, variant })),
        )
      const page = posPage(rows, context.req.query(), currency)
      // A variant without a price shows zero here, while the product view leaves the key out. The
      // quantity is that of the one chosen place, not a sum.
      return {
        ...page,
        items: page.items.map(({ one, variant }) => ({
          variation_id: String(variant.id),
          product_id: String(one.id),
          product_name: one.name,
          variation_name: variant.name,
          sku: variant.key,
          unit: unitOf(one.unit),
          quantity_available: String(book.quantityAt(variant.id, place)),
          default_unit_price: priceText(variant.price ?? 0, currency),
        })),
      }
    }),
  )
}
