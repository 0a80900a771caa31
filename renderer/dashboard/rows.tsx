/*
 * Builds the list rows of the dashboard: ranked customers, suppliers and products, and recent
 * transactions. They all end in `Row`, which decides from the route and the account whether the
 * row is a button. The ranking rows differ only in route, value and caption and share one layout,
 * while a transaction row adds an icon by type and a colour by status.
 */
import { Banknote, type LucideIcon, Receipt, ShoppingCart, WalletCards } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AccountRights } from '../../shared/area-access.ts'
import type { DashboardTransaction, RankedItem } from '../../shared/dashboard.ts'
import { classes, formatDashboardMoney, formatQuantity, Money, RecordId, tellCutText } from '../kit/index.ts'
import { initialFrom, isReleaseRoute, navigate, pathSegment } from '../shell/index.ts'
import styles from './rows.module.css'
import { transactionLabel, transactionRoute } from './transactions.ts'

/** A button to the record's page, or the same content inert where the account has no such page. */
export const Row = ({ route, account, children }: { route: string; account: AccountRights; children: ReactNode }) => (
  <li>
    {isReleaseRoute(route, account) ? (
      <button type="button" className={styles.row} onClick={() => navigate(route)}>
        {children}
      </button>
    ) : (
      <div className={styles.row}>{children}</div>
    )}
  </li>
)

/**
 * The tooltip joins the small text and the id, just as they stand in the line, so a cut line can
 * still be read in full.
 */
export const Names = ({ title, id, children }: { title: string; id?: string; children?: string }) => (
  <span className={styles.names}>
    <strong title={title}>{title}</strong>
    <small title={`${children ?? ''}${id ?? ''}`}>
      {children}
      {id && <RecordId>{id}</RecordId>}
    </small>
  </span>
)

interface RankedProps {
  item: RankedItem
  /** The place, from 0. */
  index: number
  account: AccountRights
}

/**
 * The place is shown from 1 with at least two digits: index 0 becomes "01", 9 becomes "10" and 99
 * becomes "100". An empty subtitle gives way to the id, as does a missing one.
 */
const Ranked = ({
  item: { id, name, subtitle },
  index,
  account,
  route,
  value,
  caption,
}: RankedProps & { route: string; value: ReactNode; caption: string }) => (
  <Row route={route} account={account}>
    <span className={styles.rank}>{String(index + 1).padStart(2, '0')}</span>
    <span className={styles.avatar} aria-hidden="true">
      {initialFrom(name)}
    </span>
    <Names title={name}>{subtitle || id}</Names>
    <span className={styles.value} onPointerOver={tellCutText}>
      {value}
      <small>{caption}</small>
    </span>
  </Row>
)

export const RankingRow = ({
  kind,
  currency,
  ...ranked
}: RankedProps & { kind: 'customer' | 'supplier'; currency: string }) => {
  // A ready-made text is preferred; the number is formatted with the currency only when that text
  // is empty or missing.
  const { id, value, formattedValue } = ranked.item
  return (
    <Ranked
      {...ranked}
      route={`/contacts/${kind}/${pathSegment(id)}`}
      value={<Money>{formattedValue || formatDashboardMoney(value, currency)}</Money>}
      caption="Total"
    />
  )
}

export const ProductRankingRow = (ranked: RankedProps) => (
  <Ranked
    {...ranked}
    route={`/inventory/${pathSegment(ranked.item.id)}`}
    value={<strong>{formatQuantity(ranked.item.value)}</strong>}
    caption="Qty"
  />
)

/**
 * Payments have no entry and get the wallet icon through the fallback in `TransactionIcon`.
 */
const icons: Record<string, LucideIcon> = { sale: Banknote, purchase: ShoppingCart, expense: Receipt }

export const TransactionIcon = ({ type }: { type: DashboardTransaction['type'] }) => {
  const Icon = icons[type] ?? WalletCards
  return (
    <span className={classes(styles.avatar, styles[type])} aria-hidden="true">
      <Icon />
    </span>
  )
}

/**
 * Brings a status into the form of the keys below: "Partly Paid" becomes "partly-paid", as each
 * run of other characters turns into one hyphen.
 */
const statusSlug = (status: string) => status.toLowerCase().replace(/[^a-z0-9]+/g, '-')
/**
 * A status without an entry counts as settled. The lookup must use ?? for that, because the empty
 * string of a draft is a real answer that || would replace.
 */
const statusTones: Record<string, string | undefined> = {
  // In the colour of every small line.
  draft: '',
  overdue: styles.danger,
  unpaid: styles.danger,
  cancelled: styles.danger,
  rejected: styles.danger,
}

export const RecentTransactionRow = ({
  transaction,
  account,
}: {
  transaction: DashboardTransaction
  account: AccountRights
}) => {
  // The status is shown as it came; only the choice of colour goes through the slug.
  const { id, type, party, date, status, amount, currency } = transaction
  return (
    <Row route={transactionRoute(transaction)} account={account}>
      <TransactionIcon type={type} />
      <Names title={party} id={id}>{`${transactionLabel(type)} · `}</Names>
      <span className={styles.value} onPointerOver={tellCutText}>
        <Money>{formatDashboardMoney(amount, currency)}</Money>
        <small className={statusTones[statusSlug(status)] ?? styles.settled}>
          {status} · {date}
        </small>
      </span>
    </Row>
  )
}
