import { classes } from './classes.ts'
import styles from './money.module.css'

/** An amount as a formatter wrote it. Its currency code steps back. */
export const Money = ({ className, children: text }: { className?: string; children: string }) => {
  const end = text.lastIndexOf(' ') + 1
  return (
    <span className={classes(styles.money, className)}>
      {end > 0 && <span className={styles.code}>{text.slice(0, end)}</span>}
      {text.slice(end)}
    </span>
  )
}
