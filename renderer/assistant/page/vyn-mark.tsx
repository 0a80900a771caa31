import { Sparkles } from 'lucide-react'
import { classes } from '../../kit/index.ts'
import styles from './vyn-mark.module.css'

/** The assistant's mark: it stands where the assistant speaks. */
export const VynMark = ({ large = false }: { large?: boolean }) => (
  <span className={classes(styles.mark, large && styles.large)} aria-hidden="true">
    <Sparkles size={large ? 22 : 16} />
  </span>
)
