/*
 * Draws two building blocks for the sign-in screens: a title with a line of explanation, and a
 * labelled input. The input keeps no value of its own; value, handlers and disabled state come in
 * as plain input attributes.
 */
import { type InputHTMLAttributes, type ReactNode, useId } from 'react'
import { classes, PageTitle } from '../kit/index.ts'
import styles from './login-page.module.css'

export const Heading = ({
  title,
  arrive = false,
  children,
}: {
  title: string
  arrive?: boolean
  children: ReactNode
}) => (
  <div className={styles.heading}>
    <PageTitle arrive={arrive}>{title}</PageTitle>
    <p>{children}</p>
  </div>
)

/** The label rests on the field's edge while the field is in use. */
export const FloatingField = ({
  label,
  quietLabel = false,
  after,
  ...rest
}: InputHTMLAttributes<HTMLInputElement> & { label: string; quietLabel?: boolean; after?: ReactNode }) => {
  // Ties label and input together. It is set after the spread, so an id handed in by a caller has
  // no effect.
  const id = useId()
  return (
    <div className={classes(styles.field, rest.disabled && styles.fieldOff)}>
      <input {...rest} id={id} className={styles.input} />
      <label htmlFor={id} className={quietLabel ? styles.quiet : styles.floating}>
        {label}
      </label>
      {after}
    </div>
  )
}
