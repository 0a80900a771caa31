import styles from './record-id.module.css'

/** An id that gives way before its last digits: they tell it from its neighbours. */
export const RecordId = ({ children: id }: { children: string }) => {
  const [, start, digits] = /^(.{6,})(\d{5})$/.exec(id) ?? []
  if (!start) return id
  return (
    <span className={styles.id}>
      <span data-cut-id>{start}</span>
      {digits}
    </span>
  )
}
