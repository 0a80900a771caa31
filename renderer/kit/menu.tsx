import { Menu as Base } from '@base-ui/react/menu'
import { Popover as BasePopover } from '@base-ui/react/popover'
import { ArrowUpRight, Check, ChevronRight, type LucideIcon } from 'lucide-react'
import { type ReactElement, type ReactNode, useEffect, useRef } from 'react'
import { classes } from './classes.ts'
import styles from './menu.module.css'

interface Place {
  side?: 'top' | 'bottom' | 'left' | 'right'
  align?: 'start' | 'center' | 'end'
  /** Moves the layer along its button's side. */
  shift?: number
}

interface Placed extends Place {
  trigger: ReactElement
  open?: boolean
  onOpenChange?: (open: boolean) => void
  width?: number
}

const placed = ({ side = 'bottom', align = 'end', shift }: Place) => ({
  side,
  align,
  sideOffset: 6,
  alignOffset: shift,
  collisionPadding: 8,
  className: styles.place,
})

/** A list of actions behind a button. */
export const Menu = ({
  trigger,
  open,
  onOpenChange,
  width,
  label,
  children,
  ...place
}: Placed & {
  /** Without one it is named after its button. */
  label?: string
  children: ReactNode
}) => (
  <Base.Root open={open} onOpenChange={onOpenChange && (next => onOpenChange(next))} modal={false}>
    <Base.Trigger render={trigger} />
    <Base.Portal>
      <Base.Positioner {...placed(place)}>
        <Base.Popup className={styles.menu} style={{ width }} aria-label={label}>
          {children}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.Root>
)

/**
 * One menu for the buttons of many rows, which would each be slow with a menu of its own. Whoever opens it names the
 * button as its `anchor`, and leaves it named while the menu closes.
 */
export const RowsMenu = ({
  open,
  anchor,
  label,
  width,
  onClose,
  children,
}: {
  open: boolean
  anchor: HTMLElement | null
  label: string
  width?: number
  onClose: () => void
  children: ReactNode
}) => (
  <Base.Root
    open={open}
    modal={false}
    onOpenChange={(next, { event }) => {
      // The button closes it by itself.
      if (!next && !(event.target instanceof Node && anchor?.contains(event.target))) onClose()
    }}
  >
    <Base.Portal>
      <Base.Positioner {...placed({})} anchor={anchor}>
        <Base.Popup className={styles.menu} style={{ width }} aria-label={label} finalFocus={() => anchor}>
          <FirstItemFocused />
          {children}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.Root>
)

/** A menu that knows its button does this by itself. */
const FirstItemFocused = () => {
  const place = useRef<HTMLSpanElement>(null)
  useEffect(() => {
    const frame = requestAnimationFrame(() =>
      place.current?.parentElement?.querySelector<HTMLElement>('[role=menuitem]:not([aria-disabled=true])')?.focus(),
    )
    return () => cancelAnimationFrame(frame)
  }, [])
  return <span ref={place} hidden />
}

interface MenuItemProps {
  icon?: LucideIcon
  danger?: boolean
  /** Whether this one of several is in force; absent for a plain action. */
  chosen?: boolean
  disabled?: boolean
  /** Why it is disabled. */
  title?: string
  detail?: ReactNode
  onSelect: () => void
  children: ReactNode
}

export const MenuItem = ({
  icon: Icon,
  danger,
  chosen,
  disabled,
  title,
  detail,
  onSelect,
  children,
}: MenuItemProps) => (
  <Base.Item
    disabled={disabled}
    title={title}
    onClick={onSelect}
    {...(chosen !== undefined && { role: 'menuitemradio', 'aria-checked': chosen })}
    className={classes(styles.item, danger && styles.danger, chosen && styles.chosen)}
  >
    {Icon && <Icon />}
    <span className={styles.words}>
      {children}
      {detail && <span className={styles.detail}>{detail}</span>}
    </span>
    {chosen && <Check />}
  </Base.Item>
)

/** Leads to the outside; the window's guard opens it in the system's browser. */
export const MenuLink = ({ href, children }: { href: string; children: ReactNode }) => (
  <Base.LinkItem href={href} target="_blank" rel="noreferrer" closeOnClick className={styles.item}>
    <span className={styles.words}>{children}</span>
    <ArrowUpRight />
  </Base.LinkItem>
)

/** Something to read among the actions: the keys reach it, choosing it does nothing. */
export const MenuFact = ({ end, children }: { end?: ReactNode; children: ReactNode }) => (
  <Base.Item closeOnClick={false} className={classes(styles.item, styles.fact)}>
    <span className={styles.words}>{children}</span>
    {end}
  </Base.Item>
)

export const MenuGroup = ({ label, children }: { label: string; children: ReactNode }) => (
  <Base.Group>
    <Base.GroupLabel className={styles.group}>{label}</Base.GroupLabel>
    {children}
  </Base.Group>
)

export const MenuSeparator = () => <Base.Separator className={styles.separator} />

export const MenuSubmenu = ({
  icon: Icon,
  label,
  detail,
  children,
}: {
  icon?: LucideIcon
  label: ReactNode
  detail?: ReactNode
  children: ReactNode
}) => (
  <Base.SubmenuRoot>
    <Base.SubmenuTrigger className={styles.item}>
      {Icon && <Icon />}
      <span className={styles.words}>
        {label}
        {detail && <span className={styles.detail}>{detail}</span>}
      </span>
      <ChevronRight />
    </Base.SubmenuTrigger>
    <Base.Portal>
      <Base.Positioner sideOffset={4} collisionPadding={8} className={styles.place}>
        <Base.Popup className={styles.menu}>{children}</Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.SubmenuRoot>
)

/** Anything else that floats beside a button: a small form, a list of notices. */
export const Popover = ({
  trigger,
  open,
  onOpenChange,
  width,
  label,
  children,
  ...place
}: Placed & { label: string; children: ReactNode }) => (
  <BasePopover.Root open={open} onOpenChange={onOpenChange && (next => onOpenChange(next))}>
    <BasePopover.Trigger render={trigger} />
    <BasePopover.Portal>
      <BasePopover.Positioner {...placed(place)}>
        <BasePopover.Popup className={styles.popover} style={{ width }} aria-label={label}>
          {children}
        </BasePopover.Popup>
      </BasePopover.Positioner>
    </BasePopover.Portal>
  </BasePopover.Root>
)
