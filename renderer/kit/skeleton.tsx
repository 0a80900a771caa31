import { classes } from './classes.ts'
import styles from './skeleton.module.css'

/** A grey block in the place of what is being loaded. */
export const Skeleton = ({
  width = '100%',
  height = 16,
  className,
}: {
  width?: number | string
  height?: number | string
  className?: string
}) => <span className={classes(styles.skeleton, className)} style={{ width, height }} aria-hidden="true" />
