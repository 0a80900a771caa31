// The words that the business is made of. All names are invented.

import type { CompanyBook } from './records.ts'

/**
 * The abbreviation goes into `name` but not into `title`, so 'VAT 5% included - TLT' and 'VAT 5%
 * included - WLS' stay distinct while both read the same to a person. `percent` is a whole number,
 * 5 and not 0.05, and the rate is also spelled out in both texts, so a new rate has to change in
 * all three places. Each call builds new objects, so the companies share none, and exactly one
 * template of the pair is the default.
 */
const taxTemplates = (abbr: string) => [
  { name: `VAT 5% included - ${abbr}`, title: 'VAT 5% included', percent: 5, included: true, isDefault: true },
  { name: `VAT 5% added - ${abbr}`, title: 'VAT 5% added', percent: 5, included: false, isDefault: false },
]

/**
 * Other tables here hang on these values: `id` is the second entry of each row in `people`,
 * `currency` is a key of `perDirham` and `country` a key of `towns`. Location and shift ids run on
 * across companies (shifts 1 to 4, then 5 and 6), so neither repeats. A shift whose `end` is not
 * after its `start` runs past or up to midnight: 23:00 to 07:00 is 8 hours only once a day is
 * added, and 16:00 to 00:00 likewise. Each company has one default shift, and the abbreviation
 * given to `taxTemplates` must equal `abbr`.
 */
export const companies: readonly CompanyBook[] = [
  {
    id: 1,
    name: 'Tamarind Lane Trading',
    abbr: 'TLT',
    currency: 'AED',
    country: 'United Arab Emirates',
    taxId: '100482917300003',
    timezone: 'Asia/Dubai',
    address: '14 Abra Street, Deira, Dubai',
    locations: [
      { id: 11, name: 'Deira Showroom', code: 'DEI', sells: true },
      { id: 12, name: 'Marina Shop', code: 'MAR', sells: true },
      { id: 13, name: 'Al Quoz Store Room', code: 'QUZ', sells: false },
    ],
    shifts: [
      { id: 1, name: 'Morning', start: '07:00', end: '15:00', isDefault: true, isActive: true },
      { id: 2, name: 'Evening', start: '15:00', end: '23:00', isDefault: false, isActive: true },
      { id: 3, name: 'Night', start: '23:00', end: '07:00', isDefault: false, isActive: true },
      { id: 4, name: 'Ramadan evening', start: '20:00', end: '02:00', isDefault: false, isActive: false },
    ],
    taxTemplates: taxTemplates('TLT'),
    openingCash: 1_850_000,
    openingBank: 24_000_000,
  },
  {
    id: 2,
    name: 'Wadi Lantern Supplies',
    abbr: 'WLS',
    currency: 'OMR',
    country: 'Oman',
    taxId: 'OM1100284756',
    timezone: 'Asia/Muscat',
    address: '3 Corniche Lane, Muttrah, Muscat',
    locations: [
      { id: 21, name: 'Muttrah Shop', code: 'MUT', sells: true },
      { id: 22, name: 'Seeb Store Room', code: 'SEE', sells: false },
    ],
    shifts: [
      { id: 5, name: 'Day', start: '08:00', end: '16:00', isDefault: true, isActive: true },
      { id: 6, name: 'Late', start: '16:00', end: '00:00', isDefault: false, isActive: true },
    ],
    taxTemplates: taxTemplates('WLS'),
    openingCash: 1_900_000,
    openingBank: 26_500_000,
  },
]

/** How many units of the company's currency a dirham buys: the price list below is written in dirhams. */
export const perDirham: Record<string, number> = { AED: 1, OMR: 0.105 }

/** Whoever can sign in is here under the same id and address. */
export const people = [
  [11, 1, 'Mara Lindqvist', 'Management'],
  [12, 1, 'Tomas Reyes', 'Sales'],
  [13, 1, 'Ines Okafor', 'Accounts'],
  [15, 1, 'Noor Al Marri', 'Sales'],
  [16, 1, 'Priya Raman', 'Sales'],
  [17, 1, 'Karim Saleh', 'Purchasing'],
  [14, 2, 'Yusuf Haddad', 'Management'],
  [18, 2, 'Grace Mensah', 'Sales'],
  [19, 2, 'Salim Al Habsi', 'Sales'],
  [20, 2, 'Mei Tanaka', 'Purchasing'],
] as const

/**
 * Split at single spaces, so every name must be one word, and a doubled space would add an empty
 * name. No first name here joined to a last name below gives the full name of anyone in `people`,
 * although Ines, Lindqvist and Saleh occur in both places; keep that so when adding names.
 */
export const firstNames =
  'Amira Bilal Carla Dalia Emre Fatima George Hana Idris Jana Khalid Lucia Maryam Nadia Omar Petra Qasim Rania Samir Tara Umar Vera Wael Ximena Yara Zain Anton Bushra Cyrus Dunya Farid Ines Jamal Kavya Leo Mona Nils Olga Rashid Sofia'.split(
    ' ',
  )
/**
 * The same one-word rule holds as for the first names: a surname such as Al Marri would fall apart
 * into two entries. With 40 entries in each list there are 1,600 different full names, so a larger
 * number of people must repeat some.
 */
export const lastNames =
  'Abbasi Barakat Costa Darwish Eriksen Farouk Greene Hosseini Ibrahim Joshi Khoury Lindqvist Mansour Nair Osman Pereira Qureshi Rahman Saleh Thomsen Usmani Varma Wahab Yilmaz Zaman Azizi Bennett Chandra Demir Fonseca Ghanem Hakimi Ivanova Jensen Kamal Lopes Moretti Nasser Otieno Petrov'.split(
    ' ',
  )
/**
 * The bar separates entries because the names contain spaces: 'Copper Date|Blue Dhow' gives two
 * names, where a split at spaces would give three broken pieces.
 */
export const houseNames =
  'Copper Date|Blue Dhow|Paper Crane|Old Harbour|White Acacia|Seven Steps|Quiet Palm|Red Kettle|Salt Road|Green Shutter|Morning Tide|Silver Fig|Stone Lantern|Little Oryx|Open Window|Corner Fern|Third Wave|Amber Door|Long Table|Sand Piper|Velvet Olive|North Quay|Early Bird|Cedar Step|Round Moon|Pearl Thread|Warm Hearth|Spice Ladder|Glass Lily|Brass Compass'.split(
    '|',
  )
/**
 * No trade stands in both this list and the supplier list, so one house name followed by a trade
 * from each still makes two different business names. Keep the lists apart when adding to either.
 */
export const customerTrades =
  'Café|Interiors|Guest House|Bakery|Studio|Restaurant|Catering|Event Hire|Nursery|Holiday Homes'.split('|')
/**
 * 'Textiles' is also a category in `priceList`, but nothing here links a supplier's trade to what
 * it sells.
 */
export const supplierTrades = 'Wholesale|Imports|Ceramics|Textiles|Woodworks|Metalware|Packaging|Home Goods'.split('|')
/**
 * Bare street names, without a house number or town. They are not divided by country, unlike
 * `towns`, so each has to suit an address in either one.
 */
export const streets =
  'Palm Grove Road|Harbour Street|Old Market Lane|Creek View Road|Garden Avenue|Lighthouse Road|Tailors Lane|Orchard Street'.split(
    '|',
  )
/**
 * The key must match a company's `country` letter for letter. As the type accepts any string as a
 * key, a company in a third country would compile without an entry here and its lookup would give
 * undefined. City and state are both plain strings, so swapping them goes unnoticed too. The
 * dialling text already holds the first two digits after the country code, as in '+971 50', so
 * only the remaining digits are to be added.
 */
export const towns: Record<string, readonly [city: string, state: string, dialling: string]> = {
  'United Arab Emirates': ['Dubai', 'Dubai', '+971 50'],
  Oman: ['Muscat', 'Muscat', '+968 92'],
}

/**
 * A flat list: neither `priceList` nor `families` names a brand, so no product is bound to one.
 */
export const brands = ['Brellin', 'Oskerra', 'Halvik', 'Quennel', 'Mirelot', 'Torvane']
/**
 * `priceList` and `families` refer to a unit by its `name`, never its symbol, and type it as a
 * plain string, so renaming 'Metre' here would leave the fabric rows pointing at nothing without a
 * compile error. Box and Carton are used by neither table.
 */
export const units = [
  { name: 'Piece', symbol: 'pc' },
  { name: 'Set', symbol: 'set' },
  { name: 'Metre', symbol: 'm' },
  { name: 'Kilogram', symbol: 'kg' },
  { name: 'Box', symbol: 'box' },
  { name: 'Carton', symbol: 'ctn' },
] as const

/** Category, unit, and the products with their lowest and highest price in dirhams. */
export const priceList: readonly (readonly [string, string, readonly (readonly [string, number, number])[]])[] = [
  [
    'Cookware',
    'Piece',
    [
      ['Cast iron skillet', 95, 180],
      ['Copper saucepan', 140, 260],
      ['Enamel casserole', 160, 320],
      ['Steel stockpot', 120, 240],
      ['Carbon steel wok', 85, 150],
      ['Griddle plate', 75, 140],
      ['Milk pan', 45, 80],
      ['Roasting tin', 55, 95],
    ],
  ],
  [
    'Kitchen tools',
    'Piece',
    [
      ['Chef knife', 90, 210],
      ['Paring knife', 35, 70],
      ['Olive wood spoon', 18, 32],
      ['Box grater', 28, 55],
      ['Brass pepper mill', 75, 130],
      ['Marble mortar', 85, 160],
      ['Bamboo steamer', 40, 75],
      ['Rolling pin', 25, 48],
      ['Kitchen scales', 65, 120],
      ['Bread board', 48, 95],
    ],
  ],
  [
    'Tableware',
    'Set',
    [
      ['Stoneware dinner set', 220, 420],
      ['Porcelain tea set', 180, 340],
      ['Coffee cups', 60, 110],
      ['Water glasses', 45, 90],
      ['Serving bowls', 95, 170],
      ['Steel cutlery', 130, 280],
      ['Dessert plates', 70, 125],
      ['Linen napkins', 55, 95],
    ],
  ],
  [
    'Lighting',
    'Piece',
    [
      ['Brass table lamp', 190, 360],
      ['Paper pendant', 70, 140],
      ['Clay lantern', 55, 110],
      ['Reading lamp', 120, 230],
      ['Wall sconce', 110, 210],
      ['Candle holder', 30, 65],
      ['Garden light', 65, 115],
    ],
  ],
  [
    'Textiles',
    'Piece',
    [
      ['Cotton throw', 90, 170],
      ['Wool cushion', 65, 120],
      ['Linen tablecloth', 110, 200],
      ['Bath towel', 45, 85],
      ['Hand woven rug', 380, 890],
      ['Quilted bedspread', 240, 460],
      ['Tea towel', 18, 30],
      ['Apron', 48, 85],
    ],
  ],
  [
    'Storage',
    'Piece',
    [
      ['Seagrass basket', 55, 120],
      ['Glass jar', 15, 35],
      ['Bread bin', 85, 145],
      ['Spice rack', 60, 110],
      ['Wooden crate', 45, 80],
      ['Enamel canister', 35, 65],
    ],
  ],
  [
    'Garden',
    'Piece',
    [
      ['Terracotta pot', 25, 90],
      ['Watering can', 48, 95],
      ['Folding chair', 150, 280],
      ['Teak bench', 620, 1150],
      ['Hand trowel', 22, 40],
      ['Herb planter', 40, 85],
      ['Brass sundial', 160, 290],
    ],
  ],
  [
    'Fabric by length',
    'Metre',
    [
      ['Striped canvas', 28, 46],
      ['Plain linen', 35, 62],
      ['Printed cotton', 22, 40],
    ],
  ],
  [
    'Pantry',
    'Kilogram',
    [
      ['Roasted coffee beans', 75, 130],
      ['Dried limes', 30, 48],
      ['Cardamom pods', 190, 260],
      ['Date assortment', 40, 85],
    ],
  ],
]

/** Products that come in several forms. */
export const families: readonly (readonly [string, string, string, number, readonly string[], readonly string[]])[] = [
  ['Linen shirt', 'Textiles', 'Piece', 145, ['White', 'Sand', 'Indigo'], ['S', 'M', 'L']],
  ['House slippers', 'Textiles', 'Piece', 58, ['Grey', 'Rust'], ['38', '40', '42', '44']],
  ['Travel mug', 'Tableware', 'Piece', 72, ['Black', 'Cream', 'Sage'], []],
  ['Storage tin', 'Storage', 'Piece', 34, ['Red', 'Blue', 'Green'], []],
  ['Scented candle', 'Lighting', 'Piece', 49, ['Oud', 'Fig', 'Sea salt'], ['180 g', '400 g']],
]

/**
 * Each row holds the type, its lower and upper amount, and descriptions that fit that type alone,
 * so a description has to come from the same row as the amount: 'Plumber' goes with 120 to 1400,
 * not with the 45 to 260 of staff meals. Every row has at least one description, whereas the last
 * list of a row in `families` can be empty.
 */
export const expenseTypes: readonly (readonly [string, number, number, readonly string[]])[] = [
  ['Fuel and transport', 60, 420, ['Delivery van fuel', 'Taxi to a client', 'Parking and tolls']],
  ['Staff meals', 45, 260, ['Team lunch', 'Coffee for the store']],
  ['Office supplies', 35, 380, ['Printer paper', 'Labels and tape', 'Stationery']],
  ['Repairs', 120, 1400, ['Air conditioner service', 'Shelf repair', 'Plumber']],
  ['Marketing', 200, 2400, ['Leaflets', 'Window display', 'Photographs of new goods']],
  ['Utilities', 380, 1900, ['Electricity and water', 'Internet line']],
  ['Shop rent', 3200, 5200, ['Monthly rent share']],
  ['Courier', 25, 240, ['Parcels to customers', 'Return shipment']],
]

/**
 * The names carry no company id and no customer, so they suit either company. All twelve differ,
 * and a thirteenth project would have to reuse one.
 */
export const projectNames = [
  'Hotel lobby refit',
  'New season catalogue',
  'Café chain table settings',
  'Showroom lighting',
  'Loyalty cards',
  'Store room shelving',
  'Wedding hire stock',
  'Online shop photographs',
  'Villa furnishing',
  'Spring window display',
  'Stock count by barcode',
  'Corporate gift boxes',
]
/**
 * The wording is general enough for a subject to go with different projects. The order is not a
 * sequence of work: 'Book the delivery van' comes last, well after 'Unpack and check the goods',
 * so positions must not be read as steps.
 */
export const taskSubjects = [
  'Agree the budget with the client',
  'Measure the rooms',
  'Order the samples',
  'Compare three suppliers',
  'Draw the floor plan',
  'Write the product texts',
  'Confirm the delivery date',
  'Unpack and check the goods',
  'Take the photographs',
  'Train the shop team',
  'Send the offer',
  'Collect feedback',
  'Label the shelves',
  'Prepare the invoice',
  'Book the delivery van',
]
