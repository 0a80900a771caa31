import { ArrowLeft } from 'lucide-react'
import {
  type CSSProperties,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  useId,
  useLayoutEffect,
  useRef,
} from 'react'
import { classes } from './classes.ts'
import styles from './composer.module.css'
import { IconButton } from './icon-button.tsx'
import { isFocusLost } from './lost-focus.ts'

// A page on which one record is written: its toolbar stays in view, the side column repeats or sets what concerns all
// of it.

export const ComposerToolbar = ({
  caption,
  title,
  backLabel,
  blocked,
  onBack,
  children,
}: {
  caption: string
  title: string
  backLabel: string
  /** Why it can't be saved as it stands; empty when it can. */
  blocked: string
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
    <p role="status" className={styles.blocked}>
      {blocked}
    </p>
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
      if (focused instanceof HTMLElement && isFocusLost()) focused.focus()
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
  flush = false,
  className,
  children,
}: {
  title: string
  text?: string
  /** Stands at the right of the title. */
  end?: ReactNode
  /** Its content reaches the edges. */
  flush?: boolean
  className?: string
  children: ReactNode
}) => {
  const heading = useId()
  return (
    <section className={classes(styles.section, flush && styles.flush, className)} aria-labelledby={heading}>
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

const rowsOf = (table: HTMLElement) => [...table.querySelectorAll<HTMLElement>('[role=row]')].slice(1)

/**
 * Whoever removes a row goes on from the end of the one that takes its place. After the only one they go on before what
 * adds another, where the key that removed it does nothing.
 */
const useNextRowFocused = () => {
  const table = useRef<HTMLDivElement>(null)
  const foot = useRef<HTMLDivElement>(null)
  const last = useRef<{ control: HTMLElement; place: number } | null>(null)
  useLayoutEffect(() => {
    if (!table.current || !last.current || last.current.control.isConnected) return
    const rows = rowsOf(table.current)
    const next = rows[last.current.place] ?? rows.at(-1)
    last.current = null
    if (!isFocusLost()) return
    const buttons = [...(next?.querySelectorAll<HTMLElement>('button:enabled') ?? [])]
    const place = next ? buttons.at(-1) : foot.current
    place?.focus()
  })
  const onFocus = ({ target, currentTarget }: FocusEvent<HTMLDivElement>) => {
    const place = rowsOf(currentTarget).findIndex(row => row.contains(target))
    if (place >= 0) last.current = { control: target, place }
  }
  /** One press removes one row, however long it lasts. */
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement) event.preventDefault()
  }
  return { foot, onTable: { ref: table, onFocus, onKeyDown } }
}

/**
 * A section of several entries, each a `ComposerRow` of fields. `className` gives the columns as `--columns`, and `line`
 * names the areas in which a heading stands above its fields, also where a row takes two lines.
 */
export const ComposerTable = ({
  title,
  text,
  heads,
  line,
  className,
  style,
  empty,
  foot,
  children,
}: {
  title: string
  text: string
  heads: readonly { title: string; area: string; numeric?: boolean }[]
  line: string | undefined
  className?: string
  style?: CSSProperties
  /** Stands in the place of rows that aren't there. */
  empty?: ReactNode
  /** What adds another row. */
  foot: ReactNode
  children: ReactNode
}) => {
  const focus = useNextRowFocused()
  return (
    <ComposerSection title={title} text={text} flush>
      <div {...focus.onTable} role="table" aria-label={title} className={className} style={style}>
        {/* biome-ignore lint/a11y/useFocusableInteractive: a heading row takes no focus */}
        <div role="row" className={classes(line, styles.head)}>
          {heads.map(({ title: heading, area, numeric }) => (
            // biome-ignore lint/a11y/useFocusableInteractive: nor does a heading
            <span
              key={area}
              role="columnheader"
              style={{ gridArea: area }}
              className={classes(numeric && styles.numeric)}
            >
              {heading}
            </span>
          ))}
        </div>
        {children}
      </div>
      {empty}
      <div ref={focus.foot} tabIndex={-1} className={styles.foot}>
        {foot}
      </div>
    </ComposerSection>
  )
}

/** Its cells have the role "cell". */
export const ComposerRow = ({ className, children }: { className?: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/useFocusableInteractive: the fields inside take the focus
  <div role="row" className={classes(styles.row, className)}>
    {children}
  </div>
)
