import { ChevronRight } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { classes, EmptyState } from '../kit/index.ts'
import { Link } from '../shell/index.ts'
import styles from './panel.module.css'

interface PanelLink {
  to: string
  label: string
}

/** A titled part of the page. With a link, all of it can be clicked. */
export const Panel = ({
  title,
  kicker,
  caption,
  link,
  beside,
  className,
  children,
}: {
  title: string
  kicker?: string
  caption?: ReactNode
  link?: PanelLink | false
  /** Stands in the heading's line. */
  beside?: ReactNode
  className?: string
  children: ReactNode
}) => {
  const heading = useId()
  return (
    <section className={classes(styles.panel, className)} aria-labelledby={heading}>
      <header className={styles.head}>
        <div>
          {kicker && <p className={styles.kicker}>{kicker}</p>}
          <h2 id={heading}>{title}</h2>
          {caption && <p>{caption}</p>}
        </div>
        {beside}
        {link && (
          <Link to={link.to} className={styles.link} aria-label={link.label}>
            <ChevronRight />
          </Link>
        )}
      </header>
      {children}
    </section>
  )
}

/** In place of a list that can't be had: whoever sold something would not believe that there is nothing. */
export const UnlistedState = ({ title }: { title: string }) => (
  <PanelState title={`${title} unavailable`}>This list is not available for this view.</PanelState>
)

/** In place of a panel's content when there is none. */
export const PanelState = ({ title, children }: { title: string; children: string }) => (
  <div className={styles.state}>
    <EmptyState heading="h3" title={title} description={children} />
  </div>
)
