import { Calendar } from 'lucide-react'
import { useId, useLayoutEffect, useRef } from 'react'
import { classes } from './classes.ts'
import styles from './field.module.css'
import { Field } from './field.tsx'

/** A part is still missing, or the year has only its first digits. */
const isHalfTyped = ({ value, validity }: HTMLInputElement) =>
  value === '' ? validity.badInput : !/^[1-9]\d{3}-/.test(value)

/** A day as "yyyy-MM-dd", or empty. What is half typed stays in the field and is dropped when it is left. */
export const DateField = ({
  label,
  value,
  min,
  max,
  disabled,
  onChange,
}: {
  label: string
  value: string
  min?: string
  max?: string
  disabled?: boolean
  onChange: (value: string) => void
}) => {
  const id = useId()
  const input = useRef<HTMLInputElement>(null)

  useLayoutEffect(() => {
    if (input.current && input.current.value !== value) input.current.value = value
  }, [value])

  return (
    <Field id={id} label={label}>
      <span className={classes(styles.control, styles.date)}>
        <input
          ref={input}
          id={id}
          type="date"
          defaultValue={value}
          min={min}
          max={max}
          disabled={disabled}
          className={styles.input}
          onChange={({ currentTarget }) => isHalfTyped(currentTarget) || onChange(currentTarget.value)}
          onBlur={({ currentTarget }) => {
            if (isHalfTyped(currentTarget)) currentTarget.value = value
          }}
        />
        <Calendar size={16} strokeWidth={1.75} aria-hidden="true" />
      </span>
    </Field>
  )
}
