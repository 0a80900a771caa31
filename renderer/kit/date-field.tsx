import { Calendar } from 'lucide-react'
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { classes } from './classes.ts'
import styles from './field.module.css'
import { Field, type Labelled } from './field.tsx'

/** A part is still missing, or the year has only its first digits. */
const isHalfTyped = ({ value, validity }: HTMLInputElement) =>
  value === '' ? validity.badInput : !/^[1-9]\d{3}-/.test(value)

/** The browser would select the whole page: a date's parts can't be selected. */
const keepSelectAll = (event: KeyboardEvent) => {
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') event.preventDefault()
}

/** A day as "yyyy-MM-dd", or empty. What is half typed stays in the field and is dropped when it is left. */
export const DateField = ({
  value,
  min,
  max,
  disabled,
  onChange,
  ...labelled
}: Labelled & {
  value: string
  min?: string
  max?: string
  disabled?: boolean
  onChange: (value: string) => void
}) => {
  const input = useRef<HTMLInputElement>(null)

  useLayoutEffect(() => {
    if (input.current && input.current.value !== value) input.current.value = value
  }, [value])

  return (
    <Field {...labelled}>
      {link => (
        <span className={classes(styles.control, styles.date, labelled.error && styles.invalid)}>
          <input
            {...link}
            ref={input}
            type="date"
            defaultValue={value}
            min={min}
            max={max}
            disabled={disabled}
            className={styles.input}
            onKeyDown={keepSelectAll}
            onChange={({ currentTarget }) => isHalfTyped(currentTarget) || onChange(currentTarget.value)}
            onBlur={({ currentTarget }) => {
              if (isHalfTyped(currentTarget)) currentTarget.value = value
            }}
          />
          <Calendar />
        </span>
      )}
    </Field>
  )
}
