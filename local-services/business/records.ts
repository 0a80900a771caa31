// The records of the business, as both services read them. `id` is the number that the POS service uses, `key` the name
// that the workspace uses. Money is in minor units, prices in ten-thousandths (see money.ts). Retail prices include
// the tax, so sales, purchases and their costs are all compared as they were paid.

import type { Company, Location } from '../contract.ts'

export interface Stamped {
  id: number
  key: string
  /** Grows with every change. */
  revision: number
  /** Differs after every change: "2026-03-12 10:15:00.000000". */
  modified: string
}

export interface Shift {
  id: number
  name: string
  /** Clock times, HH:MM; a shift that ends earlier than it starts runs into the next day. */
  start: string
  end: string
  isDefault: boolean
  isActive: boolean
}

interface TaxTemplate {
  name: string
  title: string
  percent: number
  /** The prices contain the tax already. */
  included: boolean
  isDefault: boolean
}

interface Branch extends Location {
  /** Nothing is sold over the counter of a store room. */
  sells: boolean
}

export interface CompanyBook extends Company {
  locations: readonly Branch[]
  country: string
  taxId: string
  timezone: string
  address: string
  shifts: readonly Shift[]
  taxTemplates: readonly TaxTemplate[]
  /** What was in the till and at the bank before the first record. */
  openingCash: number
  openingBank: number
}

export interface Staff {
  id: number
  key: string
  companyId: number
  name: string
  email: string
  department: string
}

export interface Address {
  line1: string
  line2: string
  city: string
  state: string
  postalCode: string
  country: string
}

export type ContactKind = 'customer' | 'supplier'

export interface Contact extends Stamped {
  kind: ContactKind
  /** null: shared by all companies. */
  companyId: number | null
  displayName: string
  partyType: 'Company' | 'Individual'
  group: string
  territory: string
  taxId: string
  email: string
  mobile: string
  address: Address
  /** What was owed before the first record. */
  openingBalance: number
  archived: boolean
  clientId?: string
}

export interface Variant {
  id: number
  key: string
  productId: number
  /** Empty for a product without variations. */
  name: string
  options: { attribute: string; value: string }[]
  price: number | null
  cost: number | null
  disabled: boolean
}

export interface ProductImage {
  name: string
  type: string
  base64: string
}

export interface Product extends Stamped {
  companyId: number
  name: string
  category: string
  brand: string
  unit: string
  description: string
  type: 'single' | 'variable'
  attributes: { attribute: string; values: string[] }[]
  variants: Variant[]
  /** Further units, each with how many stock units it holds. */
  units: { uom: string; factor: number }[]
  tracksStock: boolean
  forSale: boolean
  forPurchase: boolean
  archived: boolean
  reorderLevel: number
  weight: number | null
  weightUom: string
  locationIds: number[]
  supplierId: number | null
  image: ProductImage | null
  clientId?: string
}

export interface Line {
  id: number
  key: string
  variantId: number
  /** In the line's unit; `factor` stock units each. */
  quantity: number
  uom: string
  factor: number
  rate: number
  discountPercentage: number
  description: string
  /** This line's part of the document's total, after every discount and with the tax. */
  total: number
  /** What the goods cost. */
  cost: number
}

/** In stock units. */
export const lineQuantityOf = (line: Line): number => Math.round(line.quantity * line.factor * 1e6) / 1e6

export interface Document extends Stamped {
  companyId: number
  locationId: number
  date: string
  /** HH:MM:SS */
  time: string
  /** Drafts take no part in any figure. */
  draft: boolean
  total: number
  paid: number
  createdBy: number
  clientId?: string
}

export interface Sale extends Document {
  customerId: number
  dueDate: string
  reference: string
  taxTemplate: string
  taxPercent: number
  taxIncluded: boolean
  discountPercentage: number
  remarks: string
  lines: Line[]
  tax: number
  cost: number
  /** null: nobody was named, the sale counts for whoever recorded it. */
  salesPersonId: number | null
}

export interface Purchase extends Document {
  supplierId: number
  dueDate: string
  reference: string
  remarks: string
  lines: Line[]
}

export interface ExpenseLine {
  key: string
  date: string
  type: string
  description: string
  amount: number
}

export interface Expense extends Document {
  staffId: number
  projectId: number | null
  costCenter: string
  remarks: string
  lines: ExpenseLine[]
}

export interface Payment extends Stamped {
  companyId: number
  locationId: number
  direction: 'in' | 'out'
  date: string
  time: string
  amount: number
  method: string
  account: 'bank' | 'cash'
  party: { kind: 'customer' | 'supplier' | 'employee'; id: number }
  document: { kind: 'sale' | 'purchase' | 'expense'; id: number; key: string }
  reference: string
}

export interface Movement {
  id: number
  companyId: number
  locationId: number
  type: 'opening' | 'sale' | 'purchase' | 'transfer'
  reference: string
  date: string
  time: string
  lines: { variantId: number; productId: number; quantity: number; balance: number; cost: number }[]
}

export interface Project extends Stamped {
  companyId: number
  name: string
  customerId: number
  ownerId: number
  status: string
  priority: string
  start: string
  end: string
  budget: number
  description: string
}

export interface Task extends Stamped {
  projectId: number
  subject: string
  status: string
  priority: string
  start: string
  end: string
  description: string
  assigneeIds: number[]
}

/** A file in the documents library of a POS business. */
export interface StoredFile {
  id: string
  companyId: number
  name: string
  folder: string
  type: string
  content: Uint8Array<ArrayBuffer>
  modified: string
  /** The record it is attached to, if any: such a file cannot be deleted. */
  attachedTo: string
}

/** A file or folder of a workspace, which all its people share. */
export interface DriveEntry {
  /** Of a file a number of its own, of a folder its path. */
  key: string
  name: string
  /** The path of the folder that holds it, "Home" at the top. */
  folder: string
  isFolder: boolean
  type: string
  content: Uint8Array<ArrayBuffer>
  modified: string
}
