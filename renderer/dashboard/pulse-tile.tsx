/*
 * Draws one key figure as a card: the amount, its change against the period before, a small line
 * and a caption. The tile decides only on the amount and the caption; the chip and the sparkline
 * get the same availability and choose their own substitutes. The amount arrives as text, so
 * nothing is calculated here.
 */
import type { LucideIcon } from 'lucide-react'
import type { DashboardStatus } from '../../shared/dashboard.ts'
import { Money } from '../kit/index.ts'
import styles from './pulse.module.css'
import { Sparkline, type SparklineTone } from './sparkline.tsx'
import { TrendChip } from './trend-chip.tsx'

interface PulseTileProps {
  label: string
  icon: LucideIcon
  /** Formatted already. */
  amount: string
  /** Percent against the period before. */
  change?: number | null
  higherIsBetter?: boolean
  series: readonly number[]
  tone: SparklineTone
  caption: string
  /** Such as "Daily". */
  cadence: string
  /** The name of the period. */
  window: string
  /**
   * Left out, it counts as "measured" here, in the chip and in the sparkline; each applies that
   * default itself.
   */
  availability?: DashboardStatus
  historyAvailable?: boolean
  /**
   * "Loading" is compared literally, here and in the sparkline, so a different wording would turn
   * the state into an unavailable history.
   */
  historyLabel?: string
}

/**
 * The order matters: a figure that is missing or doesn't apply outranks a missing history, and the
 * caller's own caption is used only when neither is the case.
 */
const captionOf = ({
  availability = 'measured',
  historyAvailable = true,
  historyLabel,
  caption,
}: PulseTileProps): string => {
  if (availability === 'unavailable') return 'Data unavailable for this view'
  if (availability === 'notApplicable') return 'Not applicable to the selected view'
  if (historyAvailable) return caption
  return historyLabel === 'Loading'
    ? 'Loading pulse history for this period'
    : 'Pulse history unavailable for this period'
}

/** One key figure with how it changed and how it went. */
export const PulseTile = (props: PulseTileProps) => {
  const { label, icon: Icon, amount, change, higherIsBetter, series, tone, cadence, window, availability } = props
  // An empty caption leaves out the whole paragraph below.
  const caption = captionOf(props)
  return (
    <article className={styles.tile} aria-label={label}>
      <header>
        <Icon size={14} />
        <h3>{label}</h3>
        <small>{cadence}</small>
      </header>
      <Money className={styles.amount}>{(availability ?? 'measured') === 'measured' ? amount : '—'}</Money>
      <div className={styles.course}>
        <TrendChip change={change} higherIsBetter={higherIsBetter} availability={availability} />
        <Sparkline
          series={series}
          tone={tone}
          label={`${label} ${cadence.toLowerCase()} pulse for ${window}`}
          availability={availability}
          historyAvailable={props.historyAvailable}
          historyLabel={props.historyLabel}
        />
      </div>
      {caption && <p className={styles.caption}>{caption}</p>}
    </article>
  )
}
