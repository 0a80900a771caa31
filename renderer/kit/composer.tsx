import { ArrowLeft } from 'lucide-react'
import { type ReactNode, useId, useLayoutEffect } from 'react'
import { classes } from './classes.ts'
import styles from './composer.module.css'
import { IconButton } from './icon-button.tsx'

// A page on which one record is written: its toolbar stays in view, the side column repeats or sets what concerns all
// of it.

export const ComposerToolbar = ({
  caption,
  title,
  backLabel,
  onBack,
  children,
}: {
  caption: string
  title: string
  backLabel: string
  onBack: () => void
  /** The actions, saving last. */
  children: ReactNode
}) => (
  <header className={styles.toolbar}>
    <IconButton label={backLabel} icon={ArrowLeft} kind="bordered" className={styles.back} onClick={onBack} />
    <div className={styles.title}>
      <p>{caption}</p>
      <h2>{title}</h2>
    </div>
    {children}
  </header>
)

/** What stands in the way of saving, below the toolbar. Takes no room while there is nothing. */
export const ComposerNotices = ({ children }: { children: ReactNode }) => (
  <div className={styles.notices}>{children}</div>
)

/** `busy` lets nothing be changed while the record is on its way to the server. */
export const ComposerColumns = ({ busy, side, children }: { busy: boolean; side: ReactNode; children: ReactNode }) => {
  useLayoutEffect(() => {
    const focused = busy && document.activeElement
    // When the server refuses it, writing goes on where it was.
    return () => {
      if (focused instanceof HTMLElement && document.activeElement === document.body) focused.focus()
    }
  }, [busy])

  return (
    <div className={styles.columns} inert={busy}>
      <div className={styles.column}>{children}</div>
      <div className={styles.column}>{side}</div>
    </div>
  )
}

export const ComposerSection = ({
  title,
  text,
  end,
  className,
  children,
}: {
  title: string
  text?: string
  /** Stands at the right of the title. */
  end?: ReactNode
  className?: string
  children: ReactNode
}) => {
  const heading = useId()
  return (
    <section className={classes(styles.section, className)} aria-labelledby={heading}>
      <header>
        <div>
          <h3 id={heading}>{title}</h3>
          {text && <p>{text}</p>}
        </div>
        {end}
      </header>
      {children}
    </section>
  )
}

/** Several entries inside a section without padding, each a row of fields. `className` gives the table its columns. */
export const ComposerTable = ({
  label,
  heads,
  className,
  children,
}: {
  label: string
  heads: readonly { title: string; numeric?: boolean }[]
  className?: string
  children: ReactNode
}) => (
  <div role="table" aria-label={label} className={classes(styles.table, className)}>
    {/* biome-ignore lint/a11y/useFocusableInteractive: a heading row takes no focus */}
    <div role="row" className={styles.head}>
      {heads.map(({ title, numeric }) => (
        // biome-ignore lint/a11y/useFocusableInteractive: nor does a heading
        <span key={title} role="columnheader" className={classes(numeric && styles.numeric)}>
          {title}
        </span>
      ))}
    </div>
    {children}
  </div>
)

/** Its cells have the role "cell". */
export const ComposerRow = ({ className, children }: { className?: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/useFocusableInteractive: the fields inside take the focus
  <div role="row" className={classes(styles.row, className)}>
    {children}
  </div>
)
