import type { LucideIcon } from 'lucide-react'
import {
  type AnchorHTMLAttributes,
  type ButtonHTMLAttributes,
  type ReactNode,
  type Ref,
  useLayoutEffect,
  useRef,
} from 'react'
import styles from './button.module.css'
import { classes } from './classes.ts'
import { isFocusLost } from './lost-focus.ts'
import { Spinner } from './spinner.tsx'

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger' | 'text'
  size?: 'small' | 'medium' | 'large'
  /** Stands before the label; a spinner takes its place while loading, so that the width never jumps. */
  icon?: LucideIcon
  /** Square, for an icon among the children. Needs an accessible name. */
  iconOnly?: boolean
  /** Disables the button and tells assistive technology that it is busy. */
  loading?: boolean
  /** Fills the width of what it stands in. */
  wide?: boolean
  /** Not offered just now, as while a right is read again: it keeps its place, or all beside it would move. */
  withheld?: boolean
  ref?: Ref<HTMLButtonElement>
  children?: ReactNode
}

/**
 * The browser takes the focus from a button that is disabled: the one that was pressed has it again afterwards. `Button`
 * and icon buttons do so by themselves; what disables others while something runs calls it.
 */
export const useFocusKept = (loading: boolean): void => {
  const pressed = useRef<HTMLButtonElement>(null)
  useLayoutEffect(() => {
    const { activeElement } = document
    if (loading) pressed.current = activeElement instanceof HTMLButtonElement ? activeElement : null
    else if (isFocusLost()) pressed.current?.focus({ preventScroll: true })
  }, [loading])
}

export const Button = ({
  variant = 'secondary',
  size = 'medium',
  icon: Icon,
  iconOnly = false,
  loading = false,
  disabled = false,
  wide = false,
  withheld = false,
  className,
  children,
  ...rest
}: ButtonProps) => {
  useFocusKept(loading)
  return (
    <button
      type="button"
      {...rest}
      {...(withheld && { style: { visibility: 'hidden' } })}
      disabled={disabled || loading}
      aria-busy={loading || undefined}
      className={classes(
        styles.button,
        styles[variant],
        styles[size],
        iconOnly && styles.iconOnly,
        wide && styles.wide,
        withheld && styles.withheld,
        className,
      )}
    >
      {Icon && (loading ? <Spinner /> : <Icon />)}
      {children}
    </button>
  )
}

/** For a link that looks like a button, with its icon before the words. */
export const buttonLook = classes(styles.button, styles.secondary, styles.asLink)

export interface IconButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'children'> {
  /** The accessible name, also shown as the tooltip. */
  label: string
  icon: LucideIcon
  iconSize?: number
  kind?: 'plain' | 'bordered'
  /** A spinner takes the icon's place. */
  busy?: boolean
  ref?: Ref<HTMLButtonElement>
}

/** With the browser's own tooltip, for the first screen: it needs nothing that is still to be loaded. */
export const PlainIconButton = ({
  label,
  icon: Icon,
  iconSize,
  kind = 'plain',
  busy = false,
  className,
  ...rest
}: IconButtonProps) => {
  useFocusKept(busy)
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      aria-busy={busy || undefined}
      {...rest}
      className={classes(styles.iconButton, kind === 'bordered' && styles.bordered, className)}
    >
      {busy ? <Spinner size={iconSize} /> : <Icon size={iconSize} />}
    </button>
  )
}

/** A link to the outside. The window's guard opens it in the system's browser. */
export const LinkButton = ({ className, children, ...rest }: AnchorHTMLAttributes<HTMLAnchorElement>) => (
  <a target="_blank" rel="noreferrer" {...rest} className={classes(styles.link, className)}>
    {children}
  </a>
)
