/*
 * Draws a series of numbers as a small line with a faded area beneath, or a short text where there
 * is nothing to draw. Availability is checked first, then the history, then the points themselves.
 * One point gets a dot on a guide line, two or more get a scaled line. All outcomes carry an
 * accessible name and the number of points drawn.
 */
import { useId } from 'react'
import type { DashboardStatus } from '../../shared/dashboard.ts'
import styles from './pulse.module.css'

export type SparklineTone = 'positive' | 'negative' | 'neutral'

/**
 * Units of the drawing, not pixels. The single point relies on them with fixed numbers: 48 and 13
 * are half of the width and the height.
 */
const WIDTH = 96
const HEIGHT = 26
const colours: Record<SparklineTone, string> = {
  positive: 'var(--chart-positive)',
  negative: 'var(--chart-negative)',
  neutral: 'var(--chart-neutral)',
}

interface SparklineProps {
  series: readonly number[]
  tone?: SparklineTone
  /** The accessible name. */
  label: string
  availability?: DashboardStatus
  historyAvailable?: boolean
  historyLabel?: string
}

/**
 * The first reason that applies wins, so a figure that is not applicable never reads as loading.
 * Null means that the series may be drawn.
 */
const emptyState = ({
  availability = 'measured',
  historyAvailable = true,
  historyLabel = 'History unavailable',
}: SparklineProps): [text: string, state?: string] | null => {
  if (availability === 'notApplicable') return ['Not applicable', 'notApplicable']
  if (availability === 'unavailable') return ['Unavailable', 'unavailable']
  if (!historyAvailable) return [historyLabel, historyLabel === 'Loading' ? 'loading' : 'historyUnavailable']
  return null
}

/** The course of a figure, without axes. */
export const Sparkline = (props: SparklineProps) => {
  const { series, tone = 'positive', label } = props
  // Values that are not finite are dropped and the rest moves together: 1, NaN, 3 becomes a line
  // of two points, with no gap.
  const points = series.filter(Number.isFinite)
  // "No activity" comes without a state, so the element has no data-state attribute then.
  const [text, state] = emptyState(props) ?? (points.length === 0 ? ['No activity'] : [])
  if (text) {
    return (
      <span className={styles.noLine} role="img" aria-label={`${label}: ${text}`} data-points={0} data-state={state}>
        {text}
      </span>
    )
  }
  // `Line` divides by the number of points less one, so a single point has to be drawn another
  // way.
  const single = points.length === 1
  return (
    <svg
      className={styles.line}
      viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
      preserveAspectRatio="none"
      role="img"
      aria-label={single ? `${label}: 1 reported point` : label}
      data-points={points.length}
    >
      {single ? <SinglePoint colour={colours[tone]} /> : <Line points={points} colour={colours[tone]} />}
    </svg>
  )
}

/** The drawing is stretched in width; a stroke of no length with round ends stays a circle. */
const Dot = ({ x, y, radius, ...look }: { x: number; y: number; radius: number; stroke: string; opacity?: number }) => (
  <path
    d={`M${x} ${y}h0`}
    fill="none"
    strokeWidth={radius * 2}
    strokeLinecap="round"
    vectorEffect="non-scaling-stroke"
    {...look}
  />
)

const SinglePoint = ({ colour }: { colour: string }) => (
  <>
    <path d="M4 13H92" stroke="var(--chart-guide)" strokeDasharray="2 3" vectorEffect="non-scaling-stroke" />
    <Dot x={48} y={13} radius={5} stroke={colour} opacity={0.14} />
    <Dot x={48} y={13} radius={2.5} stroke={colour} />
  </>
)

/**
 * Needs at least two finite points: reducing an empty list throws, and a single one would make its
 * place NaN.
 */
const Line = ({ points, colour }: { points: readonly number[]; colour: string }) => {
  // Gradient ids hold for the whole page, so each line needs its own or it could be filled with
  // the colour of another.
  const fade = useId()
  const lowest = points.reduce((least, point) => Math.min(least, point))
  const span = points.reduce((greatest, point) => Math.max(greatest, point)) - lowest
  // SVG counts downwards, hence the subtraction. Values fill 20 of the 26 units with 3 left at
  // either edge: for 1 and 3 the heights are 23 and 3. Equal values would divide by zero and go to
  // the middle instead.
  const height = (value: number) => (span === 0 ? HEIGHT / 2 : HEIGHT - ((value - lowest) / span) * 20 - 3)
  const places = points.map(
    (value, place) => `${((place * WIDTH) / (points.length - 1)).toFixed(1)} ${height(value).toFixed(1)}`,
  )
  const line = `M${places.join('L')}`
  return (
    <>
      <linearGradient id={fade} x1="0" y1="0" x2="0" y2="1">
        <stop offset="0" stopColor={colour} stopOpacity="0.2" />
        <stop offset="1" stopColor={colour} stopOpacity="0" />
      </linearGradient>
      <path d={`${line}L${WIDTH} ${HEIGHT}L0 ${HEIGHT}Z`} fill={`url(#${fade})`} />
      <path
        d={line}
        fill="none"
        stroke={colour}
        strokeWidth="1.75"
        strokeLinecap="round"
        strokeLinejoin="round"
        vectorEffect="non-scaling-stroke"
      />
      <Dot x={WIDTH} y={Number(height(points.at(-1) ?? lowest).toFixed(1))} radius={2} stroke={colour} />
    </>
  )
}
