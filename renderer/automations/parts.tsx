// The pieces that the page of automations repeats.

import type { ReactNode } from 'react'
import { classes, Spinner } from '../kit/index.ts'
import styles from './automations.module.css'
import { shortChecksum } from './labels.ts'

/**
 * Facts uses the label as the React key, so labels must differ within one list.
 */
export type Fact = readonly [label: string, value: ReactNode]

/** Labels above their values; `look` "lines" puts them beside each other instead. */
export const Facts = ({ facts, look }: { facts: readonly Fact[]; look?: 'lines' }) => (
  <dl className={classes(styles.facts, look && styles.lines)}>
    {facts.map(([label, value]) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
)

/**
 * The status role lets screen readers announce the text without interrupting.
 */
export const Loading = ({ children }: { children: string }) => (
  <p role="status" className={styles.loading}>
    <Spinner /> {children}
  </p>
)

/**
 * The full value stays available as the tooltip.
 */
export const Checksum = ({ value }: { value: string }) => <code title={value}>{shortChecksum(value)}</code>

/**
 * The count is compared with undefined, so a count of 0 is still displayed beside the title. The
 * mark sits in the header next to the heading, and a card without one simply leaves that place
 * empty.
 */
export const Card = ({
  caption,
  title,
  count,
  mark,
  children,
}: {
  caption: string
  title: string
  count?: number
  mark?: ReactNode
  children: ReactNode
}) => (
  <section className={styles.card}>
    <header>
      <div>
        <p>{caption}</p>
        <h2>
          {title}
          {count !== undefined && <small>{count}</small>}
        </h2>
      </div>
      {mark}
    </header>
    {children}
  </section>
)
