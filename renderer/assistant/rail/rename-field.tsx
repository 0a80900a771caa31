import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { MAX_CHAT_TITLE_LENGTH } from '../../../shared/assistant/index.ts'
import { classes } from '../../kit/index.ts'
import styles from './chat-row.module.css'

/** Enter and leaving the field keep a good title, Escape keeps the old one. */
export const RenameField = ({
  title,
  onSubmit,
  onCancel,
}: {
  title: string
  onSubmit: (title: string) => void
  onCancel: () => void
}) => {
  const note = useId()
  const isSettled = useRef(false)
  const [text, setText] = useState(title)
  const wanted = text.trim()
  const isValid = wanted !== '' && wanted.length <= MAX_CHAT_TITLE_LENGTH
  const settle = (isKept: boolean) => {
    if (isSettled.current) return
    isSettled.current = true
    if (isKept && wanted !== title) onSubmit(wanted)
    else onCancel()
  }
  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key !== 'Escape' && (event.key !== 'Enter' || !isValid)) return
    // It is not meant for the page, nor for the row's button, which takes the focus at once.
    event.preventDefault()
    event.stopPropagation()
    settle(event.key === 'Enter')
  }
  return (
    <div className={styles.rename}>
      <input
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here
        autoFocus
        aria-label="Chat title"
        aria-invalid={!isValid}
        aria-describedby={isValid ? undefined : note}
        maxLength={MAX_CHAT_TITLE_LENGTH}
        autoComplete="off"
        className={classes(!isValid && styles.invalid)}
        value={text}
        onFocus={event => event.target.select()}
        onChange={event => setText(event.target.value)}
        onKeyDown={press}
        onBlur={() => settle(isValid)}
      />
      {!isValid && (
        <p id={note} role="alert">
          Use 1 to 120 characters
        </p>
      )}
    </div>
  )
}
