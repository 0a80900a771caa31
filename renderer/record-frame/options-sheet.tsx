import type { LucideIcon } from 'lucide-react'
import { Fragment, type ReactNode, useRef } from 'react'
import { classes, Dialog, Skeleton, Spinner } from '../kit/index.ts'
import styles from './options-sheet.module.css'

interface SheetOption {
  label: string
  icon: LucideIcon
  /** Stands last, after a line. */
  danger?: boolean
  /** It runs: a spinner takes the icon's place. */
  running?: boolean
  onSelect: () => void
}

/** One option for the sheet, or none where it isn't offered; `reading` while that isn't known yet. */
export const knownOption = (offered: boolean, reading: boolean, option: SheetOption): (SheetOption | null)[] =>
  offered || option.running ? [option] : reading ? [null] : []

/**
 * What can be done with one row of a list. An option is `null` while it isn't known whether there is one: then its place
 * is kept. `busy`: one of them runs, and nothing else begins nor closes the sheet.
 */
export const OptionsSheet = ({
  name,
  head,
  closeLabel,
  busy,
  unknownLabel,
  options,
  onClose,
  children,
}: {
  name: string
  /** A `NameCell`. */
  head: ReactNode
  closeLabel: string
  busy: boolean
  /** Says what is waited for, in the first place that is kept. */
  unknownLabel?: string
  options: readonly (SheetOption | null)[]
  onClose: () => void
  /** What went wrong. */
  children?: ReactNode
}) => {
  const first = useRef<HTMLButtonElement>(null)
  return (
    <Dialog
      open
      width={400}
      title={
        <>
          <span className={styles.quiet}>{name} options</span>
          <span aria-hidden="true" className={styles.name}>
            {head}
          </span>
        </>
      }
      closeLabel={closeLabel}
      busy={busy}
      initialFocus={first}
      onClose={onClose}
    >
      <div className={styles.options}>
        {options.map((option, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an option keeps its place while it becomes known
          <Fragment key={place}>
            {option?.danger && <hr />}
            {option ? (
              <button
                ref={place === 0 ? first : undefined}
                type="button"
                disabled={busy}
                aria-busy={option.running || undefined}
                className={classes(styles.option, option.danger && styles.danger)}
                onClick={option.onSelect}
              >
                {option.running ? <Spinner /> : <option.icon />}
                {option.label}
              </button>
            ) : (
              <span className={styles.unknown}>
                {unknownLabel && place === options.indexOf(null) ? (
                  <span role="status">
                    <Spinner /> {unknownLabel}
                  </span>
                ) : (
                  <Skeleton width={140} />
                )}
              </span>
            )}
          </Fragment>
        ))}
      </div>
      <div className={styles.messages}>{children}</div>
    </Dialog>
  )
}
