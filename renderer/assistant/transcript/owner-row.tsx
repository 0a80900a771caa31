/*
 * Draws a message of the user: its text, files and references in a bubble, the time and the copy
 * action below. If activity was recorded without a reply to carry it, it follows at the end. The
 * row is memoized and takes its data from props, while the parts that follow the running turn
 * subscribe to the state by themselves.
 */
import { memo } from 'react'
import type { VynAiActivitySnapshot, VynAiMessage } from '../../../shared/assistant/index.ts'
import { classes, clockLabel, endlessWordLook } from '../../kit/index.ts'
import { VynAiActivity } from '../activity/activity.tsx'
import { ReferenceChips } from '../chips.tsx'
import { useConversationState, useTurn } from '../engine/index.ts'
import { statusOfChat } from '../page/open-chat.ts'
import { MessageNote } from '../reading/message-note.tsx'
import { CopyAction } from './copy-action.tsx'
import { MessageAttachments } from './message-attachments.tsx'
import styles from './rows.module.css'

interface OwnerRowProps {
  message: VynAiMessage
  /** What the assistant did for it without a reply that would show it. */
  activity: VynAiActivitySnapshot | undefined
}

/**
 * Apart from the row so that a change of the turn or the chat's status doesn't draw the message
 * anew. Only the message of the current turn gets the chat's status; an older one passes
 * undefined, or its steps would seem to share in what happens now.
 */
const OwnerActivity = ({ id, snapshot }: { id: number; snapshot: VynAiActivitySnapshot }) => {
  const isCurrent = useTurn(({ ownerMessage }) => ownerMessage?.id === id)
  const chatStatus = useConversationState(statusOfChat)
  return (
    <aside aria-label="Vyn AI recorded activity" className={styles.recorded}>
      <VynAiActivity snapshot={snapshot} turnStatus={isCurrent ? chatStatus : undefined} />
    </aside>
  )
}

/** What the user wrote, as it was written. */
export const OwnerRow = memo(({ message, activity }: OwnerRowProps) => {
  // The text may be empty when only files or references were sent. Then the paragraph, the copy
  // action and the dot between time and action are left out.
  const { id, body, attachments, references, created_at, superseded_at } = message
  const time = clockLabel(created_at)
  return (
    <article className={classes(styles.owner, superseded_at && styles.superseded)}>
      <div className={styles.bubble}>
        <MessageNote message={message} kind="owner">
          {body && (
            <p dir="auto" style={endlessWordLook(body)}>
              {body}
            </p>
          )}
        </MessageNote>
        {attachments && <MessageAttachments attachments={attachments} />}
        {references && <ReferenceChips label="Referenced files and folders" references={references} />}
      </div>
      <footer className={styles.below}>
        {time && <time dateTime={created_at ?? undefined}>{time}</time>}
        {time && body && ' · '}
        {body && <CopyAction plain message={message} />}
      </footer>
      {activity && <OwnerActivity id={id} snapshot={activity} />}
    </article>
  )
})
