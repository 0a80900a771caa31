import { Switch as Base } from '@base-ui/react/switch'
import { type ReactNode, useId } from 'react'
import { classes } from './classes.ts'
import styles from './switch.module.css'

/** Turns a whole part of a form or a mode on and off; for anything less there is the check box. */
export const Switch = ({
  checked,
  disabled,
  hint,
  onChange,
  children,
}: {
  checked: boolean
  disabled?: boolean
  hint?: ReactNode
  onChange: (checked: boolean) => void
  children: ReactNode
}) => {
  const id = useId()
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is the control
    <label className={classes(styles.line, disabled && styles.off)}>
      <Base.Root
        checked={checked}
        disabled={disabled}
        onCheckedChange={onChange}
        aria-labelledby={id}
        aria-describedby={hint ? `${id}-hint` : undefined}
        className={styles.track}
      >
        <Base.Thumb className={styles.thumb} />
      </Base.Root>
      <span>
        <span id={id} className={styles.title}>
          {children}
        </span>
        {hint && (
          <span id={`${id}-hint`} className={styles.hint}>
            {hint}
          </span>
        )}
      </span>
    </label>
  )
}
