import { startTransition, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import {
  Area,
  AreaChart,
  Bar,
  BarChart,
  CartesianGrid,
  ReferenceLine,
  Tooltip,
  type TooltipContentProps,
  XAxis,
  YAxis,
} from 'recharts'
import type { MoneyPoint } from '../../shared/dashboard.ts'
import { formatDashboardMoney, Money } from '../kit/index.ts'
import { chartNumber, type Scale } from './amounts.ts'
import styles from './cashflow.module.css'

export interface ChartSeries {
  member: 'moneyIn' | 'moneyOut' | 'cashBalance'
  name: string
  colour: string
}

const HEIGHT = 240
const TOP = 8
/** Below the plot, for the labels. */
const BOTTOM = 26
const BAR = 16

/** How much room each point needs, so that neither bars nor labels touch their neighbours. */
const slotOf = (points: readonly MoneyPoint[], bars: boolean) => {
  const longest = points.reduce((length, { label }) => Math.max(length, label.length), 0)
  return Math.max(bars ? 2 * BAR + 12 : 0, Math.ceil(longest * 5.6) + 10)
}

/** Money over time. The axis at the left stays when the plot is wider than its place and scrolls. */
export const CashflowChart = ({
  label,
  points,
  scale: { minimum, maximum, ticks },
  series,
  currency,
}: {
  /** The name under which the arrow keys reach it. */
  label: string
  points: MoneyPoint[]
  scale: Scale
  /** Two stand side by side as bars, one alone is an area. */
  series: ChartSeries[]
  currency: string
}) => {
  const bars = series.length > 1
  const place = useRef<HTMLDivElement>(null)
  const room = useWidth(place)
  const fade = useId()
  // Whole slots fit into the room, so that the scrolled plot begins with no half of one.
  const slot = room / Math.max(1, Math.floor(room / slotOf(points, bars)))
  const width = Math.max(room, Math.floor(points.length * slot))

  // The latest days are of most interest.
  useLayoutEffect(() => {
    if (room < width && place.current) place.current.scrollLeft = width
  }, [room, width])

  const frame = {
    width,
    height: HEIGHT,
    data: points,
    margin: { top: TOP, right: 0, bottom: 0, left: 0 },
    accessibilityLayer: true,
    'aria-label': label,
  }
  const axes = (
    <>
      <CartesianGrid vertical={false} stroke="var(--line)" />
      <XAxis
        dataKey="label"
        interval={0}
        height={BOTTOM}
        tickLine={false}
        axisLine={false}
        tickMargin={8}
        tick={{ fill: 'var(--text-muted)', fontSize: 11 }}
        padding={bars ? undefined : { left: 20, right: 20 }}
      />
      <YAxis hide type="number" domain={[minimum, maximum]} ticks={ticks} interval={0} />
      <ReferenceLine y={0} stroke="var(--line-strong)" />
      <Tooltip
        isAnimationActive={false}
        cursor={bars ? { fill: 'var(--surface-sunken)', stroke: 'none' } : { stroke: 'var(--line-strong)' }}
        content={tip => <Tip {...tip} currency={currency} scroller={place.current} />}
      />
    </>
  )

  return (
    <div className={styles.chart}>
      <ol className={styles.ticks} aria-hidden="true">
        {ticks.map(tick => (
          <li key={tick} style={{ top: TOP + ((maximum - tick) / (maximum - minimum)) * (HEIGHT - TOP - BOTTOM) }}>
            {chartNumber(tick)}
          </li>
        ))}
      </ol>
      <div ref={place} className={styles.plot}>
        <div style={{ width, height: HEIGHT }}>
          {room > 0 &&
            (bars ? (
              <BarChart {...frame} barGap={2}>
                {axes}
                {series.map(({ member, name, colour }) => (
                  <Bar
                    key={member}
                    dataKey={member}
                    name={name}
                    fill={colour}
                    barSize={BAR}
                    radius={[2, 2, 0, 0]}
                    isAnimationActive={false}
                  />
                ))}
              </BarChart>
            ) : (
              <AreaChart {...frame}>
                <defs>
                  <linearGradient id={fade} x1="0" y1="0" x2="0" y2="1">
                    <stop offset="0" stopColor="var(--chart-money-in)" stopOpacity="0.24" />
                    <stop offset="1" stopColor="var(--chart-money-in)" stopOpacity="0.02" />
                  </linearGradient>
                </defs>
                {axes}
                {series.map(({ member, name, colour }) => (
                  <Area
                    key={member}
                    type="monotone"
                    dataKey={member}
                    name={name}
                    stroke={colour}
                    strokeWidth={2}
                    fill={`url(#${fade})`}
                    dot={points.length === 1 && { r: 4, fill: colour, fillOpacity: 1 }}
                    isAnimationActive={false}
                  />
                ))}
              </AreaChart>
            ))}
        </div>
      </div>
      <Values points={points} series={series} currency={currency} />
    </div>
  )
}

/** The values at the pointer, or at the point chosen with the arrow keys, which is scrolled into view. */
const Tip = ({
  active,
  label,
  payload,
  coordinate,
  currency,
  scroller,
}: TooltipContentProps & { currency: string; scroller: HTMLElement | null }) => {
  const x = active ? coordinate?.x : undefined
  useEffect(() => {
    if (x === undefined || !scroller) return
    const { scrollLeft, clientWidth } = scroller
    if (x < scrollLeft || x > scrollLeft + clientWidth) scroller.scrollLeft = x - clientWidth / 2
  }, [x, scroller])

  if (!active || payload.length === 0) return null
  return (
    <div className={styles.tip} role="status">
      <strong>{label}</strong>
      {payload.map(({ name, value, color }) => (
        <div key={String(name)}>
          <span style={{ background: color }} />
          {String(name)}
          <Money>{formatDashboardMoney(value, currency)}</Money>
        </div>
      ))}
    </div>
  )
}

/** What the chart shows, for those who don't see it. */
const Values = ({ points, series, currency }: { points: MoneyPoint[]; series: ChartSeries[]; currency: string }) => (
  <table className={styles.values}>
    <thead>
      <tr>
        <th scope="col">Period</th>
        {series.map(({ name }) => (
          <th key={name} scope="col">
            {name}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {points.map(point => (
        <tr key={point.label}>
          <th scope="row">{point.label}</th>
          {series.map(({ member }) => (
            <td key={member}>{formatDashboardMoney(point[member], currency)}</td>
          ))}
        </tr>
      ))}
    </tbody>
  </table>
)

/** Known once the page has been laid out, so that measuring never makes it lay out twice. */
const useWidth = (place: React.RefObject<HTMLElement | null>): number => {
  const [width, setWidth] = useState(0)
  useEffect(() => {
    if (!place.current) return
    const observer = new ResizeObserver(entries => {
      for (const { contentRect } of entries) startTransition(() => setWidth(Math.floor(contentRect.width)))
    })
    observer.observe(place.current)
    return () => observer.disconnect()
  }, [place])
  return width
}
