import { Calendar } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef } from 'react'
import { classes } from './classes.ts'
import styles from './field.module.css'
import { Field, type Labelled } from './field.tsx'
import { keepSelectAll } from './select-all.ts'

const REST_MS = 700

/** A part is still missing, or the year has only its first digits. */
const isHalfTyped = ({ value, validity }: HTMLInputElement) =>
  value === '' ? validity.badInput : !/^[1-9]\d{3}-/.test(value)

const setLimits = (field: HTMLInputElement | null, limits: { min?: string; max?: string }) => {
  for (const [name, day] of Object.entries(limits)) {
    if (day) field?.setAttribute(name, day)
    else field?.removeAttribute(name)
  }
}

/**
 * A day as "yyyy-MM-dd", or empty. What is half typed stays in the field and is dropped when it is left: a form then has
 * no day, since nobody wants the one that was being changed, and a filter the last one.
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
  required = false,
  onChange,
  ...labelled
}: Labelled & {
  value: string
  min?: string
  max?: string
  disabled?: boolean
  rested?: boolean
  /** There is always a day: an emptied field has the last one again when it is left. */
  required?: boolean
  onChange: (value: string) => void
}) => {
  const input = useRef<HTMLInputElement>(null)
  const typed = useRef(false)
  /**
   * From the press of the mouse on. With other limits the browser builds the field anew, which before it has the focus
   * loses the part that was pressed, and with it what is typed next.
   */
  const inUse = useRef(false)
  const timer = useRef<number>(undefined)
  const tell = useRef(onChange)

  useLayoutEffect(() => {
    tell.current = onChange
  }, [onChange])
  useLayoutEffect(() => {
    if (input.current && input.current.value !== value) input.current.value = value
  }, [value])
  useLayoutEffect(() => {
    // Once it has the focus, the calendar may be opened in it again.
    const isPicked = !typed.current && document.activeElement === input.current
    if (!inUse.current || isPicked) setLimits(input.current, { min, max })
  }, [min, max])

  /** A field that always has a day, or filters by it, goes on with the last one. */
  const keepsDay = required || rested
  /** The browser tells no change when the last part of a day is taken away. */
  const isEmptied = (field: HTMLInputElement) => value !== '' && field.value === '' && !isHalfTyped(field)
  const settle = (field: HTMLInputElement) => {
    window.clearTimeout(timer.current)
    timer.current = undefined
    if (!isHalfTyped(field) && !(required && field.value === '')) tell.current(field.value)
  }

  // Escape in a menu takes the field away with its focus, and no blur is told.
  const leave = useRef(settle)
  useEffect(() => {
    const field = input.current
    const { current } = leave
    return () => {
      if (field && timer.current !== undefined) current(field)
    }
  }, [])

  const note = (field: HTMLInputElement) => {
    if (!rested || !typed.current) return settle(field)
    window.clearTimeout(timer.current)
    timer.current = window.setTimeout(() => settle(field), REST_MS)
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
            disabled={disabled}
            data-empty={value === '' || undefined}
            className={styles.input}
            onPointerDown={() => {
              typed.current = false
              inUse.current = true
            }}
            onFocus={({ currentTarget }) => {
              inUse.current = true
              setLimits(currentTarget, { min, max })
            }}
            onKeyDown={event => {
              typed.current = true
              // Saved from here, the form would send the day that was there before.
              const saves = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 's'
              if (saves && !keepsDay && isHalfTyped(event.currentTarget)) tell.current('')
              keepSelectAll(event)
            }}
            onKeyUp={({ currentTarget }) => {
              if (isEmptied(currentTarget)) note(currentTarget)
            }}
            onChange={({ currentTarget }) => note(currentTarget)}
            onBlur={({ currentTarget }) => {
              inUse.current = false
              setLimits(currentTarget, { min, max })
              if (timer.current !== undefined || isEmptied(currentTarget)) settle(currentTarget)
              const isHalf = isHalfTyped(currentTarget)
              if (isHalf && !keepsDay) tell.current('')
              if (isHalf || (required && currentTarget.value === '')) currentTarget.value = keepsDay ? value : ''
            }}
          />
          <Calendar />
        </span>
      )}
    </Field>
  )
}
