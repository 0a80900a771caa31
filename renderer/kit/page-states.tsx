/*
 * Draws what stands in for a page's content while it loads, after it failed or when there is none.
 * The error and empty views are presets over one shared section, which leaves out whatever parts
 * it isn't given. None of them keeps state, so the caller picks the view and supplies the retry.
 */
import { CircleAlert, Inbox, RefreshCw } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import { Button } from './button.tsx'
import { classes } from './classes.ts'
import styles from './page-states.module.css'
import { Skeleton } from './skeleton.tsx'

/**
 * The letters serve only as React keys; their number sets how many blocks are drawn.
 */
const cards = ['a', 'b', 'c', 'd']

/** Grey blocks in the shape of a page, while its first data loads. */
export const PageLoader = () => (
  <div className={styles.loader} role="status" aria-label="Loading Orvanta dashboard">
    <Skeleton height={55} />
    <div className={styles.cards}>
      {cards.map(card => (
        <Skeleton key={card} height={150} />
      ))}
    </div>
    <div className={styles.charts}>
      <Skeleton height={350} />
      <Skeleton height={350} />
    </div>
  </div>
)

export interface StateViewProps {
  /**
   * The component itself, not an element, because the view sets its size.
   */
  icon?: ComponentType<{ size?: number }>
  title: ReactNode
  heading?: 'h2' | 'h3'
  tone?: 'empty' | 'error'
  action?: ReactNode
  role?: 'alert' | 'status'
  className?: string
  /**
   * Ends up inside a `<p>`, so block elements such as a `<div>` don't belong here.
   */
  children?: ReactNode
}

/** Fills the place of what isn't there, and says why. */
export const StateView = ({
  icon: Icon,
  title,
  heading: Heading = 'h2',
  tone = 'empty',
  action,
  role,
  className,
  children,
}: StateViewProps) => (
  <section className={classes(styles.state, tone === 'error' && styles.error, className)} role={role}>
    {Icon && <Icon size={22} />}
    <Heading>{title}</Heading>
    {children && <p>{children}</p>}
    {action}
  </section>
)

/**
 * The caller's props are spread first, so the fixed icon, title, tone and role win over them.
 */
export const ErrorState = ({
  message,
  retry,
  ...rest
}: Pick<StateViewProps, 'heading' | 'className'> & { message: string; retry: () => void }) => (
  <StateView
    {...rest}
    icon={CircleAlert}
    title="We couldn’t load this view"
    tone="error"
    role="alert"
    action={
      <Button variant="primary" icon={RefreshCw} onClick={retry}>
        Try again
      </Button>
    }
  >
    {message}
  </StateView>
)

/**
 * An omitted `heading` is passed on as undefined, which lets the default `h2` apply.
 */
export const EmptyState = ({
  title = 'Nothing here yet',
  heading,
  description = 'New activity will appear here as it happens.',
}: Pick<StateViewProps, 'heading'> & {
  title?: string
  description?: string
}) => (
  <StateView icon={Inbox} title={title} heading={heading}>
    {description}
  </StateView>
)
