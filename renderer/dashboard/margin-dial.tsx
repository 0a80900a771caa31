/*
 * Draws a percentage as an arc on a round dial, with the label in the middle and a hint below.
 */
import { classes } from '../kit/index.ts'
import { signedPercentLabel } from './amounts.ts'
import styles from './margin-dial.module.css'

/**
 * Sets both the drawn circles and the circumference, so the dash lengths stay true when it
 * changes.
 */
const RADIUS = 46
const AROUND = 2 * Math.PI * RADIUS

/** A share of the whole as an arc, from twelve o'clock. */
export const MarginDial = ({ label, value, hint }: { label: string; value: number | null; hint: string }) => {
  // 25 becomes 0.25, an arc of about 72 out of 289. Null and losses draw none and 130 fills the
  // circle, while the text keeps the unclamped value.
  const sweep = Math.min(1, Math.max(0, (value ?? 0) / 100))
  const text = signedPercentLabel(value)
  return (
    <section className={styles.margin}>
      <h3>{label}</h3>
      <div className={classes(styles.dial, value !== null && value < 0 && styles.negative)}>
        <svg viewBox="0 0 110 110" aria-hidden="true">
          <circle cx="55" cy="55" r={RADIUS} className={styles.track} />
          {sweep > 0 && (
            <circle cx="55" cy="55" r={RADIUS} className={styles.arc} strokeDasharray={`${sweep * AROUND} ${AROUND}`} />
          )}
        </svg>
        <strong role="img" aria-label={`${label} ${text}`}>
          {text}
        </strong>
      </div>
      <p>{hint}</p>
    </section>
  )
}
