/*
 * Lists a message's files as buttons that download them. The conversation state holds the id of
 * the one file being saved, which makes downloads exclusive across all messages: while it is set,
 * each of these buttons is disabled and the file's own one shows a spinner. A failure ends up in
 * the conversation's `error`.
 */
import { Download, File } from 'lucide-react'
import type { VynAiAttachment } from '../../../shared/assistant/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { fileSize, messageOf, Spinner, useFocusKept } from '../../kit/index.ts'
import { type Conversation, useConversation, useConversationState } from '../engine/index.ts'
import styles from './message-attachments.module.css'

/** Where the file goes is asked by the main process. */
const download = async ({ get, change }: Conversation, attachment: VynAiAttachment): Promise<void> => {
  const service = desktopBridge().vynAi
  // A file without its checksum is never asked for. `get()` reads the state at the time of the
  // click, so a second click that comes before the buttons are redrawn as disabled is still turned
  // away.
  if (!attachment.sha256 || get().downloadingAttachment !== null) return
  // Claims the single place before the first await and clears an earlier error.
  change({ downloadingAttachment: attachment.id, error: '' })
  try {
    await service.downloadAttachment(attachment)
  } catch (failure) {
    change({ error: messageOf(failure, 'That attachment could not be downloaded.') })
  } finally {
    // Runs after a failure too; otherwise the download buttons would stay disabled.
    change({ downloadingAttachment: null })
  }
}

export const MessageAttachments = ({ attachments }: { attachments: readonly VynAiAttachment[] }) => {
  const conversation = useConversation()
  const saving = useConversationState(state => state.downloadingAttachment)
  useFocusKept(saving !== null)
  return (
    <div className={styles.attachments}>
      {attachments.map(attachment => {
        const { id, name, size, sha256 } = attachment
        return (
          <button
            key={id}
            type="button"
            title={sha256 ? `Download ${name}` : 'This file is missing its integrity details'}
            disabled={!sha256 || saving !== null}
            className={styles.attachment}
            onClick={() => void download(conversation, attachment)}
          >
            <File />
            <strong>{name}</strong>
            <small>{fileSize(size)}</small>
            {saving === id ? <Spinner /> : sha256 && <Download />}
          </button>
        )
      })}
    </div>
  )
}
