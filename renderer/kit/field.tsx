import { Checkbox } from '@base-ui/react/checkbox'
import { Select } from '@base-ui/react/select'
import { Check, ChevronDown, CircleAlert, type LucideIcon } from 'lucide-react'
import { type InputHTMLAttributes, type ReactNode, type Ref, type TextareaHTMLAttributes, useId } from 'react'
import type { TextLimits } from '../../shared/requests/shapes.ts'
import { classes } from './classes.ts'
import { tellCutText } from './cut-text.ts'
import styles from './field.module.css'
import { useFitting } from './fitting.ts'
import { keepSelectAll } from './select-all.ts'

export interface Labelled {
  label: ReactNode
  /** Hides the label from view, not from assistive technology. */
  quietLabel?: boolean
  error?: string | null
  hint?: ReactNode
}

/** Ties a control to its label and to the sentence below it. */
interface Link {
  id: string
  'aria-invalid': true | undefined
  'aria-describedby': string | undefined
}

/** A label above a control, and below it the sentence that says what is wrong. */
export const Field = ({
  label,
  quietLabel,
  error,
  hint,
  children: control,
}: Labelled & { children: (link: Link) => ReactNode }) => {
  const id = useId()
  const note = `${id}-note`
  return (
    <div className={styles.field}>
      <label htmlFor={id} className={quietLabel ? styles.quiet : styles.label}>
        {label}
      </label>
      {control({ id, 'aria-invalid': error ? true : undefined, 'aria-describedby': error || hint ? note : undefined })}
      {error ? (
        <p id={note} className={styles.error}>
          <CircleAlert size={14} />
          {error}
        </p>
      ) : (
        hint && (
          <p id={note} className={styles.hint}>
            {hint}
          </p>
        )
      )}
    </div>
  )
}

interface Limited {
  /** What may be sent of it. Anything else stays out while it is typed or pasted, and a sentence below says so. */
  limits?: TextLimits
}

export interface TextFieldProps extends Labelled, Limited, Omit<InputHTMLAttributes<HTMLInputElement>, 'id'> {
  /** Stands inside the field at its left, as in a search. */
  icon?: LucideIcon
  /** Stands inside the field at its left, such as a currency code. */
  before?: ReactNode
  /** Stands inside the field at its right, such as a unit. */
  unit?: ReactNode
  numeric?: boolean
  ref?: Ref<HTMLInputElement>
}

export const TextField = ({
  label,
  quietLabel,
  error,
  hint,
  icon: Icon,
  before,
  unit,
  numeric = false,
  limits,
  className,
  value,
  onChange,
  ...rest
}: TextFieldProps) => {
  const { note, keepFitting, pasteFitting } = useFitting(limits, value)
  // The browser leaves line breaks out of such a field, and would join the words of two stored lines.
  const oneLine = typeof value === 'string' ? value.replace(/\r\n|[\r\n]/g, ' ') : value
  return (
    <Field {...{ label, quietLabel, error, hint: note || hint }}>
      {link => (
        <span className={classes(styles.control, rest.readOnly && styles.readOnly, error && styles.invalid)}>
          {Icon && <Icon className={styles.icon} />}
          {before && <span className={styles.before}>{before}</span>}
          <input
            {...rest}
            {...link}
            value={oneLine}
            className={classes(styles.input, numeric && styles.numeric, className)}
            onChange={event => {
              keepFitting(event.currentTarget)
              onChange?.(event)
            }}
            onPaste={pasteFitting}
          />
          {unit && <span className={styles.unit}>{unit}</span>}
        </span>
      )}
    </Field>
  )
}

export const TextArea = ({
  label,
  quietLabel,
  error,
  hint,
  limits,
  className,
  onChange,
  ...rest
}: Labelled &
  Limited &
  Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, 'id'> & { ref?: Ref<HTMLTextAreaElement> }) => {
  const { note, keepFitting, pasteFitting } = useFitting(limits, rest.value)
  return (
    <Field {...{ label, quietLabel, error, hint: note || hint }}>
      {link => (
        <textarea
          rows={3}
          {...rest}
          {...link}
          className={classes(styles.control, styles.area, error && styles.invalid, className)}
          onChange={event => {
            keepFitting(event.currentTarget)
            onChange?.(event)
          }}
          onPaste={pasteFitting}
        />
      )}
    </Field>
  )
}

interface Choice<T extends string> {
  value: T
  label: string
  /** Says what is chosen, but can't be. */
  disabled?: boolean
}

/**
 * What a select opens. Other choices make another list: one whose chosen entry goes would choose the first value that the
 * select ever had, and tell that as a change.
 */
export const ChoiceList = <T extends string>({ choices }: { choices: readonly Choice<T>[] }) => (
  <Select.Portal>
    <Select.Positioner
      key={choices.map(({ value }) => value).join('\n')}
      align="start"
      sideOffset={4}
      collisionPadding={8}
      alignItemWithTrigger={false}
      className={styles.place}
    >
      <Select.Popup onKeyDown={keepSelectAll} className={styles.choices}>
        {choices.map(choice => (
          <Select.Item
            key={choice.value}
            value={choice.value}
            disabled={choice.disabled}
            className={classes(styles.choice, choice.disabled && styles.off)}
          >
            <Select.ItemText>{choice.label}</Select.ItemText>
            <Select.ItemIndicator>
              <Check />
            </Select.ItemIndicator>
          </Select.Item>
        ))}
      </Select.Popup>
    </Select.Positioner>
  </Select.Portal>
)

/** One of a known set. */
export const SelectField = <T extends string>({
  value,
  choices,
  disabled,
  autoFocus,
  onChange,
  'aria-label': name,
  ...labelled
}: Labelled & {
  value: T
  choices: readonly Choice<T>[]
  disabled?: boolean
  autoFocus?: boolean
  /** Says more than the label that is seen. */
  'aria-label'?: string
  onChange: (value: T) => void
}) => (
  <Field {...labelled}>
    {link => (
      <Select.Root
        items={choices}
        value={value}
        disabled={disabled}
        onValueChange={chosen => {
          // Another choice may drop what belonged to the one before: the same one is none.
          if (chosen !== null && chosen !== value) onChange(chosen as T)
        }}
      >
        <Select.Trigger
          {...link}
          aria-label={name}
          autoFocus={autoFocus}
          onPointerOver={tellCutText}
          onKeyDown={keepSelectAll}
          className={classes(styles.control, styles.select, labelled.error && styles.invalid)}
        >
          <Select.Value className={styles.chosen} />
          <Select.Icon className={styles.arrow}>
            <ChevronDown />
          </Select.Icon>
        </Select.Trigger>
        <ChoiceList choices={choices} />
      </Select.Root>
    )}
  </Field>
)

export const CheckBox = ({
  checked,
  disabled,
  onChange,
  children,
}: {
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
  children: ReactNode
}) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the check box inside is the control
  <label className={classes(styles.check, disabled && styles.off)}>
    <Checkbox.Root checked={checked} disabled={disabled} onCheckedChange={onChange} className={styles.box}>
      <Checkbox.Indicator className={styles.mark}>
        <Check size={12} strokeWidth={2.5} />
      </Checkbox.Indicator>
    </Checkbox.Root>
    <span>{children}</span>
  </label>
)
