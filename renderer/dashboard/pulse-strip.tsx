/*
 * Holds the fixed look of the key figures and the strip that lays them out, and fills that strip
 * with placeholder tiles while no figures exist. The placeholders take their labels, icons and
 * tones from the same table that is exported for others, and their cadence and period name from
 * the selected dates. So the heading of a tile can be right before its amount is known.
 */
import {
  Banknote,
  CircleDollarSign,
  Landmark,
  type LucideIcon,
  Scale,
  ShoppingCart,
  TrendingUp,
  WalletMinimal,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { DashboardFilters } from '../../shared/dashboard.ts'
import { dashboardPulseGranularity } from '../../shared/dashboard-arithmetic.ts'
import { classes, selectedPeriodLabel } from '../kit/index.ts'
import { pulseGranularityLabel } from './periods.ts'
import styles from './pulse.module.css'
import { PulseTile } from './pulse-tile.tsx'
import type { SparklineTone } from './sparkline.tsx'

/** What the tiles are called and look like, whether or not there are figures for them. */
export const tiles = {
  moneyIn: { label: 'MONEY IN', icon: TrendingUp, tone: 'positive' },
  moneyOut: { label: 'MONEY OUT', icon: CircleDollarSign, tone: 'neutral', higherIsBetter: false },
  netSales: { label: 'NET SALES', icon: Banknote, tone: 'positive' },
  purchases: { label: 'PURCHASES', icon: ShoppingCart, tone: 'neutral', higherIsBetter: false },
  netPosition: { label: 'NET POSITION', icon: Landmark, tone: 'positive' },
  grossProfit: { label: 'GROSS PROFIT', icon: Scale, tone: 'positive' },
  netProfit: { label: 'NET PROFIT', icon: WalletMinimal, tone: 'neutral' },
} satisfies Record<string, { label: string; icon: LucideIcon; tone: SparklineTone; higherIsBetter?: boolean }>

/**
 * Both texts come from the same two dates: 2025-03-06 to 2025-03-12 gives "Daily" and "Mar 6–12".
 */
export const pulseWindow = ({ from, to }: Pick<DashboardFilters, 'from' | 'to'>) => ({
  cadence: pulseGranularityLabel(dashboardPulseGranularity(from, to)),
  window: selectedPeriodLabel(from, to),
})

/**
 * The class for `five` is added to the basic one, not put in its place.
 */
export const PulseStrip = ({ label, five, children }: { label: string; five: boolean; children: ReactNode }) => (
  <section className={classes(styles.strip, five && styles.five)} aria-label={label}>
    {children}
  </section>
)

/** Stands for the tiles while there are no figures. */
export const DashboardPulseShell = ({
  filters,
  includePurchases,
  state,
}: {
  filters: Pick<DashboardFilters, 'from' | 'to'>
  /**
   * Decides both whether the purchases tile is drawn and which layout the strip gets. The tile is
   * found by its key in `tiles`, compared as a plain string, so renaming that key would silently
   * stop the filter.
   */
  includePurchases: boolean
  /**
   * While loading, availability stays "measured", so that the tile gets as far as its "Loading"
   * history label; "unavailable" would win over it.
   */
  state: 'loading' | 'unavailable'
}) => (
  <PulseStrip label={`Dashboard pulses ${state}`} five={includePurchases}>
    {Object.entries(tiles).map(
      ([name, tile]) =>
        (name !== 'purchases' || includePurchases) && (
          <PulseTile
            key={name}
            {...tile}
            {...pulseWindow(filters)}
            amount="—"
            caption=""
            series={[]}
            availability={state === 'unavailable' ? 'unavailable' : 'measured'}
            historyAvailable={false}
            historyLabel={state === 'loading' ? 'Loading' : 'History unavailable'}
          />
        ),
    )}
  </PulseStrip>
)
