/*
 * Lists what is known of a failed turn and offers the one step that may help: a link to the
 * approvals or a request to copy for an administrator. The facts come from the message's
 * `failure`, their names and the words for its category from TURN_TEXTS. On mount the section
 * brings itself into view.
 */
import { useEffect, useRef } from 'react'
import type { VynAiMessage, VynAiMessageFailure } from '../../../shared/assistant/index.ts'
import { Button } from '../../kit/index.ts'
import { Link } from '../../shell/index.ts'
import { TURN_TEXTS, useConversation, useConversationState } from '../engine/index.ts'
import styles from './failure-details.module.css'

const { details: terms, categories } = TURN_TEXTS.blockedReply

/** The step at which a turn failed, and what is known of it. */
export const FailureDetails = ({ message, failure }: { message: VynAiMessage; failure: VynAiMessageFailure }) => {
  const { copyAdminRequest } = useConversation()
  const isCopied = useConversationState(state => state.copiedMessage === message.id)
  const section = useRef<HTMLElement>(null)
  // They may have been asked for from below the transcript, wherever it stands.
  useEffect(() => {
    // With `nearest` the page doesn't move if the section is already in full view.
    section.current?.scrollIntoView({ block: 'nearest' })
  }, [])
  const { step_label, category, native_message, documents, confirmed_state, attempt, next_action } = failure
  // Pairs of name and value in the order shown. Falsy values are dropped when drawn, so an empty
  // document list, which joins to an empty text, leaves no empty line behind.
  const facts = [
    [terms.step, step_label],
    [terms.category, categories[category]],
    [terms.reason, native_message],
    [terms.documents, documents.map(({ doctype, name }) => `${doctype} ${name}`).join(', ')],
    [terms.confirmed, confirmed_state],
    [terms.attempt, attempt],
  ] as const
  return (
    <section ref={section} aria-label="What blocked this" className={styles.details}>
      <dl>
        {facts.map(
          ([term, fact]) =>
            Boolean(fact) && (
              <div key={term}>
                <dt>{term}</dt>
                <dd>{fact}</dd>
              </div>
            ),
        )}
      </dl>
      {next_action?.kind === 'approval' && <Link to="/native-approvals">{TURN_TEXTS.actions.open_approvals}</Link>}
      {next_action?.kind === 'permission' && (
        <Button size="small" onClick={() => void copyAdminRequest(message)}>
          {isCopied ? 'Copied' : TURN_TEXTS.actions.copy_admin_request}
        </Button>
      )}
    </section>
  )
}
