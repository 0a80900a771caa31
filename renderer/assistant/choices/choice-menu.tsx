import { ChevronDown, type LucideIcon } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { Button, classes, Menu, MenuItem } from '../../kit/index.ts'
import styles from './choice-menu.module.css'

interface ChoiceOption<T extends string> {
  value: T
  label: string
  description: string
  /** Why it can't be chosen. */
  refusal?: string
}

/** A button that shows the choice in force, and the menu that changes it. */
export const ChoiceMenu = <T extends string>({
  name,
  label,
  heading,
  icon,
  side,
  value,
  shown,
  options,
  disabled,
  loading,
  collapses,
  onChoose,
}: {
  /** What is chosen, for assistive technology. */
  name: string
  /** Names the menu for assistive technology. */
  label: string
  heading: string
  icon: LucideIcon
  side: 'top' | 'bottom'
  value: T
  /** The choice in force, in words. */
  shown: string
  options: readonly ChoiceOption<T>[]
  disabled: boolean
  loading?: boolean
  /** Where there is little room, the icon stands alone. */
  collapses?: boolean
  onChoose: (value: T) => void
}) => (
  <Menu
    label={label}
    side={side}
    width={312}
    trigger={
      <Button
        variant="ghost"
        size="small"
        icon={icon}
        disabled={disabled}
        loading={loading}
        aria-label={`${shown}, ${name.toLowerCase()}`}
        title={`${name}: ${shown}`}
        className={styles.button}
      >
        <span className={classes(styles.shown, collapses && styles.collapses)}>{shown}</span>
        <ChevronDown size={14} />
      </Button>
    }
  >
    <Heading>{heading}</Heading>
    {options.map(option => (
      <MenuItem
        key={option.value}
        chosen={option.value === value}
        disabled={option.refusal !== undefined}
        title={option.refusal}
        detail={option.description}
        onSelect={() => onChoose(option.value)}
      >
        <strong className={styles.option}>{option.label}</strong>
      </MenuItem>
    ))}
  </Menu>
)

/** The menu opens on what is chosen. */
const Heading = ({ children }: { children: string }) => {
  const heading = useRef<HTMLParagraphElement>(null)
  useEffect(() => {
    const frame = requestAnimationFrame(() =>
      heading.current?.parentElement?.querySelector<HTMLElement>('[aria-checked=true]')?.focus(),
    )
    return () => cancelAnimationFrame(frame)
  }, [])
  return (
    <p ref={heading} className={styles.heading}>
      {children}
    </p>
  )
}
