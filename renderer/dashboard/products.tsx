/*
 * Draws two product lists of the dashboard, the best sellers and the items that run low. Both are
 * cut to the same length and link to the item's inventory page, but only where the account may
 * open that route. They treat emptiness differently: the best sellers keep their panel and explain
 * why it is empty, while the alerts vanish altogether.
 */
import { ChevronRight } from 'lucide-react'
import type { AccountRights } from '../../shared/area-access.ts'
import type { RankedItem, StockAlert } from '../../shared/dashboard.ts'
import {
  cells,
  RecordList,
  RecordListHead,
  RecordListHeadCell,
  RecordListHeader,
  RecordListRow,
  RecordListTable,
} from '../kit/index.ts'
import { isReleaseRoute, navigate, pathSegment } from '../shell/index.ts'
import { standardNumber } from './amounts.ts'
import { Panel, PanelState, UnlistedState } from './panel.tsx'
import styles from './products.module.css'
import { Names, Row } from './rows.tsx'

/**
 * The upper limit for both lists. Neither sorts, so the order of the incoming arrays decides which
 * items make the cut.
 */
const SHOWN = 6

export const TrendingProducts = ({
  products,
  listed,
  period,
  account,
}: {
  products: RankedItem[]
  /**
   * Looked at only when there are no products: true means that nothing was sold in the period,
   * false shows the unlisted state instead.
   */
  listed: boolean
  period: string
  account: AccountRights
}) => (
  <Panel title="Trending Products" caption={`Most sold items · ${period}`}>
    {products.length > 0 ? (
      <>
        <div className={styles.heads}>
          <span>Product Information</span>
          <span>Qty sold</span>
        </div>
        <ul className={styles.products}>
          {products.slice(0, SHOWN).map(({ id, name, value }) => (
            <Row key={id} route={`/inventory/${pathSegment(id)}`} account={account}>
              <Names title={name} id={`#${id}`} />
              <strong>{standardNumber(value)}</strong>
            </Row>
          ))}
        </ul>
      </>
    ) : listed ? (
      <PanelState title="No product sales">Most sold items in this period will appear here.</PanelState>
    ) : (
      <UnlistedState title="Trending Products" />
    )}
  </Panel>
)

/** What runs low but is not gone yet. */
export const ReorderAlerts = ({ alerts, account }: { alerts: StockAlert[]; account: AccountRights }) => {
  // Filtering comes before cutting, so items at zero take no places: of quantities 0, 4, 0, 2 the
  // rows for 4 and 2 remain, in that order.
  const low = alerts.filter(({ quantity }) => quantity > 0).slice(0, SHOWN)
  // Without low items there is no heading or empty table either.
  if (low.length === 0) return null
  return (
    <RecordList className={styles.alerts} aria-label="Stock Reorder Alerts">
      <RecordListHeader title="Stock Reorder Alerts" description="Stock is running low, purchase more" />
      <RecordListTable label="Stock Reorder Alerts">
        <RecordListHead>
          <RecordListHeadCell>SKU</RecordListHeadCell>
          <RecordListHeadCell>Product Information</RecordListHeadCell>
          <RecordListHeadCell numeric>Remaining quantity</RecordListHeadCell>
          <RecordListHeadCell numeric>Actions</RecordListHeadCell>
        </RecordListHead>
        {low.map(({ itemCode, itemName, uom, quantity }) => {
          const route = `/inventory/${pathSegment(itemCode)}`
          // Built once because both kinds of row below show the same cells; only the element
          // around them differs.
          const content = (
            <>
              <span role="cell">{itemCode}</span>
              <span role="cell" className={cells.stacked}>
                <strong>{itemName}</strong>
                <small>{uom}</small>
              </span>
              <span role="cell" className={cells.numeric}>
                {standardNumber(quantity)}
              </span>
              <span role="cell" className={styles.mark}>
                <ChevronRight />
              </span>
            </>
          )
          // Without the right to the route the row stays readable but is no button, so it can't be
          // clicked or focused as one.
          return isReleaseRoute(route, account) ? (
            <RecordListRow key={itemCode} as="button" onClick={() => navigate(route)}>
              {content}
            </RecordListRow>
          ) : (
            <RecordListRow key={itemCode}>{content}</RecordListRow>
          )
        })}
      </RecordListTable>
    </RecordList>
  )
}
