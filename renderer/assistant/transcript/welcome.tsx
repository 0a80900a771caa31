/*
 * Greets the user by the time held in the conversation state and offers questions to begin with.
 * The cards are made from the skills in the settings, and a click sends the card's prompt through
 * the conversation. Nothing is kept here: what is sent shows up through the shared state.
 */
import type { VynAiSettings } from '../../../shared/assistant/index.ts'
import { useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { useBusinessName, useFirstName } from '../page/account-words.ts'
import { greeting } from '../page/page-words.ts'
import { VynMark } from '../page/vyn-mark.tsx'
import { suggestionCards } from '../suggestions.ts'
import styles from './welcome.module.css'

/** What an empty conversation begins with. */
export const VynAiWelcome = () => {
  const business = useBusinessName()
  const firstName = useFirstName()
  const now = useConversationState(state => state.now)
  // `||` lets the business stand in for any falsy first name, not just a missing one.
  return (
    <div className={styles.welcome}>
      <VynMark large />
      <p className={styles.greeting}>{greeting(new Date(now), firstName || business)}</p>
      <h2>How can I help {business} today?</h2>
      <p>
        Vyn AI works from {business}’s own records and advises you the way your accountant, auditor, business
        administrator and development expert would — within the permissions you already hold.
      </p>
      <Suggestions />
    </div>
  )
}

/**
 * One shared array, so the selector gives the same reference each time while settings are absent;
 * a new one would look like a change to whatever compares by reference.
 */
const noSkills: VynAiSettings['skills'] = []

const Suggestions = () => {
  const { send } = useConversation()
  const skills = useConversationState(state => state.settings?.skills ?? noSkills)
  const isLoading = useConversationState(state => state.chatLoading || state.settingsLoading)
  const sending = useTurn(turn => turn.sending)
  // Cards stay visible but disabled while the chat or settings load or a message is being sent, so
  // a second click cannot send another prompt meanwhile. The text sent is `prompt`, which the card
  // itself does not show.
  return (
    <section aria-label="Suggested questions" className={styles.suggestions}>
      {suggestionCards(skills).map(({ key, title, blurb, prompt, icon: Icon }) => (
        <button key={key} type="button" disabled={isLoading || sending} onClick={() => void send(prompt)}>
          <Icon size={18} />
          <strong>{title}</strong>
          <span>{blurb}</span>
        </button>
      ))}
    </section>
  )
}
