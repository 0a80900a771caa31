import styles from './spinner.module.css'

/** Turns while something runs; the words beside it carry the meaning. */
export const Spinner = ({ size = 16 }: { size?: number }) => (
  <svg className={styles.spinner} width={size} height={size} viewBox="0 0 16 16" fill="none" aria-hidden="true">
    <path d="M8 1.5a6.5 6.5 0 1 1-6.2 4.55" stroke="currentColor" strokeWidth="1.75" strokeLinecap="round" />
  </svg>
)
