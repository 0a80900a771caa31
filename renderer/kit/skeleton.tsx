import styles from './skeleton.module.css'

/** A grey block in the place of what is being loaded. */
export const Skeleton = ({ width = '100%', height = 16 }: { width?: number | string; height?: number | string }) => (
  <span className={styles.skeleton} style={{ width, height }} aria-hidden="true" />
)
