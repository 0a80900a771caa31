import { Calendar } from 'lucide-react'
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { classes } from './classes.ts'
import styles from './field.module.css'
import { Field, type Labelled } from './field.tsx'

const REST_MS = 700

/** A part is still missing, or the year has only its first digits. */
const isHalfTyped = ({ value, validity }: HTMLInputElement) =>
  value === '' ? validity.badInput : !/^[1-9]\d{3}-/.test(value)

/** The browser would select the whole page: a date's parts can't be selected. */
const keepSelectAll = (event: KeyboardEvent) => {
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') event.preventDefault()
}

/**
 * A day as "yyyy-MM-dd", or empty. What is half typed stays in the field and is dropped when it is left.
 *
 * On the way to December the field holds a day in January. Where each day is asked of a server, `rested` tells a typed
 * one only when typing has rested or the field is left; a picked one is told at once.
 */
export const DateField = ({
  value,
  min,
  max,
  disabled,
  rested = false,
  onChange,
  ...labelled
}: Labelled & {
  value: string
  min?: string
  max?: string
  disabled?: boolean
  rested?: boolean
  onChange: (value: string) => void
}) => {
  const input = useRef<HTMLInputElement>(null)
  const typed = useRef(false)
  const timer = useRef<number>(undefined)
  const tell = useRef(onChange)

  useLayoutEffect(() => {
    tell.current = onChange
  }, [onChange])
  useLayoutEffect(() => {
    if (input.current && input.current.value !== value) input.current.value = value
  }, [value])
  useEffect(() => () => window.clearTimeout(timer.current), [])

  const settle = (field: HTMLInputElement) => {
    window.clearTimeout(timer.current)
    timer.current = undefined
    if (!isHalfTyped(field)) tell.current(field.value)
  }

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
            onPointerDown={() => {
              typed.current = false
            }}
            onKeyDown={event => {
              typed.current = true
              keepSelectAll(event)
            }}
            onChange={({ currentTarget }) => {
              if (!rested || !typed.current) return settle(currentTarget)
              window.clearTimeout(timer.current)
              timer.current = window.setTimeout(() => settle(currentTarget), REST_MS)
            }}
            onBlur={({ currentTarget }) => {
              if (timer.current !== undefined) settle(currentTarget)
              if (isHalfTyped(currentTarget)) currentTarget.value = value
            }}
          />
          <Calendar />
        </span>
      )}
    </Field>
  )
}
