import { MAX_MESSAGE_ATTACHMENTS } from '../../../shared/assistant/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { messageOf } from '../../kit/index.ts'
import { type Conversation, sendKeyOf } from '../engine/index.ts'

/** Lets the user choose a file, which is uploaded and goes along with the next message. */
export const attachFile = async ({ get, change, turn, view }: Conversation): Promise<void> => {
  const service = desktopBridge().vynAi
  const { uploadingAttachment, pendingAttachments } = get()
  const [begun, chat] = [view(), sendKeyOf(get())]
  const isFull = pendingAttachments.length >= MAX_MESSAGE_ATTACHMENTS
  if (uploadingAttachment || isFull || turn().sending) return
  change({ uploadingAttachment: true, error: '' })
  try {
    const file = await service.selectAttachment()
    const { pendingAttachments: pending } = get()
    // In another conversation the file isn't wanted. A suggested question may have opened the new chat's own.
    const isWanted = view() === begun || sendKeyOf(get()) === chat
    if (file && isWanted && !pending.some(({ id }) => id === file.id))
      change({ pendingAttachments: [...pending, file].slice(0, MAX_MESSAGE_ATTACHMENTS) })
  } catch (failure) {
    change({ error: messageOf(failure, 'That file could not be attached.') })
  } finally {
    change({ uploadingAttachment: false })
  }
}
