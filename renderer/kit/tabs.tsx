import { Tabs as Base } from '@base-ui/react/tabs'
import type { ReactNode } from 'react'
import { classes } from './classes.ts'
import styles from './tabs.module.css'

interface TabChoice<T extends string> {
  value: T
  label: ReactNode
  disabled?: boolean
  /** The tooltip, such as why it is disabled. */
  title?: string
}

/** Views of one list or form. `look` "segments" is for a choice that stands by itself, above panels. */
export const Tabs = <T extends string>({
  label,
  tabs,
  value,
  look = 'underlined',
  onChange,
}: {
  label: string
  tabs: readonly TabChoice<T>[]
  value: T
  look?: 'underlined' | 'segments'
  onChange: (value: T) => void
}) => (
  <Base.Root value={value} onValueChange={chosen => onChange(chosen as T)}>
    <Base.List aria-label={label} className={classes(styles.strip, styles[look])}>
      {tabs.map(({ value: key, label: text, ...rest }) => (
        <Base.Tab key={key} value={key} {...rest} className={styles.tab}>
          {text}
        </Base.Tab>
      ))}
    </Base.List>
  </Base.Root>
)
