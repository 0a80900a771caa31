// Two years of trading, day by day: goods come in from suppliers, go out to customers, and are paid for sooner or later.

import { Book } from './book.ts'
import * as words from './catalogue.ts'
import { addDays, weekday } from './days.ts'
import { moneyOf, priceOf, priceText } from './money.ts'
import { Pdf } from './pdf.ts'
import { pricePurchase, priceSale } from './pricing.ts'
import { Random } from './random.ts'
import type {
  CompanyBook,
  Contact,
  ContactKind,
  Document,
  Line,
  Payment,
  Product,
  Purchase,
  Sale,
  Stamped,
  Variant,
} from './records.ts'

const DAYS = 731

const madeAt = (day: string, time: string): string => `${day} ${time}.000000`

/** For the few records. Where there are thousands the fields are written out: spreading them takes most of the time. */
const stamped = (id: number, key: string, day: string): Stamped => ({
  id,
  key,
  revision: 1,
  modified: madeAt(day, '08:00:00'),
})

/** Prices end in .00, .50 or .95, as on a shelf label. */
const shelfPrice = (random: Random, amount: number, currency: string): number => {
  // The 0 stands twice, so whole prices are picked as often as the two other endings together. For
  // OMR the amount is rounded to a twentieth instead, 3.27 to 3.25; elsewhere 37.60 with an ending
  // of 0.95 becomes 37.95.
  const ending = random.pick([0, 0, 0.5, 0.95])
  return currency === 'OMR' ? priceOf(Math.round(amount * 20) / 20) : priceOf(Math.floor(amount) + ending)
}

/**
 * Fills one book in a single run. Every choice draws from the same seeded random numbers, so
 * adding, dropping or moving a draw changes all that is generated after it. Records are appended
 * in the order they are made, and several methods rely on that when they take the last one.
 */
class Generator {
  private readonly start: string

  constructor(
    private readonly book: Book,
    private readonly random: Random,
  ) {
    // With 731 days the first lies 730 days before today, so the last index of the loop in trade,
    // 730, is today itself.
    this.start = addDays(book.today, 1 - DAYS)
  }

  run(): void {
    // Staff go in first because buyers, sellers, claimants and project owners are picked from
    // them.
    const { book } = this
    for (const [id, companyId, name, department] of words.people)
      book.staff.push({
        id,
        key: `HR-EMP-${String(id).padStart(5, '0')}`,
        companyId,
        name,
        email: `${name.split(' ')[0]?.toLowerCase()}@acme.test`,
        department,
      })
    book.categories.push(...words.priceList.map(([category]) => category))
    book.brands.push(...words.brands)
    for (const company of book.companies) this.trade(company)
    // Sorting has to wait until every company is done: drafts and files look for the newest record
    // at the end of the lists.
    book.sortNewestFirst()
  }

  /**
   * Each step needs the ones before it: products pick a supplier, opening stock needs products,
   * projects need customers, and expenses may name a project. Only then can the days run.
   */
  private trade(company: CompanyBook): void {
    const { random } = this
    const large = company.id === 1
    const customers = this.contacts(company, 'customer', large ? 240 : 130)
    const suppliers = this.contacts(company, 'supplier', large ? 36 : 22)
    const products = this.products(company, suppliers, large ? 3 : 2)
    this.openStock(company, products)
    this.projects(company, customers)
    for (let index = 0; index < DAYS; index++) {
      const day = addDays(this.start, index)
      const last = day === this.book.today
      // Comes before the sales of the day, since sell takes no more than what is in stock. Goods
      // are ordered once a week, and again today so that the last day shows purchases.
      if (index % 7 === 2 || last) this.restock(company, products, day, last)
      // A yearly wave of a quarter up or down on top of steady growth. At index 0 the factor is 1;
      // at 730 the wave is back at zero and growth alone makes it about 1.35.
      const season = 1 + 0.25 * Math.sin((index / 365) * 2 * Math.PI) + (0.35 * index) / DAYS
      // Weekday 5 is Friday, with half the trade, and 6 is Saturday, with half as much again.
      const busy = (large ? 3.4 : 2) * season * (weekday(day) === 5 ? 0.5 : weekday(day) === 6 ? 1.5 : 1)
      // On an ordinary first day the large company has 3.4, which the spread turns into 2 to 5
      // sales. The maximum keeps a quiet day from going below zero and gives today at least four.
      const count = Math.max(last ? 4 : 0, Math.round(busy + random.between(-1.2, 1.2)))
      for (let sale = 0; sale < count; sale++) this.sell(company, customers, products, day)
      if (last || random.chance(0.62)) this.spend(company, day)
      if (last) this.spend(company, day)
    }
    // Drafts come after all the days, so that they are made from the stock that is left and stand
    // last in their lists.
    this.drafts(company, customers, products)
    // The price list must be written while the services still have a price; after the loop below
    // they would be listed at 0.
    this.files(company, products)
    // From today on, services have no price of their own.
    for (const service of products.filter(one => !one.tracksStock))
      for (const variant of service.variants) variant.price = null
  }

  private files(company: CompanyBook, products: Product[]): void {
    const { book, random } = this
    const add = (folder: string, name: string, type: string, content: Uint8Array<ArrayBuffer>, attachedTo = '') => {
      // The digits come from the seeded numbers, so the same seed gives the same ids. The fixed 4
      // and a in the id give it the form of a version 4 UUID.
      const digits = (count: number) => Array.from({ length: count }, () => random.whole(0, 15).toString(16)).join('')
      book.files.push({
        id: `${digits(8)}-${digits(4)}-4${digits(3)}-a${digits(3)}-${digits(12)}`,
        companyId: company.id,
        name,
        folder,
        type,
        content,
        modified: `${addDays(book.today, -random.whole(1, 300))}T09:00:00Z`,
        attachedTo,
      })
    }
    const letter = (title: string, ...lines: string[]) => {
      const pdf = new Pdf(title)
      pdf.text(50, 70, title, 18, true)
      lines.forEach((line, index) => {
        pdf.text(50, 110 + index * 16, line)
      })
      return pdf.bytes()
    }
    // The copy is a Uint8Array on an ArrayBuffer of its own, the type that add asks for. The text
    // ends with a line break.
    const text = (lines: string[]) => new Uint8Array(new TextEncoder().encode(`${lines.join('\n')}\n`))
    // Item names are put in quotes so that a comma inside one does not start a new column.
    const prices = products.flatMap(product =>
      product.variants.map(one => [one.key, `"${book.itemName(one.id)}"`, priceText(one.price ?? 0, company.currency)]),
    )
    add('', 'Opening hours.txt', 'text/plain', text(company.shifts.map(one => `${one.name}: ${one.start}-${one.end}`)))
    add('', 'Price list.csv', 'text/csv', text(['SKU,Product,Price', ...prices.map(row => row.join(','))]))
    const lease = letter('Shop lease', `Between the owner of ${company.address}`, `and ${company.name}.`)
    add('Contracts', 'Shop lease.pdf', 'application/pdf', lease)
    // Purchases are still in the order of their days here, so the last one of this company is its
    // newest. The letter made for it hangs on that purchase by its key.
    const bill = book.purchases.findLast(one => one.companyId === company.id)
    if (bill)
      add(
        'Contracts/Suppliers',
        `${bill.reference}.pdf`,
        'application/pdf',
        letter(`Bill ${bill.reference}`, book.contactName(bill.supplierId), `Dated ${bill.date}`),
        bill.key,
      )
  }

  private contacts(company: CompanyBook, kind: ContactKind, count: number): Contact[] {
    const { book, random } = this
    const made: Contact[] = []
    // Names are unique within one company and kind. A repeated name is drawn again, so the word
    // lists must be able to form at least count different names, or the loop would not end.
    const taken = new Set<string>()
    const [city, state, dialling] = words.towns[company.country] ?? ['', '', '']
    while (made.length < count) {
      const isCompany = kind === 'supplier' || random.chance(0.4)
      const person = `${random.pick(words.firstNames)} ${random.pick(words.lastNames)}`
      const trade = random.pick(kind === 'supplier' ? words.supplierTrades : words.customerTrades)
      const name = isCompany ? `${random.pick(words.houseNames)} ${trade}` : person
      if (taken.has(name)) continue
      taken.add(name)
      const id = book.next('contact')
      // Makes the part of the address before the at sign. NFD splits an accented letter into
      // letter and mark, the marks are dropped, and every other run of characters becomes one dot:
      // Café Noor gives cafe.noor.
      const box = name
        .normalize('NFD')
        .toLowerCase()
        .replace(/\p{M}/gu, '')
        .replace(/[^a-z]+/g, '.')
      // Suppliers made when more than count - 4 exist are archived, which is the last three: with
      // 36 wanted, those made after 33, 34 and 35 others. Opening balances are given only to
      // companies, in steps of ten.
      const contact: Contact = {
        ...stamped(id, book.nextKey(kind === 'customer' ? 'CUST' : 'SUPP'), this.start),
        kind,
        companyId: company.id,
        displayName: name,
        partyType: isCompany ? 'Company' : 'Individual',
        group: kind === 'supplier' ? 'Local' : isCompany ? 'Commercial' : 'Individual',
        territory: kind === 'supplier' ? '' : company.country,
        taxId: isCompany ? `${company.id}00${random.whole(100_000_000, 999_999_999)}` : '',
        email: random.chance(0.85) ? `${box}@mail.test` : '',
        mobile: random.chance(0.9) ? `${dialling} ${random.whole(100, 999)} ${random.whole(1000, 9999)}` : '',
        address: {
          line1: `${random.whole(1, 180)} ${random.pick(words.streets)}`,
          line2: random.chance(0.2) ? `Office ${random.whole(1, 40)}` : '',
          city,
          state,
          postalCode: random.chance(0.5) ? String(random.whole(100, 999)) : '',
          country: company.country,
        },
        openingBalance: isCompany && random.chance(0.2) ? moneyOf(random.whole(1, 40) * 10, company.currency) : 0,
        archived: kind === 'supplier' && made.length > count - 4,
      }
      book.addContact(contact)
      made.push(contact)
    }
    return made
  }

  private products(company: CompanyBook, suppliers: Contact[], rounds: number): Product[] {
    const { book, random } = this
    // The word lists give prices in dirhams; this turns them into the currency of the company, or
    // leaves them as they are when it has no rate.
    const rate = words.perDirham[company.currency] ?? 1
    // Archived suppliers stay in the book but get no product, and so no orders.
    const trading = suppliers.filter(supplier => !supplier.archived)
    const made: Product[] = []
    const add = (
      name: string,
      category: string,
      unit: string,
      dirhams: number,
      attributes: Product['attributes'],
      brand = '',
    ): void => {
      const id = book.next('product')
      const sku = `${category.slice(0, 3).toUpperCase()}-${String(id)}`
      const price = shelfPrice(random, dirhams * rate, company.currency)
      // Prices count ten-thousandths of the currency, so the division brings the share back to a
      // plain amount before priceOf. The cost is 50 to 66 percent of the price.
      const cost = priceOf(Math.round(price * random.between(0.5, 0.66)) / 10_000)
      // The step to which costs are rounded: 100 is a hundredth of the currency, 10 a thousandth.
      // A cost of 116666 becomes 116700, or 116670 for OMR.
      const cents = company.currency === 'OMR' ? 10 : 100
      // All forms of a product share its price and cost. A product without options has one form
      // that bears the plain sku; otherwise the values are added without their spaces.
      const variant = (options: Variant['options']): Variant => ({
        id: book.next('variant'),
        key: options.length === 0 ? sku : `${sku}-${options.map(one => one.value.replaceAll(' ', '')).join('-')}`,
        productId: id,
        name: options.map(one => one.value).join(' / '),
        options,
        price,
        cost: Math.round(cost / cents) * cents,
        disabled: false,
      })
      // Begins with one empty form, so a product without attributes still gets one variant. Each
      // attribute multiplies the forms: two colours and three sizes go from 1 to 2 to 6.
      let forms: Variant['options'][] = [[]]
      for (const { attribute, values } of attributes)
        forms = forms.flatMap(form => values.map(value => [...form, { attribute, value }]))
      // Cheap pieces, under 60 dirhams, are reordered at 12 and everything else at 5. Places that
      // sell keep every product, while the others miss about a third of them; restock uses that
      // gap for its shortages.
      const product: Product = {
        ...stamped(id, sku, this.start),
        companyId: company.id,
        name,
        category,
        brand,
        unit,
        description: `${name} from our ${category.toLowerCase()} range.`,
        type: attributes.length === 0 ? 'single' : 'variable',
        attributes,
        variants: forms.map(variant),
        units: unit === 'Piece' && random.chance(0.25) ? [{ uom: 'Box', factor: random.pick([6, 12]) }] : [],
        tracksStock: true,
        forSale: true,
        forPurchase: true,
        archived: false,
        reorderLevel: unit === 'Piece' && price < priceOf(60 * rate) ? 12 : 5,
        weight: random.chance(0.5) ? random.whole(1, 60) / 10 : null,
        weightUom: 'Kilogram',
        locationIds: company.locations.filter(one => one.sells || !random.chance(0.35)).map(one => one.id),
        supplierId: random.pick(trading).id,
        image: null,
      }
      // The unit of weight goes with the weight: without one it is empty.
      if (product.weight === null) product.weightUom = ''
      book.addProduct(product)
      made.push(product)
    }
    // The first round makes unbranded goods. The second picks from brands 0 to 2 and the third
    // from 3 to 5, so the same article never gets the same brand in two rounds.
    for (let round = 0; round < rounds; round++)
      for (const [category, unit, goods] of words.priceList)
        for (const [name, low, high] of goods) {
          // The shop's own make bears no brand, the others are named after theirs.
          const brand = round === 0 ? '' : (words.brands[random.whole(0, 2) + 3 * (round - 1)] ?? '')
          const title = brand === '' ? name : `${brand} ${name.toLowerCase()}`
          add(title, category, unit, random.between(low, high), [], brand)
        }
    for (const [name, category, unit, dirhams, colours, sizes] of words.families) {
      const attributes = [{ attribute: 'Colour', values: [...colours] }]
      if (sizes.length > 0) attributes.push({ attribute: 'Size', values: [...sizes] })
      add(name, category, unit, dirhams, attributes)
    }
    add('Gift wrapping', 'Tableware', 'Piece', 15, [])
    // The gift wrapping was added just before, so it is the last one made. It is turned into a
    // service here, with no supplier, stock or cost, and must stay last for this to hit the right
    // product.
    const service = made.at(-1)
    if (service) {
      Object.assign(service, { tracksStock: false, forPurchase: false, reorderLevel: 0, supplierId: null })
      for (const variant of service.variants) variant.cost = 0
    }
    // The last six products made are never retired, which protects the service that sell falls
    // back on. Retired ones stay in the book but are not returned, so they get no stock, orders or
    // sales.
    for (const retired of random.shuffle(made.slice(0, -6)).slice(0, 5)) retired.archived = true
    return random.shuffle(made.filter(product => !product.archived))
  }

  private openStock(company: CompanyBook, products: Product[]): void {
    for (const location of company.locations) {
      const lines = products
        .filter(product => product.locationIds.includes(location.id))
        .flatMap(product =>
          product.variants.map(variant => ({
            variantId: variant.id,
            quantity: product.reorderLevel * (location.sells ? 2 : 4),
            cost: variant.cost ?? 0,
          })),
        )
      // Booked at six on the first morning, earlier than any transfer, purchase or sale can be.
      this.book.move(
        {
          companyId: company.id,
          locationId: location.id,
          type: 'opening',
          reference: `Opening ${location.code}`,
          date: this.start,
          time: '06:00:00',
        },
        lines,
      )
    }
  }

  /** Orders what has run low, one order for each supplier and place. Now and then something is forgotten. */
  private restock(company: CompanyBook, products: Product[], day: string, last: boolean): void {
    const { book, random } = this
    // Of late some makers deliver nothing, so a few things have run out.
    const shortage = addDays(book.today, -200)
    for (const location of company.locations) {
      // Keyed by supplier and made anew for each location, so everything one supplier brings to
      // one place ends up on one bill.
      const orders = new Map<number, { variant: Variant; product: Product; quantity: number }[]>()
      for (const product of products) {
        if (product.supplierId === null || !product.locationIds.includes(location.id)) continue
        // The shortage hits products with an even id that are not kept at every location; what is
        // kept everywhere goes on being ordered.
        if (day > shortage && product.locationIds.length < company.locations.length && product.id % 2 === 0) continue
        for (const variant of product.variants) {
          const left = book.quantityAt(variant.id, location.id)
          // A store room orders at twice the level of a shop. With a reorder level of 12, a shop
          // that has 12 or fewer left gets 36, and a store room with 24 or fewer gets 72.
          const wanted = location.sells ? product.reorderLevel : 2 * product.reorderLevel
          // Three in ten orders are forgotten on a usual day and nine in ten today, so that some
          // goods show as low or out.
          if (left > wanted || random.chance(last ? 0.9 : 0.3)) continue
          const order = orders.get(product.supplierId) ?? []
          order.push({ variant, product, quantity: wanted * 3 })
          orders.set(product.supplierId, order)
        }
      }
      // When today brings no order for a shop, six pieces of the first product with a supplier are
      // bought, so that each shop has a purchase today. The supplier is never null here; the 0
      // only satisfies the type.
      const spare = products.find(product => product.supplierId !== null)
      const first = spare?.variants[0]
      if (last && orders.size === 0 && location.sells && spare && first)
        orders.set(spare.supplierId ?? 0, [{ variant: first, product: spare, quantity: 6 }])
      for (const [supplierId, order] of orders) this.buy(company, location.id, supplierId, order, day)
    }
    this.transfer(company, products, day)
  }

  private buy(
    company: CompanyBook,
    locationId: number,
    supplierId: number,
    order: { variant: Variant; product: Product; quantity: number }[],
    day: string,
  ): void {
    const { book, random } = this
    const time = this.time(day, 7, 11)
    const terms = random.pick([0, 15, 30, 30])
    const id = book.next('document')
    const key = book.nextKey('PINV', day)
    const purchase: Purchase = {
      id,
      key,
      revision: 1,
      modified: madeAt(day, time),
      companyId: company.id,
      locationId,
      supplierId,
      date: day,
      time,
      dueDate: addDays(day, terms),
      reference: `${random.pick(['INV', 'R', 'F'])}-${random.whole(1000, 99_999)}`,
      remarks: '',
      draft: false,
      total: 0,
      paid: 0,
      createdBy: this.buyer(company.id),
      lines: order.map(({ variant, product, quantity }) =>
        this.line(variant, product.unit, quantity, variant.cost ?? 0),
      ),
    }
    // Pricing fills in the total, which pay needs further down; before this it is still 0.
    pricePurchase(book, purchase)
    book.purchases.push(purchase)
    book.move(
      { companyId: company.id, locationId, type: 'purchase', reference: key, date: day, time },
      order.map(({ variant, quantity }) => ({ variantId: variant.id, quantity, cost: variant.cost ?? 0 })),
    )
    // Six in a hundred bills are paid 20 to 60 days late, the others between four days early and
    // six late. With terms of 15 days and -4 the money leaves after 11. Terms of 0 are paid at
    // once.
    const late = random.chance(0.06) ? random.whole(20, 60) : random.whole(-4, 6)
    this.pay(purchase, 'purchase', terms === 0 ? 0 : Math.max(0, terms + late), purchase.total)
  }

  private buyer(companyId: number): number {
    return this.book.staff.find(one => one.companyId === companyId && one.department === 'Purchasing')?.id ?? 0
  }

  /**
   * Total and cost stay 0 until the document is priced, so a line must not be counted before that.
   */
  private line(variant: Variant, uom: string, quantity: number, rate: number): Line {
    const id = this.book.next('line')
    return {
      id,
      key: `row${id}`,
      variantId: variant.id,
      quantity,
      uom,
      factor: 1,
      rate,
      discountPercentage: 0,
      description: '',
      total: 0,
      cost: 0,
    }
  }

  /** The store room sends something to the shops each week. */
  private transfer(company: CompanyBook, products: Product[], day: string): void {
    const { book, random } = this
    // A company whose locations all sell has no store room, and nothing is moved.
    const room = company.locations.find(location => !location.sells)
    const shop = random.pick(company.locations.filter(location => location.sells))
    if (!room) return
    // At most four products, the first variant of each, and only where the room has four or more,
    // so two are left after two have gone.
    const goods = random
      .shuffle(products)
      .slice(0, 4)
      .flatMap(product => product.variants.slice(0, 1))
      .filter(variant => book.quantityAt(variant.id, room.id) >= 4)
      .map(variant => ({ variantId: variant.id, quantity: 2, cost: variant.cost ?? 0 }))
    if (goods.length === 0) return
    const reference = book.nextKey('TRF', day)
    const shared = { companyId: company.id, type: 'transfer', reference, date: day } as const
    // The same reference and quantities are booked twice, first out of the room with a minus and
    // then into the shop, so the stock of the company as a whole stays the same.
    book.move(
      { ...shared, locationId: room.id, time: '06:30:00' },
      goods.map(one => ({ ...one, quantity: -one.quantity })),
    )
    book.move({ ...shared, locationId: shop.id, time: '06:55:00' }, goods)
  }

  private sell(company: CompanyBook, customers: Contact[], products: Product[], day: string): void {
    const { book, random } = this
    const location = random.favour(company.locations.filter(one => one.sells))
    const customer = random.favour(customers)
    const trade = customer.partyType === 'Company'
    const lines: Line[] = []
    const wanted = random.whole(1, trade ? 6 : 4)
    // Tries that hit sold-out goods or a variant already on the invoice are skipped. The cap of
    // three tries for each wanted line lets the loop end even when the shop is nearly empty.
    for (let attempt = 0; attempt < wanted * 3 && lines.length < wanted; attempt++) {
      const product = random.favour(products)
      const variant = random.pick(product.variants)
      const left = product.tracksStock ? book.quantityAt(variant.id, location.id) : 99
      // Never more than is on the shelf. As a variant appears only once in a sale, this check for
      // each line is enough to keep stock from going below zero.
      const quantity = Math.min(left, trade ? random.whole(2, 6) : random.whole(1, 2))
      if (quantity <= 0 || lines.some(line => line.variantId === variant.id)) continue
      lines.push(this.line(variant, product.unit, quantity, variant.price ?? 0))
    }
    // When nothing could be found, gift wrapping fills the invoice, so that it is not left without
    // lines.
    const gift = products.find(product => !product.tracksStock)?.variants[0]
    if (lines.length === 0 && gift) lines.push(this.line(gift, 'Piece', 1, gift.price ?? 0))
    const time = this.time(day, 8, 22)
    // Only companies buy on account, about two in three times; everybody else pays at once.
    const terms = trade && random.chance(0.65) ? random.pick([15, 30, 30, 45]) : 0
    const tax = company.taxTemplates.find(one => one.isDefault)
    const sellers = book.staff.filter(person => person.companyId === company.id && person.department === 'Sales')
    const seller = random.favour(sellers)
    const key = book.nextKey('SINV', day)
    const sale: Sale = {
      id: book.next('document'),
      key,
      revision: 1,
      modified: madeAt(day, time),
      companyId: company.id,
      locationId: location.id,
      customerId: customer.id,
      date: day,
      time,
      dueDate: addDays(day, terms),
      reference: terms > 0 && random.chance(0.4) ? `PO-${random.whole(100, 9999)}` : '',
      taxTemplate: tax?.name ?? '',
      taxPercent: tax?.percent ?? 0,
      taxIncluded: true,
      discountPercentage: trade && random.chance(0.2) ? random.pick([2, 5, 10]) : 0,
      remarks: '',
      lines,
      draft: false,
      total: 0,
      tax: 0,
      cost: 0,
      paid: 0,
      createdBy: seller.id,
      salesPersonId: random.chance(0.85) ? seller.id : null,
    }
    // Sets total, tax and cost, which start at 0. It must come before the payments, whose amounts
    // are taken from the total.
    priceSale(book, sale)
    book.sales.push(sale)
    // Goods leave the shelf on the day of the sale, whenever it is paid, hence the minus.
    book.move(
      { companyId: company.id, locationId: location.id, type: 'sale', reference: key, date: day, time },
      lines.map(line => ({
        variantId: line.variantId,
        quantity: -line.quantity,
        cost: book.variant(line.variantId)?.cost ?? 0,
      })),
    )
    if (terms === 0) {
      this.pay(sale, 'sale', 0, sale.total)
      return
    }
    // About one in eight pays 25 to 110 days late, the rest from six days early to five late. The
    // wait is at least one day, so pay treats it as a bank transfer.
    const late = random.chance(0.12) ? random.whole(25, 110) : random.whole(-6, 5)
    const wait = Math.max(1, terms + late)
    // Some pay half in advance. The rest is a subtraction and not a second half, so nothing is
    // lost in rounding: 1001 splits into 501 and 500.
    const advance = random.chance(0.18) ? Math.round(sale.total / 2) : 0
    if (advance > 0) this.pay(sale, 'sale', random.whole(0, 6), advance)
    // Invoices that fall due today are left open, so that there is something to show as due today.
    if (sale.dueDate !== book.today) this.pay(sale, 'sale', wait, sale.total - advance)
  }

  /** Money changes hands so many days later, unless that day has not come yet. */
  private pay(document: Document, kind: Payment['document']['kind'], days: number, amount: number): void {
    const { book, random } = this
    const date = addDays(document.date, days)
    // Leaving here is what keeps recent documents open: neither the document nor the payments
    // change. It also drops amounts of zero.
    if (date > book.today || amount <= 0) return
    const method = days > 0 ? 'Bank transfer' : random.pick(['Card', 'Card', 'Card', 'Card', 'Cash'])
    // A payment on the same day takes the time of the document, so it cannot come before it.
    const time = days === 0 ? document.time : this.time(date, 8, 17)
    const party =
      kind === 'sale'
        ? { kind: 'customer' as const, id: (document as Sale).customerId }
        : kind === 'purchase'
          ? { kind: 'supplier' as const, id: (document as Purchase).supplierId }
          : { kind: 'employee' as const, id: document.createdBy }
    // The paid amount and the payment record are always written together. Whoever takes one back
    // must take back the other, as drafts does.
    document.paid += amount
    book.payments.push({
      id: book.next('payment'),
      key: book.nextKey('PAY', date),
      revision: 1,
      modified: madeAt(date, time),
      companyId: document.companyId,
      locationId: document.locationId,
      direction: kind === 'sale' ? 'in' : 'out',
      date,
      time,
      amount,
      method,
      account: method === 'Cash' ? 'cash' : 'bank',
      party,
      document: { kind, id: document.id, key: document.key },
      reference: method === 'Bank transfer' ? `TT${random.whole(100_000, 999_999)}` : '',
    })
  }

  private spend(company: CompanyBook, day: string): void {
    const { book, random } = this
    const rent = day.endsWith('-01')
    // On the first of a month only the shop rent is left to choose from, and on other days
    // everything but the rent.
    const types = words.expenseTypes.filter(([name]) => (name === 'Shop rent') === rent)
    const rate = words.perDirham[company.currency] ?? 1
    const person = random.pick(book.staff.filter(one => one.companyId === company.id))
    const project = random.chance(0.2)
      ? random.pick(book.projects.filter(one => one.companyId === company.id))
      : undefined
    const time = this.time(day, 8, 18)
    // Rent is a single line, other claims have one or two. Amounts are rounded to a quarter: 37.30
    // times 4 is 149.2, rounded to 149, which gives 37.25.
    const lines = Array.from({ length: rent ? 1 : random.whole(1, 2) }, () => {
      const [type, low, high, notes] = random.favour(types)
      return {
        key: `row${book.next('line')}`,
        date: day,
        type,
        description: random.pick(notes),
        amount: moneyOf(Math.round(random.between(low, high) * rate * 4) / 4, company.currency),
      }
    })
    // No pricing step follows for expenses, so the total is added up right here from the lines.
    const expense = {
      id: book.next('document'),
      key: book.nextKey('EXP', day),
      revision: 1,
      modified: madeAt(day, time),
      companyId: company.id,
      locationId: random.pick(company.locations).id,
      staffId: person.id,
      projectId: project?.id ?? null,
      costCenter: `Main - ${company.abbr}`,
      remarks: '',
      date: day,
      time,
      lines,
      draft: false,
      total: lines.reduce((sum, line) => sum + line.amount, 0),
      paid: 0,
      createdBy: person.id,
    }
    book.expenses.push(expense)
    this.pay(expense, 'expense', random.chance(0.6) ? 0 : random.whole(3, 21), expense.total)
  }

  private projects(company: CompanyBook, customers: Contact[]): void {
    const { book, random } = this
    const staff = book.staff.filter(one => one.companyId === company.id)
    // The first company takes the first eight names and the others begin at the seventh, so two
    // names occur in both.
    const names = words.projectNames.filter((_, index) => (company.id === 1 ? index < 8 : index >= 6))
    names.forEach((name, index) => {
      // Each further project began about five weeks earlier than the one before: the first 10 to
      // 40 days ago, the eighth 255 to 285.
      const begun = addDays(book.today, -random.whole(10, 40) - index * 35)
      // The last two are therefore the oldest. They are completed, and so are all their tasks;
      // open projects end between five days ago and 70 days from now.
      const done = index >= names.length - 2
      const project = {
        ...stamped(book.next('project'), book.nextKey('PROJ'), begun),
        companyId: company.id,
        name,
        customerId: random.favour(customers).id,
        ownerId: random.pick(staff).id,
        status: done ? 'Completed' : 'Open',
        priority: random.pick(['Low', 'Medium', 'Medium', 'High']),
        start: begun,
        end: done ? addDays(begun, 30) : addDays(book.today, random.whole(-5, 70)),
        budget: moneyOf(random.whole(8, 90) * 500 * (words.perDirham[company.currency] ?? 1), company.currency),
        description: `${name} for ${company.name}.`,
      }
      book.projects.push(project)
      const subjects = random.shuffle(words.taskSubjects)
      // One project has more tasks than the board reads at once.
      for (let count = 0; count < (index === 0 ? 64 : random.whole(6, 14)); count++) {
        const start = addDays(project.start, random.whole(0, 20))
        // Subjects are used in turn and start over when they run out. With 20 of them, task 45
        // takes subject 5 and, being in its third turn, is called phase 3.
        const subject = subjects[count % subjects.length] ?? ''
        const phase = Math.floor(count / subjects.length)
        book.tasks.push({
          ...stamped(book.next('task'), book.nextKey('TASK', start), start),
          projectId: project.id,
          subject: phase === 0 ? subject : `${subject}, phase ${phase + 1}`,
          status: done
            ? 'Completed'
            : random.pick(['Open', 'Open', 'Working', 'Pending Review', 'Completed', 'Completed']),
          priority: random.pick(['Low', 'Medium', 'High']),
          start,
          end: addDays(start, random.whole(4, 40)),
          description: random.chance(0.5) ? `Part of ${name}.` : '',
          assigneeIds: random.shuffle(staff.map(one => one.id)).slice(0, random.whole(0, 2)),
        })
      }
    })
  }

  /** A few invoices and claims that somebody has begun and not yet finished. */
  private drafts(company: CompanyBook, customers: Contact[], products: Product[]): void {
    const { book } = this
    for (let count = 0; count < 4; count++) {
      // Drafts are made as real sales and then taken back. These two lengths mark where the sale
      // begins, so everything behind them belongs to it alone.
      const before = book.movements.length
      const paid = book.payments.length
      const day = addDays(book.today, -count)
      this.sell(company, customers, products, day)
      const sale = book.sales.at(-1)
      // The goods stay on the shelf and nothing has been paid.
      for (const movement of book.movements.splice(before)) book.undo(movement)
      // Pairs with setting paid to 0 below; otherwise payments would point to a draft that has
      // none.
      book.payments.splice(paid)
      if (sale) Object.assign(sale, { draft: true, paid: 0, dueDate: sale.date, discountPercentage: 0 })
      // The discount has just been taken off, so the totals from the first pricing no longer fit.
      if (sale) priceSale(book, sale)
    }
    for (let count = 0; count < 3; count++) {
      const paid = book.payments.length
      this.spend(company, addDays(book.today, -count))
      // An expense moves no stock, so only its payment has to go. Its total stays as it was, as no
      // line changes.
      book.payments.splice(paid)
      const expense = book.expenses.at(-1)
      if (expense) Object.assign(expense, { draft: true, paid: 0 })
    }
  }

  /** The last day is still young: nothing has happened after ten in the morning. */
  private time(day: string, from: number, to: number): string {
    const last = day === this.book.today
    // The end hour itself is left out: from 8 to 22 draws minutes 480 to 1319, at the latest
    // 21:59. Today the given hours are ignored in favour of 07:00 to 09:59. Minute 500 is written
    // as 08:20.
    const minutes = this.random.whole((last ? 7 : from) * 60, (last ? 10 : to) * 60 - 1)
    const pad = (value: number) => String(value).padStart(2, '0')
    return `${pad(Math.floor(minutes / 60))}:${pad(minutes % 60)}:${pad(this.random.whole(0, 59))}`
  }
}

/**
 * The same seed and the same day give the same generated trade. Today must be a yyyy-MM-dd text,
 * since all other days are counted from it; the clock is only handed on to the book.
 */
export const generateBook = (seed: number, today: string, now: () => Date): Book => {
  const book = new Book(words.companies, today, now)
  new Generator(book, new Random(seed)).run()
  return book
}
