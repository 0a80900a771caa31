import { createContext, useContext, useState } from 'react'
import { TextField, type TextFieldProps } from './field.tsx'
import { readNumber, type TypedNumber } from './read-number.ts'

const written = (value: TypedNumber): string => (Number.isNaN(value) ? '' : String(value))

/** An empty field may stand for 0. */
const isSame = (one: TypedNumber, other: TypedNumber): boolean =>
  Number(one) === Number(other) || (Number.isNaN(one) && Number.isNaN(other))

/** What was typed last into each field with a `name`: a form in several parts keeps it for those that are put away. */
export const TypedNumbers = createContext<Map<string, string> | null>(null)

/**
 * A number, or none when it is empty. The text stays as it is typed until the field is left; one that is no number stays
 * with the sentence that says so, and `onChange` gets NaN, with which nothing can be saved.
 */
export const NumberField = ({
  value,
  onChange,
  min = Number.NEGATIVE_INFINITY,
  max = Number.POSITIVE_INFINITY,
  error,
  ...rest
}: Omit<TextFieldProps, 'value' | 'onChange' | 'ref' | 'type' | 'numeric' | 'step' | 'min' | 'max'> & {
  value: TypedNumber
  onChange: (value: TypedNumber) => void
  /** How far the arrow keys go. */
  min?: number
  max?: number
}) => {
  const kept = useContext(TypedNumbers)
  const [typed, setTyped] = useState(() => (Number.isNaN(value) ? kept?.get(rest.name ?? '') : undefined))
  const read = typed === undefined ? undefined : readNumber(typed)
  // Whoever types "0.05" into a field that is empty at 0 is not disturbed on the way.
  // Whoever types "-55" must not end up with 5, as the first of its digits would be taken for a 0.
  const stands = read !== undefined && (isSame(read.value, value) || Number(read.value) < 0)
  const problem = stands ? read.problem : Number.isNaN(value) ? 'Enter a number.' : undefined

  return (
    <TextField
      {...rest}
      error={problem ?? error}
      inputMode="decimal"
      autoComplete="off"
      role="spinbutton"
      aria-valuenow={value === '' || Number.isNaN(value) ? undefined : value}
      numeric
      value={stands ? typed : written(value)}
      onChange={({ currentTarget }) => {
        setTyped(currentTarget.value)
        if (rest.name) kept?.set(rest.name, currentTarget.value)
        onChange(readNumber(currentTarget.value).value)
      }}
      onBlur={() => problem || setTyped(undefined)}
      onKeyDown={event => {
        const step = { ArrowUp: 1, ArrowDown: -1 }[event.key]
        if (!step || rest.readOnly || Number.isNaN(value)) return
        event.preventDefault()
        setTyped(undefined)
        const next = Number((Number(value) + step).toFixed(6))
        if (next >= min && next <= max) onChange(next)
      }}
    />
  )
}
