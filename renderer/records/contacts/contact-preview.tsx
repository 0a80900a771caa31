import { Mail, MapPin, Phone, Users } from 'lucide-react'
import { initialsFrom } from '../../shell/index.ts'
import styles from './contact-composer.module.css'
import type { ContactDraft } from './contact-form.ts'

/** What is being written, as it will look. */
export const ContactPreview = ({ form }: { form: ContactDraft }) => {
  const { kind, name, displayName, group, email, mobile, city, country } = form
  // The address needs a country: city and country give 'Lyon, France', a country stands alone, but
  // a city without one still reads 'No billing address'. `as const` keeps each entry an icon and
  // text pair.
  const facts = [
    [Users, group || `Default ${kind} group`],
    [Mail, email || 'No email address'],
    [Phone, mobile || 'No mobile number'],
    [MapPin, (city && country && `${city}, ${country}`) || country || 'No billing address'],
  ] as const
  // Names the section for screen readers and is also its visible line.
  const caption = kind === 'customer' ? 'Customer preview' : 'Supplier preview'
  return (
    <section aria-label={caption} className={styles.preview}>
      <div className={styles.who}>
        <span className={styles.initials} aria-hidden="true">
          {initialsFrom(displayName, kind === 'customer' ? 'CU' : 'SU')}
        </span>
        <div>
          <p>{caption}</p>
          <h3>{displayName || name || `New ${kind}`}</h3>
        </div>
      </div>
      <ul className={styles.facts}>
        {facts.map(([Icon, text], place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: each fact has its place
          <li key={place}>
            <Icon />
            <span>{text}</span>
          </li>
        ))}
      </ul>
      <p className={styles.note}>Saved directly to Orvanta</p>
    </section>
  )
}
