import { classes } from './classes.ts'
import styles from './money.module.css'

/**
 * An amount as a formatter wrote it. Its currency code steps back. With `digits` the points of a column line up: what
 * the fraction lacks of them is left free.
 */
export const Money = ({
  digits = 0,
  className,
  children: text,
}: {
  digits?: number
  className?: string
  children: string
}) => {
  const end = text.lastIndexOf(' ') + 1
  const [, fraction] = text.slice(end).split('.')
  const missing = Math.max(0, digits - (fraction?.length ?? 0))
  const free = missing > 0 ? `${fraction === undefined ? '.' : ''}${'0'.repeat(missing)}` : undefined
  return (
    <span className={classes(styles.money, className)} data-free={free}>
      {end > 0 && <span className={styles.code}>{text.slice(0, end)}</span>}
      {text.slice(end)}
    </span>
  )
}
