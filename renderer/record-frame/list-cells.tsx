import type { ReactNode } from 'react'
import { cells, classes } from '../kit/index.ts'

/** What a record is called, after its initials or picture. */
export const NameCell = ({
  mark,
  round = false,
  title,
  children,
}: {
  /** Initials, or a picture. */
  mark: ReactNode
  /** For a person's picture. */
  round?: boolean
  title: string
  /** One muted line. */
  children?: ReactNode
}) => (
  <span className={cells.primary}>
    <span className={classes(cells.avatar, round && cells.round)} aria-hidden="true">
      {mark}
    </span>
    <span>
      <strong>{title}</strong>
      {children && <small>{children}</small>}
    </span>
  </span>
)

/** A value over its caption. */
export const StackedCell = ({ title, children }: { title: ReactNode; children?: ReactNode }) => (
  <span className={cells.stacked}>
    <strong>{title}</strong>
    {children && <small>{children}</small>}
  </span>
)
