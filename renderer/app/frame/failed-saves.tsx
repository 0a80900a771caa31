import { Notice } from '../../kit/index.ts'
import { useAppStore } from '../../shell/index.ts'
import styles from './shell.module.css'

/** What was refused or failed after the page that had saved it was left. */
export const FailedSaves = () => {
  const failures = useAppStore(state => state.failedSaves)
  const forget = useAppStore(state => state.forgetFailedSave)
  if (failures.length === 0) return null
  return (
    <div className={styles.outcome}>
      {failures.map((failure, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may read alike, and none is ever changed
        <Notice key={place} tone="danger" onDismiss={() => forget(failure)}>
          {failure.message}
        </Notice>
      ))}
    </div>
  )
}
