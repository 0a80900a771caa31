// All records of one business, with the few rules that every change obeys. Documents stand newest first.

import type { Change } from '../contract.ts'
import { units } from './catalogue.ts'
import type {
  CompanyBook,
  Contact,
  Document,
  DriveEntry,
  Expense,
  Movement,
  Payment,
  Product,
  Project,
  Purchase,
  Sale,
  Staff,
  Stamped,
  StoredFile,
  Task,
  Variant,
} from './records.ts'

type Dated = { date: string; time: string; id: number }

const newerFirst = (left: Dated, right: Dated): number =>
  left.date !== right.date
    ? left.date < right.date
      ? 1
      : -1
    : left.time !== right.time
      ? left.time < right.time
        ? 1
        : -1
      : right.id - left.id

export class Book {
  readonly staff: Staff[] = []
  contacts: Contact[] = []
  products: Product[] = []
  sales: Sale[] = []
  purchases: Purchase[] = []
  expenses: Expense[] = []
  payments: Payment[] = []
  movements: Movement[] = []
  projects: Project[] = []
  tasks: Task[] = []
  files: StoredFile[] = []
  drive: DriveEntry[] = []
  /** Category names and brand names; a new one may stand here before any product has it. */
  readonly categories: string[] = []
  readonly brands: string[] = []
  readonly units = units.map((unit, index) => ({ id: index + 1, ...unit }))

  private readonly stock = new Map<string, number>()
  private readonly variants = new Map<number, Variant>()
  private readonly productsById = new Map<number, Product>()
  private readonly contactsById = new Map<number, Contact>()
  /** Each kind of record counts from a number of its own, so that an id shows what it belongs to. */
  private readonly counters = new Map([
    ['project', 401],
    ['task', 801],
    ['contact', 1001],
    ['product', 3001],
    ['variant', 5001],
    ['document', 20_001],
    ['payment', 60_001],
    ['line', 90_001],
    ['movement', 700_001],
  ])
  private lastStamp = 0
  /** Told of every change to a record. A deletion is told while the record is still in its list. */
  tell: (record: Stamped, action: Change['action']) => void = () => undefined

  constructor(
    readonly companies: readonly CompanyBook[],
    readonly today: string,
    private readonly now: () => Date,
  ) {}

  next(series: string): number {
    const value = this.counters.get(series) ?? 1
    this.counters.set(series, value + 1)
    return value
  }

  /** "SINV-2026-00042" */
  nextKey(prefix: string, day = ''): string {
    const series = day === '' ? prefix : `${prefix}-${day.slice(0, 4)}`
    return `${series}-${String(this.next(series)).padStart(5, '0')}`
  }

  /** As workspaces may do with the last number of a series, once its record was deleted. */
  giveAgain(key: string): void {
    const [, series = '', number] = /^(.+)-(\d+)$/.exec(key) ?? []
    this.counters.set(series, Number(number))
  }

  clock(): Date {
    return this.now()
  }

  /** A stamp that no other change has. */
  stamp(): string {
    const time = this.now().getTime() * 1000
    this.lastStamp = Math.max(time, this.lastStamp + 1)
    const seconds = new Date(Math.floor(this.lastStamp / 1000)).toISOString().slice(0, 19).replace('T', ' ')
    return `${seconds}.${String(this.lastStamp % 1_000_000).padStart(6, '0')}`
  }

  touch(record: Stamped): void {
    record.revision++
    record.modified = this.stamp()
    this.tell(record, 'updated')
  }

  company(id: number): CompanyBook {
    const company = this.companies.find(one => one.id === id)
    if (!company) throw new Error(`There is no company ${id}`)
    return company
  }

  location(id: number): { id: number; name: string; code: string; companyId: number } | undefined {
    for (const company of this.companies) {
      const found = company.locations.find(one => one.id === id)
      if (found) return { ...found, companyId: company.id }
    }
    return undefined
  }

  locationName(id: number): string {
    return this.location(id)?.name ?? ''
  }

  contact(id: number): Contact | undefined {
    return this.contactsById.get(id)
  }

  contactName(id: number): string {
    return this.contactsById.get(id)?.displayName ?? ''
  }

  staffName(id: number): string {
    return this.staff.find(one => one.id === id)?.name ?? ''
  }

  partyName({ party }: Payment): string {
    return party.kind === 'employee' ? this.staffName(party.id) : this.contactName(party.id)
  }

  addContact(contact: Contact): void {
    this.contacts.unshift(contact)
    this.contactsById.set(contact.id, contact)
    this.tell(contact, 'created')
  }

  removeContact(contact: Contact): void {
    this.tell(contact, 'deleted')
    this.contacts = this.contacts.filter(one => one !== contact)
    this.contactsById.delete(contact.id)
  }

  product(id: number): Product | undefined {
    return this.productsById.get(id)
  }

  variant(id: number): Variant | undefined {
    return this.variants.get(id)
  }

  productOf(variantId: number): Product | undefined {
    const variant = this.variants.get(variantId)
    return variant && this.productsById.get(variant.productId)
  }

  /** A product together with the form of it: "Linen shirt · White / M". */
  itemName(variantId: number): string {
    const form = this.variants.get(variantId)?.name
    const name = this.productOf(variantId)?.name ?? ''
    return form ? `${name} · ${form}` : name
  }

  addProduct(product: Product): void {
    this.products.unshift(product)
    this.indexProduct(product)
    this.tell(product, 'created')
  }

  indexProduct(product: Product): void {
    this.productsById.set(product.id, product)
    for (const variant of product.variants) this.variants.set(variant.id, variant)
  }

  removeProduct(product: Product): void {
    this.tell(product, 'deleted')
    this.products = this.products.filter(one => one !== product)
    this.productsById.delete(product.id)
    for (const variant of product.variants) this.variants.delete(variant.id)
  }

  /** Keeps a new document, or what has become of a stored one, where its date belongs. */
  keep<T extends Document>(list: T[], document: T, stored?: T): T {
    const kept = stored ? Object.assign(stored, document) : document
    if (stored) list.splice(list.indexOf(stored), 1)
    const at = list.findIndex(one => newerFirst(kept, one) < 0)
    list.splice(at < 0 ? list.length : at, 0, kept)
    if (stored) this.touch(kept)
    else this.tell(kept, 'created')
    return kept
  }

  sortNewestFirst(): void {
    this.sales.sort(newerFirst)
    this.purchases.sort(newerFirst)
    this.expenses.sort(newerFirst)
    this.payments.sort(newerFirst)
    this.movements.sort(newerFirst)
  }

  quantityAt(variantId: number, locationId: number): number {
    return this.stock.get(`${variantId}:${locationId}`) ?? 0
  }

  /** Stock of a product in all its forms, at these locations. */
  stockOf(product: Product, locationIds: readonly number[]): number {
    let sum = 0
    for (const variant of product.variants) for (const id of locationIds) sum += this.quantityAt(variant.id, id)
    return Math.round(sum * 1e6) / 1e6
  }

  /** Moves goods in or out; the balance of each line follows from what was there. */
  move(movement: Omit<Movement, 'id' | 'lines'>, lines: { variantId: number; quantity: number; cost: number }[]): void {
    const moved = lines.flatMap(({ variantId, quantity, cost }) => {
      const product = this.productOf(variantId)
      if (!product?.tracksStock) return []
      const spot = `${variantId}:${movement.locationId}`
      const balance = Math.round(((this.stock.get(spot) ?? 0) + quantity) * 1e6) / 1e6
      this.stock.set(spot, balance)
      return [{ variantId, productId: product.id, quantity, balance, cost }]
    })
    if (moved.length === 0) return
    const { companyId, locationId, type, reference, date, time } = movement
    const id = this.next('movement')
    this.movements.push({ id, companyId, locationId, type, reference, date, time, lines: moved })
  }

  /** Puts the goods of a movement back where they were. */
  undo(movement: Movement): void {
    for (const { variantId, quantity } of movement.lines) {
      const spot = `${variantId}:${movement.locationId}`
      this.stock.set(spot, Math.round(((this.stock.get(spot) ?? 0) - quantity) * 1e6) / 1e6)
    }
  }

  /** Takes a record out of whichever list it stands in. */
  remove(record: Stamped): void {
    this.tell(record, 'deleted')
    const others = <T extends Stamped>(list: T[]): T[] => list.filter(one => one !== record)
    this.sales = others(this.sales)
    this.purchases = others(this.purchases)
    this.expenses = others(this.expenses)
    this.payments = others(this.payments)
    this.contacts = others(this.contacts)
    this.products = others(this.products)
    this.projects = others(this.projects)
    this.tasks = others(this.tasks)
  }
}
