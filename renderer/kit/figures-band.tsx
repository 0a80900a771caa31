import type { ReactNode } from 'react'
import styles from './figures-band.module.css'
import { Money } from './money.tsx'
import { Skeleton } from './skeleton.tsx'

export interface BandFigure {
  label: string
  /** As a formatter wrote it; none while it is being read. */
  value?: string
  note?: ReactNode
}

/** Equal cells in one panel, each a caption over its figure. */
export const FiguresBand = ({ figures }: { figures: readonly BandFigure[] }) => (
  <dl className={styles.band}>
    {figures.map(({ label, value, note }, place) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: two figures may have one caption, and all keep their places
      <div key={place}>
        <dt>{label}</dt>
        <dd className={styles.figure}>{value === undefined ? <Skeleton width={120} /> : <Money>{value}</Money>}</dd>
        {note && <dd className={styles.note}>{note}</dd>}
      </div>
    ))}
  </dl>
)
