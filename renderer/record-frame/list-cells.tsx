import type { ReactNode } from 'react'
import { cells } from '../kit/index.ts'

/** What a record is called, after its initials or picture. */
export const NameCell = ({
  mark,
  title,
  children,
}: {
  /** Initials, or a picture. */
  mark: ReactNode
  title: string
  /** One muted line. */
  children?: ReactNode
}) => (
  <span className={cells.primary}>
    <span className={cells.avatar} aria-hidden="true">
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
