import { memo } from 'react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { classes } from '../../kit/index.ts'
import { ReferenceChips } from '../chips.tsx'
import { CopyAction } from './copy-action.tsx'
import { MessageAttachments } from './message-attachments.tsx'
import { messageTime } from './message-times.ts'
import styles from './rows.module.css'

/** What the user wrote, as it was written. */
export const OwnerRow = memo(({ message }: { message: VynAiMessage }) => {
  const { body, attachments, references, created_at, superseded_at } = message
  const time = messageTime(created_at)
  return (
    <article className={classes(styles.owner, superseded_at && styles.superseded)}>
      <div className={styles.bubble}>
        {body && <p>{body}</p>}
        {attachments && <MessageAttachments attachments={attachments} />}
        {references && <ReferenceChips label="Referenced files and folders" references={references} />}
      </div>
      <footer className={styles.below}>
        {time && <time dateTime={created_at ?? undefined}>{time}</time>}
        {time && body && ' · '}
        {body && <CopyAction plain message={message} />}
      </footer>
    </article>
  )
})
