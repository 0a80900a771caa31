import { ArrowUp, AtSign, Paperclip } from 'lucide-react'
import type { RefObject } from 'react'
import { MAX_MESSAGE_ATTACHMENTS } from '../../../shared/assistant/index.ts'
import { IconButton } from '../../kit/index.ts'
import { useFilesAccess } from '../../shell/index.ts'
import { useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { attachFile } from './attach-file.ts'
import styles from './composer.module.css'

type Field = RefObject<HTMLTextAreaElement | null>

/** Begins a mention where the caret is. */
export const MentionButton = ({ field }: { field: Field }) => {
  const { get, change } = useConversation()
  const { enabled, reason } = useFilesAccess()
  const isLoading = useConversationState(state => state.settingsLoading)
  const sending = useTurn(turn => turn.sending)
  if (!enabled && !reason) return null

  const insert = () => {
    const { draft } = get()
    const caret = field.current?.selectionStart ?? draft.length
    const before = draft.slice(0, caret)
    const trigger = before === '' || /\s$/.test(before) ? '@' : ' @'
    change({ draft: before + trigger + draft.slice(caret), pendingCaret: caret + trigger.length })
  }
  return (
    <IconButton
      label={enabled ? 'Reference a file or folder' : 'File references are not available'}
      tooltip={enabled ? 'Reference a file (@) or a folder (@@)' : reason}
      icon={AtSign}
      disabled={!enabled || isLoading || sending}
      // The text keeps the focus, and with it the caret.
      onMouseDown={event => event.preventDefault()}
      onClick={insert}
    />
  )
}

export const AttachButton = () => {
  const conversation = useConversation()
  const uploading = useConversationState(state => state.uploadingAttachment)
  const isFull = useConversationState(state => state.pendingAttachments.length >= MAX_MESSAGE_ATTACHMENTS)
  const sending = useTurn(turn => turn.sending)
  return (
    <IconButton
      label="Attach a file"
      tooltip="Attach a file (up to 25 MB)"
      icon={Paperclip}
      busy={uploading}
      disabled={sending || uploading || isFull}
      onClick={() => void attachFile(conversation)}
    />
  )
}

export const SendButton = ({ field }: { field: Field }) => {
  const { send } = useConversation()
  const isReady = useConversationState(
    ({ draft, pendingAttachments, uploadingAttachment, settingsLoading, chatLoading }) =>
      (draft.trim() !== '' || pendingAttachments.length > 0) &&
      !(uploadingAttachment || settingsLoading || chatLoading),
  )
  const sending = useTurn(turn => turn.sending)
  const stopping = useTurn(turn => turn.stopping)
  const working = useTurn(turn => turn.working)
  const submit = () => {
    // The button is about to be disabled.
    field.current?.focus()
    void send()
  }
  return (
    <IconButton
      label="Send"
      tooltip={working ? 'Queue this message' : 'Send message'}
      icon={ArrowUp}
      busy={sending}
      disabled={!isReady || sending || stopping}
      className={styles.send}
      onClick={submit}
    />
  )
}
