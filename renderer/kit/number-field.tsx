import { useLayoutEffect, useRef } from 'react'
import { TextField, type TextFieldProps } from './field.tsx'

/**
 * A number, or none when it is empty. `onChange` gets the typed text and decides what number it makes; an emptied field
 * or a decimal point that still waits for its digits stay as they are until the field is left.
 */
export const NumberField = ({
  value,
  onChange,
  ...rest
}: Omit<TextFieldProps, 'value' | 'onChange' | 'ref' | 'type' | 'numeric'> & {
  value: number | ''
  onChange: (text: string) => void
}) => {
  const input = useRef<HTMLInputElement>(null)

  useLayoutEffect(() => {
    const field = input.current
    if (!field || field.validity.badInput) return
    // Whoever types "0.05" into a field that is empty at 0 is not disturbed on the way.
    // Whoever types "-55" must not end up with 5, as the first of its digits would be taken for a 0.
    const differs =
      field === document.activeElement
        ? Number(field.value) !== Number(value) && !field.value.startsWith('-')
        : field.value !== `${value}`
    if (differs) field.value = String(value)
  })

  return (
    <TextField
      {...rest}
      ref={input}
      type="number"
      numeric
      defaultValue={value}
      onChange={({ currentTarget }) => currentTarget.validity.badInput || onChange(currentTarget.value)}
      onBlur={({ currentTarget }) => {
        currentTarget.value = String(value)
      }}
      // Turning the wheel scrolls the page; it must not change an amount on the way.
      onWheel={({ currentTarget }) => currentTarget.blur()}
    />
  )
}
