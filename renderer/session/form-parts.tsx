import { type InputHTMLAttributes, type ReactNode, useId } from 'react'
import { classes } from '../kit/index.ts'
import styles from './login-page.module.css'

const focusOnce = (element: HTMLElement | null) => element?.focus()

/** `arrive`: a screen without a field takes the focus here, so that it is read out and the keyboard begins at its top. */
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
    <h1 tabIndex={arrive ? -1 : undefined} ref={arrive ? focusOnce : undefined}>
      {title}
    </h1>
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
  const id = useId()
  return (
    <div className={classes(styles.field, rest.disabled && styles.fieldOff)}>
      <input {...rest} id={id} className={styles.input} />
      <label htmlFor={id} className={quietLabel ? styles.quietLabel : styles.floating}>
        {label}
      </label>
      {after}
    </div>
  )
}
