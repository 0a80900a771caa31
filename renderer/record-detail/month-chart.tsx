/*
 * Draws monthly values as bars, with a tooltip for the month under the pointer. Each value comes
 * twice: `height` sets the bar and the scale, and `text` is what the tooltip shows, so that
 * rounding for the drawing never reaches the figure that people read. The chart keeps no state and
 * formats only the ticks of its value axis.
 */
import { Bar, BarChart, CartesianGrid, ResponsiveContainer, Tooltip, XAxis, YAxis } from 'recharts'
import { Money } from '../kit/index.ts'
import styles from './performance.module.css'

interface MonthValue {
  month: string
  /** As exact as it came; the bar's height is only near it. */
  text: string
  height: number
}

/**
 * Keeps labels short enough for the narrow axis: 1500 becomes "1.5K".
 */
const compact = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 })
const tick = { fill: 'var(--text-muted)', fontSize: 11 }

/** One bar for each month. */
export const MonthChart = ({ label, values }: { label: string; values: MonthValue[] }) => (
  <ResponsiveContainer width="100%" height={200}>
    <BarChart data={values} margin={{ top: 8, right: 0, bottom: 0, left: 0 }} aria-label={`${label} monthly chart`}>
      <CartesianGrid vertical={false} stroke="var(--chart-guide)" strokeDasharray="3 3" />
      <XAxis dataKey="month" tickLine={false} axisLine={false} tick={tick} minTickGap={8} />
      <YAxis
        width={44}
        // Between whole pieces a tick would be labelled by a rounded value: 0.75 as "0.8".
        allowDecimals={values.some(({ height }) => !Number.isInteger(height))}
        tickLine={false}
        axisLine={false}
        tick={tick}
        tickFormatter={(value: number) => compact.format(value)}
      />
      <Tooltip
        isAnimationActive={false}
        cursor={{ fill: 'var(--surface-sunken)' }}
        content={({ active, payload }) => {
          // There is one `Bar`, so the first entry is the one for this month, and its `payload` is
          // the whole element of `values`. Away from the bars this is undefined, and no tip is
          // drawn.
          const value: MonthValue | undefined = active ? payload[0]?.payload : undefined
          return (
            value && (
              <div className={styles.tip} role="status">
                <strong>{value.month}</strong>
                <span>
                  {label} <Money>{value.text}</Money>
                </span>
              </div>
            )
          )
        }}
      />
      <Bar dataKey="height" fill="var(--chart-1)" maxBarSize={16} radius={[2, 2, 0, 0]} isAnimationActive={false} />
    </BarChart>
  </ResponsiveContainer>
)
