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

interface CardProps {
  form: ContactDraft
  isNew: boolean
  options: BusinessContactOptions
  rights: ContactRights
  onChange: (field: ContactField, value: string) => void
}

/** What the fields of a card have in common. */
const fieldsOf = ({ form, rights: { may }, onChange }: CardProps) => ({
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
    onChange: (value: string) => onChange(field, value),
  }),
})

export const IdentityCard = (props: CardProps) => {
  const { form, isNew, options } = props
  const { text, choice } = fieldsOf(props)
  const isCustomer = form.kind === 'customer'
  const Kind = isCustomer ? 'Customer' : 'Supplier'
  const usual = isNew ? 'Use workspace default' : 'Keep value'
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
        <TextField type="email" label="Email address" placeholder="accounts@example.com" {...text('email')} />
        <TextField type="tel" label="Mobile number" placeholder="+[country code] phone number" {...text('mobile')} />
      </div>
    </ComposerSection>
  )
}

export const AddressCard = (props: CardProps) => {
  const { form, options } = props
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
      <TextField label="Street address" placeholder="Street, building or plot" {...text('addressLine1')} />
      <TextField label="Address line 2" placeholder="Suite, floor or landmark" {...text('addressLine2')} />
      <div className={styles.row}>
        <TextField label="City" placeholder="City or town" {...text('city')} />
        <TextField label="State / region" placeholder="State or region" {...text('state')} />
        <TextField label="Postal code" {...text('postalCode')} />
        <SelectField label="Country" {...choice('country', options.countries, 'Select country')} />
      </div>
    </ComposerSection>
  )
}
