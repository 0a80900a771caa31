/*
 * Draws the side list of automations, with the way back to the chat, a refresh button and the
 * entries themselves. It keeps no state: what it shows comes from `state`, and clicks go to
 * `review`, which selects an entry, refreshes or tries the list again. The new state then has to
 * come back through the props.
 */
import { ArrowLeft, ChevronRight, MessageSquare, RefreshCw } from 'lucide-react'
import { Button, buttonLook, classes, IconButton, Notice, PageTitle, Tooltip } from '../kit/index.ts'
import { Link } from '../shell/index.ts'
import styles from './automation-list.module.css'
import { customizationDateLabel, entryTone, sentence } from './labels.ts'
import { Loading } from './parts.tsx'
import type { AutomationReview, ReviewState } from './review.ts'

/**
 * Loading comes before everything else in the list's place. The hint that there are no drafts
 * needs an empty list and no error, since a list that could not be read is not known to be empty.
 * The error stands below on its own, so entries already there stay visible beside it.
 */
export const AutomationList = ({ review, state }: { review: AutomationReview; state: ReviewState }) => {
  // `loadingList` replaces the entries, while `refreshing` only makes the button busy and locks it
  // against a second click.
  const { customizations, selectedId, loadingList, refreshing, listError } = state
  return (
    <aside className={styles.list} aria-label="Vyn AI automations">
      <header>
        <Tooltip text="Back to Vyn AI chat">
          <Link to="/vyn-ai" aria-label="Back to Vyn AI chat" className={styles.back}>
            <ArrowLeft />
          </Link>
        </Tooltip>
        <div>
          <PageTitle>Automations</PageTitle>
          <p>Drafts and deployed rules</p>
        </div>
      </header>
      <div className={styles.tools}>
        <Link to="/vyn-ai" className={classes(buttonLook, styles.chat)}>
          <MessageSquare />
          Chat with Vyn AI
        </Link>
        <IconButton
          kind="bordered"
          label="Refresh automations"
          icon={RefreshCw}
          busy={refreshing}
          disabled={refreshing}
          onClick={() => void review.refreshSelected(true)}
        />
      </div>
      <h3>Your latest customizations</h3>
      {loadingList ? (
        <Loading>Loading automations…</Loading>
      ) : customizations.length === 0 ? (
        !listError && (
          <p className={styles.none}>
            No customization drafts yet.
            <br />
            Ask Vyn AI to create an automation.
          </p>
        )
      ) : (
        <ul>
          {customizations.map(({ id, title, state: stands, updated_at }) => (
            <li key={id}>
              <button type="button" aria-current={id === selectedId || undefined} onClick={() => review.select(id)}>
                <strong>{title}</strong>
                <i className={classes(styles.dot, styles[entryTone(stands)])} />
                <ChevronRight />
                <small>
                  {sentence(stands)} · <span className={styles.time}>{customizationDateLabel(updated_at)}</span>
                </small>
              </button>
            </li>
          ))}
        </ul>
      )}
      {listError && (
        <Notice
          tone="danger"
          action={
            <Button variant="text" size="small" onClick={() => review.retryList()}>
              Retry
            </Button>
          }
        >
          {listError}
        </Notice>
      )}
    </aside>
  )
}
