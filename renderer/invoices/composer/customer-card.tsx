/*
 * Lets the user search for a customer and choose one, then shows the chosen one below the field.
 * The customer and the search text are held by the parent and changed through its callbacks; only
 * whether the list is open is kept here. The field shows the chosen name if there is one and the
 * search text otherwise, so typing, picking and clearing each set both.
 */
import { Mail, Phone, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { soughtInInvoices } from '../../../shared/requests/invoices.ts'
import { ComposerSection, cells, PlainIconButton, SearchChoices } from '../../kit/index.ts'
import { initialFrom } from '../../shell/index.ts'
import styles from './customer-card.module.css'
import type { InvoiceCustomer } from './invoice-form.ts'

/**
 * The display name may be empty; then the key, by which the list also tells customers apart,
 * stands in.
 */
const nameOf = ({ customer_name, name }: InvoiceCustomer) => customer_name || name

/** Who gets the invoice. On a saved draft that is fixed. */
export const CustomerCard = ({
  customer,
  fixed,
  customers,
  search,
  waiting,
  namesOnly,
  onSearch,
  onChange,
}: {
  customer: InvoiceCustomer | null
  /**
   * Locks the field, leaves it without the initial focus and takes away the button that clears the
   * customer.
   */
  fixed: boolean
  customers: readonly InvoiceCustomer[]
  search: string
  /** The customers were found for another text than the one in the field. */
  waiting: boolean
  /** Nothing is known of their addresses and numbers, which isn't to say that they have none. */
  namesOnly: boolean
  onSearch: (text: string) => void
  onChange: (customer: InvoiceCustomer | null) => void
}) => {
  // Not enough by itself to show the list: a chosen customer keeps it closed.
  const [open, setOpen] = useState(false)
  const field = useRef<HTMLInputElement>(null)

  const changeCustomer = () => {
    onChange(null)
    onSearch('')
    setOpen(true)
    // The clicked button disappears along with the customer, so the focus has to be moved or it
    // would be lost.
    field.current?.focus()
  }

  return (
    <ComposerSection title="Customer details" text="Select the customer receiving this invoice.">
      <SearchChoices
        ref={field}
        label="Select customer"
        placeholder="Search customers by name, email or phone"
        text={customer ? nameOf(customer) : search}
        limits={soughtInInvoices}
        disabled={fixed}
        autoFocus={!fixed}
        end={customer && !fixed && <PlainIconButton label="Change customer" icon={X} onClick={changeCustomer} />}
        open={open && !customer}
        items={customers}
        keyOf={({ name }) => name}
        row={one => ({
          mark: initialFrom(nameOf(one)),
          title: nameOf(one),
          detail: [one.email_id, one.mobile_no, one.name].filter(Boolean).join(' · '),
        })}
        emptyText="No matching customers found."
        waiting={waiting}
        onText={text => {
          // Typing over a chosen name gives the customer up. If it were kept, its name would go on
          // covering the typed text, and the invoice would still be for somebody the user is
          // replacing.
          onChange(null)
          onSearch(text)
          setOpen(true)
        }}
        onOpen={() => customer || setOpen(true)}
        onClose={() => setOpen(false)}
        onPick={chosen => {
          onChange(chosen)
          // The text that led to the choice is now hidden behind the name; emptied, it no longer
          // narrows the parent's search.
          onSearch('')
          setOpen(false)
        }}
      />
      {customer && (
        <div className={styles.chosen}>
          <span className={styles.who}>
            <span className={cells.avatar} aria-hidden="true">
              {initialFrom(nameOf(customer))}
            </span>
            <span className={cells.stacked}>
              <strong>{nameOf(customer)}</strong>
              <small>{customer.name}</small>
            </span>
          </span>
          {!namesOnly && (
            <>
              <span className={styles.fact}>
                <Mail />
                {customer.email_id || 'No email address'}
              </span>
              <span className={styles.fact}>
                <Phone />
                {customer.mobile_no || 'No phone number'}
              </span>
            </>
          )}
        </div>
      )}
    </ComposerSection>
  )
}
