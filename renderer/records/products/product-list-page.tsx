/*
 * Lists the products of the inventory, active or archived, in a searchable table that can be
 * exported. The shared filters, the delayed search text and the view make up one set of
 * parameters, which both the list and the export use. The rows that come back are filtered once
 * more by their own archive state, and the table is built from the rest. The options button of a
 * row puts its product into the page's state, which opens the sheet of actions; a change of view
 * clears that state again.
 */
import { useQuery } from '@tanstack/react-query'
import {
  Archive,
  CircleHelp,
  CircleSlash,
  CircleX,
  EllipsisVertical,
  type LucideIcon,
  Package,
  Plus,
  TriangleAlert,
} from 'lucide-react'
import { useMemo, useState } from 'react'
import type { RecordSummary } from '../../../shared/records.ts'
import {
  Button,
  classes,
  formatDocumentMoney,
  formatQuantity,
  IconButton,
  Money,
  Notice,
  resolveCurrency,
  ViewSwitch,
} from '../../kit/index.ts'
import {
  ExportButton,
  ListSearch,
  NameCell,
  RecordListFrame,
  type RecordTable,
  StackedCell,
  useCsvExport,
  useNumberedRecords,
  useReadSinceOpened,
} from '../../record-frame/index.ts'
import {
  FilterBar,
  inventoryScopeParams,
  navigate,
  pathSegment,
  useAppStore,
  useDebouncedValue,
} from '../../shell/index.ts'
import { exportProducts } from './product-export.ts'
import styles from './product-list-page.module.css'
import { ProductOptions } from './product-options.tsx'
import { productOptionsQuery } from './product-queries.ts'
import { isArchived, mayCreateProducts, priceOf, type StockState, skuOf, stockOf } from './product-record.ts'
import { ProductThumbnail } from './product-thumbnail.tsx'

export interface ProductListProps {
  /**
   * Left out, it means the active products.
   */
  archived?: boolean
  /**
   * Necessary for a deletion but not enough: the options sheet also wants the right from the
   * product's own form.
   */
  canDelete: boolean
}

/**
 * The values are paths, so choosing a view navigates and the choice comes back as `archived`. The
 * order matters, as the switch picks its value by index.
 */
const views = [
  { value: '/inventory/products', label: 'Active' },
  { value: '/inventory/products/archive', label: 'Archive' },
] as const

/** What is worth a second look has a mark of its own. */
const stockMarks: Partial<Record<StockState, { icon: LucideIcon; says: string }>> = {
  low: { icon: TriangleAlert, says: 'Low stock' },
  out: { icon: CircleX, says: 'Out of stock' },
  untracked: { icon: CircleSlash, says: 'Stock is not tracked' },
  unknown: { icon: CircleHelp, says: 'Stock is not known' },
}

const StockCell = ({ product }: { product: RecordSummary }) => {
  const { state, label } = stockOf(product)
  // `available` has no mark, so a product in good supply shows its quantity without icon or
  // tooltip.
  const mark = stockMarks[state]
  return (
    <StackedCell
      title={
        <span className={classes(styles.stock, styles[state])} title={mark?.says}>
          {mark && <mark.icon role="img" aria-label={mark.says} />}
          {formatQuantity(product.quantity)}
        </span>
      }
    >
      {label}
    </StackedCell>
  )
}

const writtenPrice = (product: RecordSummary, which: 'buyingPrice' | 'sellingPrice', sessionCurrency?: string) => {
  // Null where the metadata hold no finite number. A price of 0 is a price and gets written out.
  const price = priceOf(product, which)
  const currency = resolveCurrency(product.currency, sessionCurrency)
  return price === null ? null : formatDocumentMoney(price, currency, 0)
}

/** `currency` is that of products without one of their own. */
const tableOf = (
  rows: readonly RecordSummary[],
  currency: string | undefined,
  openOptions: (product: RecordSummary) => void,
): RecordTable<RecordSummary> => {
  // Both price columns differ only in the field and the words. If the written prices are 12.5 and
  // 3.125, `digits` is 3 for the whole column; a missing price or one without a point counts as 0.
  // The leading 0 keeps an empty list from giving minus infinity.
  const priceColumn = (which: 'buyingPrice' | 'sellingPrice', short: string, long: string) => {
    // The longest fraction, so that the points line up.
    const digits = Math.max(0, ...rows.map(one => writtenPrice(one, which, currency)?.split('.')[1]?.length ?? 0))
    return {
      title: <span title={long}>{short}</span>,
      width: 'minmax(130px, 0.8fr)',
      numeric: true,
      cell: (product: RecordSummary) => {
        const written = writtenPrice(product, which, currency)
        return (
          <>
            <span className={styles.quiet}>{short} </span>
            {written === null ? '—' : <Money digits={digits}>{written}</Money>}
          </>
        )
      },
    }
  }
  return {
    columns: [
      {
        title: 'Product',
        width: 'minmax(240px, 2.2fr)',
        // A product without any `sku` field shows its id here; 'No SKU' is for a field that is
        // there but blank.
        cell: product => (
          <NameCell mark={<ProductThumbnail image={product.image} />} title={product.title}>
            {skuOf(product) ? `SKU ${skuOf(product)}` : 'No SKU'}
          </NameCell>
        ),
      },
      priceColumn('buyingPrice', 'BP', 'Buying price'),
      priceColumn('sellingPrice', 'SP', 'Selling price'),
      {
        title: 'Remaining stock',
        width: 'minmax(170px, 1fr)',
        numeric: true,
        cell: product => <StockCell product={product} />,
      },
      {
        title: <span className={styles.quiet}>Actions</span>,
        width: '32px',
        cell: product => (
          <IconButton
            label={`Options for ${product.title}`}
            icon={EllipsisVertical}
            onClick={() => openOptions(product)}
          />
        ),
      },
    ],
    minWidth: 780,
    open: { path: ({ id }) => `/inventory/${pathSegment(id)}`, label: ({ title }) => `View ${title}` },
    controls: true,
  }
}

/** The products, or those in the archive. The page stays when one view gives way to the other. */
export const ProductListPage = ({ archived = false, canDelete }: ProductListProps) => {
  const filters = useAppStore(state => state.filters)
  const sessionCurrency = useAppStore(state => state.session?.currency)
  const [search, setSearch] = useState('')
  // The input shows `search` at once while requests wait for this value, so that not each
  // keystroke becomes a request.
  const settled = useDebouncedValue(search)

  // In the active view `archived` is left out altogether, not sent as false: spreading `false`
  // adds no key.
  const params = {
    domain: 'inventory' as const,
    ...inventoryScopeParams(filters),
    search: settled,
    ...(archived && { archived }),
  }
  const products = useNumberedRecords(params)
  const { total } = products

  // The archive has no button for a new product, so it doesn't ask for the right to make one.
  const options = useQuery({ ...productOptionsQuery, enabled: !archived, refetchOnMount: 'always' })
  // The button already stands there while the options are pending, and stays withheld until this
  // is true.
  const { settled: knowsOptions } = useReadSinceOpened(options)

  const exporting = useCsvExport(params)
  // The record itself is kept, not its id, so the sheet goes on showing it even when a new read
  // drops the row.
  const [opened, setOpened] = useState<RecordSummary | null>(null)
  const [view, setView] = useState(archived)
  // Setting state while rendering makes React render again before anything is shown. Without it
  // the sheet of an active product would stay open over the archive. `setView` has to be part of
  // it, or the condition would hold on each pass without end.
  if (view !== archived) {
    setView(archived)
    setOpened(null)
  }

  // The product's own flag decides, and its status only where there is no flag: `archived: false`
  // with status 'Disabled' stays among the active ones.
  const rows = useMemo(
    () => products.rows.filter(product => isArchived(product) === archived),
    [products.rows, archived],
  )
  // Building the table formats the prices of all rows to find the longest fraction, hence the
  // memo. `setOpened` is no dependency because React keeps a setter the same.
  const table = useMemo(() => tableOf(rows, sessionCurrency, setOpened), [rows, sessionCurrency])

  // The frame gets the query's result with its rows replaced by the filtered ones. The key on the
  // sheet gives each product a new instance, so an open question about one can't carry over to
  // another.
  return (
    <div className={styles.page}>
      <FilterBar inventoryOnly />
      <RecordListFrame
        title={archived ? 'Archived products' : 'All products'}
        isPage
        label="All products"
        count={`${products.count} products in Orvanta`}
        actions={
          <>
            <ViewSwitch
              label="Product view"
              views={views}
              value={archived ? views[1].value : views[0].value}
              onChange={path => navigate(path)}
            />
            <ListSearch label="Search products" value={search} onChange={setSearch} />
            <ExportButton
              state={exporting}
              disabled={total === 0}
              onClick={() => exporting.start(() => exportProducts(params, { archived, total }))}
            />
            {!archived && (options.isPending || mayCreateProducts(options.data)) && (
              <Button variant="primary" icon={Plus} withheld={!knowsOptions} onClick={() => navigate('/inventory/new')}>
                New product
              </Button>
            )}
          </>
        }
        notice={
          archived && (
            <Notice tone="neutral" icon={Archive}>
              Archived products are hidden from new transactions. Existing invoices and stock history remain available.
            </Notice>
          )
        }
        table={table}
        records={{ ...products, rows }}
        texts={{
          loading: 'Loading products…',
          emptyIcon: Package,
          emptyTitle: 'No products found',
          emptyText: search ? 'Try a different search term or filter.' : 'Your products will appear here.',
        }}
      />
      {opened && (
        <ProductOptions key={opened.id} product={opened} canDelete={canDelete} onClose={() => setOpened(null)} />
      )}
    </div>
  )
}
