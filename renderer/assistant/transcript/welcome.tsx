import { useConversationState } from '../engine/index.ts'
import { useBusinessName, useFirstName } from '../page/account-words.ts'
import { greeting } from '../page/page-words.ts'
import { VynMark } from '../page/vyn-mark.tsx'
import styles from './welcome.module.css'

/** What an empty conversation begins with. */
export const VynAiWelcome = () => {
  const business = useBusinessName()
  const firstName = useFirstName()
  const now = useConversationState(state => state.now)
  return (
    <div className={styles.welcome}>
      <VynMark large />
      <p className={styles.greeting}>{greeting(new Date(now), firstName || business)}</p>
      <h2>How can I help {business} today?</h2>
      <p>
        Vyn AI works from {business}’s own records and advises you the way your accountant, auditor, business
        administrator and development expert would — within the permissions you already hold.
      </p>
    </div>
  )
}
