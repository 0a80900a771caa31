/*
 * Shows a percentage with an arrow and a colour, or a dash when there is no change to tell. The
 * dash carries its reason as accessible name, with a missing figure checked before a missing
 * comparison.
 */
import { ArrowDownRight, ArrowUpRight } from 'lucide-react'
import type { DashboardStatus } from '../../shared/dashboard.ts'
import { classes } from '../kit/index.ts'
import styles from './pulse.module.css'

/** The change against the period before. The arrow tells its direction, the colour whether it is welcome. */
export const TrendChip = ({
  change,
  higherIsBetter = true,
  availability = 'measured',
}: {
  change?: number | null
  higherIsBetter?: boolean
  availability?: DashboardStatus
}) => {
  if (availability !== 'measured') {
    return (
      <Still>{`Previous-period comparison ${availability === 'notApplicable' ? 'not applicable' : 'unavailable'}`}</Still>
    )
  }
  if (typeof change !== 'number' || !Number.isFinite(change))
    return <Still>Previous-period comparison unavailable</Still>
  // Anything smaller would be printed as 0.0% beside an arrow.
  if (Math.abs(change) < 0.05) return <Still>No change against the previous period</Still>

  const rising = change > 0
  const Arrow = rising ? ArrowUpRight : ArrowDownRight
  // Good means that direction and wish agree: -3 with `higherIsBetter` false compares false with
  // false and is welcome.
  return (
    <span className={classes(styles.chip, rising === higherIsBetter ? styles.good : styles.bad)}>
      <Arrow size={12} strokeWidth={2} role="img" aria-label={rising ? 'Up' : 'Down'} />
      {Math.abs(change).toFixed(1)}%
    </span>
  )
}

const Still = ({ children }: { children: string }) => (
  <span className={styles.chip} role="img" aria-label={children}>
    —
  </span>
)
