/*
 * Draws the identity, communication and address cards of the contact form. The cards hold no field
 * values themselves: the draft comes in from the caller, and each change goes back through
 * `onChange` with the field's name. One shared helper turns the draft and the rights into the
 * props of each input, so a field that may not be changed is disabled the same way on each card.
 * The only state kept here is whether the email field has been left.
 */
import { useState } from 'react'
import { isVynAiEmailAddress } from '../../../shared/assistant/index.ts'
import { contactFields } from '../../../shared/requests/contacts.ts'
import { ComposerSection, SelectField, TextField } from '../../kit/index.ts'
import styles from './contact-composer.module.css'
import {
  addressFields,
  type BusinessContactOptions,
  type ContactDraft,
  type ContactField,
  type ContactRights,
  communicationFields,
  optionsWithCurrent,
} from './contact-form.ts'

/**
 * `rights.may` is taken out of its object and also handed straight to `some`, so it has to work
 * without `this` and must not be misled by the index and array that `some` passes after the field.
 */
interface CardProps {
  form: ContactDraft
  isNew: boolean
  options: BusinessContactOptions
  rights: ContactRights
  onChange: (field: ContactField, value: string) => void
}

/** What the fields of a card have in common. */
const fieldsOf = ({ form, rights: { may }, onChange }: CardProps) => ({
  // A field absent from the draft becomes an empty string, so the input has a value from the
  // start. These props are spread last on the inputs: a `value`, `limits`, `disabled` or
  // `onChange` written before them would be overridden.
  text: (field: ContactField) => ({
    value: form[field] ?? '',
    limits: contactFields[field],
    disabled: !may(field),
    onChange: ({ target }: { target: HTMLInputElement }) => onChange(field, target.value),
  }),
  /** `empty` is the choice of none; without it there has to be one. */
  choice: (field: ContactField, options: readonly string[] = [], empty?: string) => ({
    value: form[field] ?? '',
    choices: [
      ...(empty === undefined ? [] : [{ value: '', label: empty }]),
      ...optionsWithCurrent(options, form[field]).map(value => ({ value, label: value })),
    ],
    disabled: !may(field),
    // The select hands over the chosen value itself, not an event as the text field does. Picking
    // the choice of none reports an empty string.
    onChange: (value: string) => onChange(field, value),
  }),
})

/**
 * The kind of contact decides the wording and which lists of types and groups are offered; a
 * territory is asked of customers only.
 */
export const IdentityCard = (props: CardProps) => {
  const { form, isNew, options } = props
  const { text, choice } = fieldsOf(props)
  const isCustomer = form.kind === 'customer'
  const Kind = isCustomer ? 'Customer' : 'Supplier'
  // Labels the empty choice of group and territory. The draft holds the same empty string either
  // way, but it reads as the workspace default for a new contact and as leaving things alone for
  // an existing one. The type gets no such choice.
  const usual = isNew ? 'Use workspace default' : 'Keep value'
  // Follows the chosen type as it changes: a supplier of type "Individual" is asked for "Full
  // name", any other for "Supplier or company name", with " *" added while the contact is new.
  const nameLabel = form.partyType === 'Individual' ? 'Full name' : `${Kind} or company name`
  return (
    <ComposerSection title="Contact identity" text={`Enter the same ${form.kind} details used in Orvanta.`}>
      <TextField
        autoFocus
        label={isNew ? `${nameLabel} *` : nameLabel}
        placeholder={isCustomer ? 'e.g. Acme Retail Limited' : 'e.g. Global Supply Company'}
        {...text('displayName')}
      />
      <div className={styles.row}>
        <SelectField
          label={`${Kind} type`}
          {...choice('partyType', isCustomer ? options.customerTypes : options.supplierTypes)}
        />
        <SelectField
          label={`${Kind} group`}
          {...choice('group', isCustomer ? options.customerGroups : options.supplierGroups, usual)}
        />
        {isCustomer && <SelectField label="Territory" {...choice('territory', options.territories, usual)} />}
        <TextField label="Tax number" placeholder="TIN or tax identifier" {...text('taxId')} />
      </div>
    </ComposerSection>
  )
}

export const CommunicationCard = (props: CardProps) => {
  const { text } = fieldsOf(props)
  // Trimmed for the check only; the draft keeps the text as typed. An address of nothing but
  // spaces counts as empty and brings no error.
  const email = props.form.email?.trim() ?? ''
  /** Nobody is told of a mistake while still typing. */
  const [isWritten, setWritten] = useState(false)
  // Leaving the field turns the error on and coming back turns it off, so somebody who corrects an
  // address isn't told again until they leave it. An empty field is never wrong, since the address
  // is optional here.
  const isWrong = isWritten && email !== '' && !isVynAiEmailAddress(email)
  return (
    <ComposerSection
      title="Communication"
      text={
        communicationFields.some(props.rights.may)
          ? 'Email and mobile details used on invoices and messages.'
          : 'Your permissions do not allow communication details to be changed.'
      }
    >
      <div className={styles.row}>
        <TextField
          type="email"
          label="Email address"
          placeholder="accounts@example.com"
          error={isWrong ? 'This isn’t a whole email address.' : null}
          onFocus={() => setWritten(false)}
          onBlur={() => setWritten(true)}
          {...text('email')}
        />
        <TextField type="tel" label="Mobile number" placeholder="+[country code] phone number" {...text('mobile')} />
      </div>
    </ComposerSection>
  )
}

/** `isIncomplete`: an address was begun that can't be saved like this. */
export const AddressCard = ({ isIncomplete, ...props }: CardProps & { isIncomplete: boolean }) => {
  // `isIncomplete` has been taken out, so what remains is exactly what the shared helper expects.
  const { form, options } = props
  const missing = (field: ContactField, problem: string) =>
    isIncomplete && (form[field] ?? '').trim() === '' ? problem : null
  const { text, choice } = fieldsOf(props)
  return (
    <ComposerSection
      title="Billing address"
      text={
        addressFields.some(props.rights.may)
          ? `Optional address linked to this ${form.kind}.`
          : 'Your permissions do not allow billing addresses to be changed.'
      }
    >
      <TextField
        label="Street address"
        placeholder="Street, building or plot"
        error={missing('addressLine1', 'Enter the street address.')}
        {...text('addressLine1')}
      />
      <TextField label="Address line 2" placeholder="Suite, floor or landmark" {...text('addressLine2')} />
      <div className={styles.row}>
        <TextField
          label="City"
          placeholder="City or town"
          error={missing('city', 'Enter the city.')}
          {...text('city')}
        />
        <TextField label="State / region" placeholder="State or region" {...text('state')} />
        <TextField label="Postal code" {...text('postalCode')} />
        <SelectField
          label="Country"
          error={missing('country', 'Choose the country.')}
          {...choice('country', options.countries, 'Select country')}
        />
      </div>
    </ComposerSection>
  )
}
