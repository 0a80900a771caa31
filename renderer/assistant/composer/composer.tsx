import { File, Folder } from 'lucide-react'
import { memo, type RefObject } from 'react'
import type { VynAiReference } from '../../../shared/assistant/index.ts'
import { fileSize, Notice } from '../../kit/index.ts'
import { Chip, ChipList, ReferenceChips } from '../chips.tsx'
import { PermissionControl } from '../choices/permission-control.tsx'
import { referenceKey, removeMentionText, useConversation, useConversationState } from '../engine/index.ts'
import { useLibraryState } from '../library/use-library.ts'
import { LiveVoicePanel, MicrophoneButton } from '../talking/talking.tsx'
import styles from './composer.module.css'
import { AttachButton, MentionButton, SendButton } from './composer-tools.tsx'
import { EmailHint } from './email-hint.tsx'
import { MessageField } from './message-field.tsx'
import { TurnGuidance } from './turn-guidance.tsx'

/** Where the next message is written, with all that goes along with it. */
export const Composer = memo(({ field }: { field: RefObject<HTMLTextAreaElement | null> }) => (
  <section aria-label="Your message" className={styles.zone}>
    <DraftProject />
    <EmailHint />
    <PageNotice />
    <WhatGoesAlong />
    <LiveVoicePanel />
    <div className={styles.box}>
      <MessageField field={field} />
      <div className={styles.tools}>
        <MentionButton field={field} />
        <AttachButton />
        <MicrophoneButton />
        <span className={styles.actions}>
          <PermissionControl />
          <SendButton field={field} />
        </span>
      </div>
    </div>
    <TurnGuidance />
  </section>
))

/** Where a new chat will be filed. */
const DraftProject = () => {
  const { change } = useConversation()
  const id = useConversationState(({ chatId, draftProjectId }) => (chatId === null ? draftProjectId : null))
  const name = useLibraryState(({ projects }) => projects.find(project => project.id === id)?.name)
  return (
    name !== undefined && (
      <Notice
        tone="neutral"
        icon={Folder}
        dismissLabel="Start outside the project"
        onDismiss={() => change({ draftProjectId: null })}
      >
        This chat will be filed in <strong>{name}</strong>
      </Notice>
    )
  )
}

/** What went wrong last, wherever on the page. */
const PageNotice = () => {
  const { change } = useConversation()
  const error = useConversationState(state => state.error)
  return (
    error && (
      <Notice tone="danger" dismissLabel="Dismiss notice" onDismiss={() => change({ error: '' })}>
        {error}
      </Notice>
    )
  )
}

const WhatGoesAlong = () => {
  const { get, change } = useConversation()
  const references = useConversationState(state => state.references)
  const attachments = useConversationState(state => state.pendingAttachments)
  // The button that was pressed goes with its chip: writing goes on.
  const removeReference = (reference: VynAiReference) => {
    const draft = removeMentionText(get().draft, reference, references)
    change({
      references: references.filter(held => referenceKey(held) !== referenceKey(reference)),
      draft,
      pendingCaret: draft.length,
    })
  }
  return (
    <>
      {references.length > 0 && (
        <ReferenceChips
          label="Files and folders referenced in this message"
          references={references}
          onRemove={removeReference}
        />
      )}
      {attachments.length > 0 && (
        <ChipList label="Files ready to send">
          {attachments.map(({ id, name, size }) => (
            <Chip
              key={id}
              icon={File}
              name={name}
              detail={fileSize(size)}
              onRemove={() =>
                change({
                  pendingAttachments: attachments.filter(file => file.id !== id),
                  pendingCaret: get().draft.length,
                })
              }
            />
          ))}
        </ChipList>
      )}
    </>
  )
}
