// biome-ignore-all lint/a11y/useAriaPropsSupportedByRole: every role that the card takes supports them

import { ArrowUp, Check, CircleCheck, CircleHelp } from 'lucide-react'
import { type FormEvent, type KeyboardEvent, useId, useState } from 'react'
import type { VynAiQuestion } from '../../shared/assistant/index.ts'
import { Badge, Button, classes, PlainIconButton, TextField } from '../kit/index.ts'
import styles from './question-card.module.css'

/**
 * Limits the text field alone. Ticked labels are joined in front of these words, so the whole
 * answer can be longer.
 */
const MAX_ANSWER_LENGTH = 2_000
/** Joins the parts of an answer that holds several. */
const multiSeparator = ', '

/** Whether one of the answers has chosen the option. */
export const chosen = (label: string, answers: readonly string[], multiSelect: boolean): boolean =>
  answers.some(answer => answer === label || (multiSelect && answer.split(multiSeparator).includes(label)))

/** The option to which a key moves the focus; null for every other key. */
const nextOption = (key: string, at: number, count: number): number | null => {
  // The remainder wraps the focus round: with 3 options, down from place 2 gives (2 + 1) % 3 = 0.
  if (key === 'ArrowDown' || key === 'ArrowRight') return (at + 1) % count
  // Adding the count first keeps the result from going negative: up from place 0 of 3 gives (0 - 1
  // + 3) % 3 = 2, while -1 % 3 is -1 in JavaScript.
  if (key === 'ArrowUp' || key === 'ArrowLeft') return (at - 1 + count) % count
  if (key === 'Home') return 0
  return key === 'End' ? count - 1 : null
}

/** What a reply asks. The answer becomes the owner's next message; `answers` are those written since. */
export const VynAiQuestionCard = ({
  question: { prompt, options, allow_custom, multi_select, custom_placeholder },
  answers,
  disabled,
  onAnswer,
}: {
  question: VynAiQuestion
  /**
   * A single entry is enough to close the card: the options become inert, the form goes away and
   * the marks are taken from here.
   */
  answers: readonly string[]
  disabled: boolean
  onAnswer: (text: string) => void
}) => {
  // Makes the ids of the prompt and the descriptions differ from those of other cards on the same
  // page.
  const id = useId()
  const roles = multi_select ? { list: 'group', option: 'checkbox' } : { list: 'radiogroup', option: 'radio' }
  // The labels in the order of ticking. It stays empty for a single choice, which is sent at once
  // and not kept here.
  const [ticked, setTicked] = useState<readonly string[]>([])
  const [own, setOwn] = useState('')
  const isAnswered = answers.length > 0
  const isInert = disabled || isAnswered

  // Goes through the options and not through the ticked labels, so the answer follows the order on
  // the card: C ticked before A still gives A, C.
  const choices = multi_select ? options.map(({ label }) => label).filter(label => ticked.includes(label)) : []
  // With A and C ticked and " mine " typed this is "A, C, mine". With nothing ticked and only
  // blanks typed it is empty, and there is nothing to send.
  const composite = [...choices, own.trim()].filter(part => part !== '').join(multiSeparator)
  const canSend = !isInert && composite !== ''
  // Both ways of answering end here, the click on a single option and the form, so an inert card
  // or an empty text is stopped in one place. Sending changes nothing in the card itself; it
  // counts as answered once `answers` comes back filled.
  const send = (text: string) => {
    if (!isInert && text !== '') onAnswer(text)
  }
  const choose = (label: string) => {
    if (isInert) return
    // A new array is made each time, because React takes an array changed in place for the same
    // state and would not draw it.
    if (multi_select) setTicked(ticked.includes(label) ? ticked.filter(one => one !== label) : [...ticked, label])
    else send(label.trim())
  }
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form by itself and load the page anew.
    event.preventDefault()
    send(composite)
  }
  const move = (event: KeyboardEvent<HTMLElement>) => {
    // The listener sits on the list, so the event's target is the button that has the focus, and
    // its place among the buttons is the place of its option.
    const buttons = [...event.currentTarget.querySelectorAll('button')]
    const next = nextOption(event.key, buttons.indexOf(event.target as HTMLButtonElement), buttons.length)
    if (next === null || isInert) return
    // Keeps the arrows, Home and End from scrolling as well. It comes after the check, so that
    // Tab, Space and Enter keep their usual effect.
    event.preventDefault()
    buttons[next]?.focus()
  }

  return (
    <section className={classes(styles.card, isAnswered && styles.answered)} aria-labelledby={`${id}-prompt`}>
      <Badge tone={isAnswered ? 'success' : 'info'}>
        {isAnswered ? <CircleCheck size={12} /> : <CircleHelp size={12} />}
        {isAnswered ? 'Answered' : 'Question'}
      </Badge>
      <p id={`${id}-prompt`} className={styles.prompt}>
        {prompt}
      </p>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between its options */}
      <div role={roles.list} aria-labelledby={`${id}-prompt`} className={styles.options} onKeyDown={move}>
        {options.map(({ label, description }, place) => {
          // An answered card is marked from the text of the answers and not from the ticks, so it
          // looks right even when drawn afresh. With several choices "A, C, mine" is split at the
          // separator, which marks A and C; "mine" matches no option here.
          const isChosen = isAnswered ? chosen(label, answers, multi_select) : ticked.includes(label)
          // Undefined leaves the attribute out, so that it never points to a description that is
          // not drawn.
          const describedBy = description ? `${id}-${place}` : undefined
          return (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: two options may have the same words
              key={place}
              type="button"
              role={roles.option}
              aria-checked={isChosen}
              aria-label={label}
              aria-describedby={describedBy}
              disabled={isInert}
              className={classes(styles.option, isChosen && styles.chosen)}
              onClick={() => choose(label)}
            >
              <span className={classes(styles.mark, !multi_select && styles.round)}>
                {isChosen && <Check size={12} strokeWidth={2.5} />}
              </span>
              <span className={styles.words}>
                <strong>{label}</strong>
                {description && <small id={describedBy}>{description}</small>}
              </span>
            </button>
          )
        })}
      </div>
      {!isAnswered && (multi_select || allow_custom) && (
        <form className={styles.footer} onSubmit={submit}>
          {allow_custom && (
            <div className={styles.own}>
              <TextField
                label="Your own answer"
                quietLabel
                placeholder={custom_placeholder ?? 'Something else…'}
                maxLength={MAX_ANSWER_LENGTH}
                disabled={disabled}
                value={own}
                onChange={event => setOwn(event.target.value)}
              />
              <PlainIconButton type="submit" label="Send your answer" icon={ArrowUp} disabled={!canSend} />
            </div>
          )}
          {multi_select && (
            <Button type="submit" variant="primary" disabled={!canSend}>
              {`Send answer${ticked.length > 1 ? ` (${ticked.length})` : ''}`}
            </Button>
          )}
        </form>
      )}
    </section>
  )
}
