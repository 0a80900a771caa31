/*
 * Answers the requests to attach a file and to save an attachment. Both remember the session at
 * the start, let the user choose in a dialog, and then compare that session with the active one
 * before and after the transfer. An upload reads and checks the file before anything is sent; a
 * download writes only once the content is there and the user is still the same. A closed dialog
 * is no failure: it gives null for an upload and false for a download.
 */
import { lstat, readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import {
  fileExtension,
  isBlockedFileName,
  MAX_ATTACHMENT_BYTES,
  normalizeVynAiAttachment,
  type VynAiAttachment,
} from '../../../shared/assistant/index.ts'
import { documentMimeTypes, mimeTypeOf } from '../../../shared/file-types.ts'
import { safeFileName, unread, writeChosenFile } from '../../core/index.ts'
import { type DesktopSession, hasSameOutputIdentity } from '../../identity/index.ts'
import type { VynAiUploadInput } from '../client/attachments.ts'
import { fail } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const filters = [
  { name: 'Documents and business files', extensions: Object.keys(documentMimeTypes) },
  { name: 'All files', extensions: ['*'] },
]

const readChosenFile = async (path: string): Promise<VynAiUploadInput> => {
  // Judged by the name alone, before the file is touched.
  if (isBlockedFileName(path)) return fail('That attachment type is not permitted for security reasons.')
  // The entry itself: a link could lead to a file that nobody has chosen.
  const found = await lstat(path)
  if (!found.isFile() || found.size < 1 || found.size > MAX_ATTACHMENT_BYTES)
    return fail('Choose one regular file no larger than 25 MB.')
  const content = new Uint8Array(await readFile(path))
  // The size was checked on the entry, not on what was read. A file of 4 bytes that has grown to 6
  // meanwhile is refused here, so the limit holds for the content too.
  if (content.length !== found.size)
    return fail('The selected file changed while Orvanta was reading it. Choose it again.')
  return { name: basename(path), mimeType: mimeTypeOf(path), content }
}

const readSavedAttachment = (value: unknown): VynAiAttachment => {
  const attachment = normalizeVynAiAttachment(value)
  // Without a checksum there would be nothing to hold the downloaded content against, so it is
  // required before a dialog opens.
  return attachment?.sha256 ? attachment : fail('That attachment is missing its integrity details.')
}

/** Files that the user gives to the assistant, and takes from it. */
export const registerAttachments = (services: AssistantRequestServices): void => {
  const { requests, broker, vynAi, dialogs, liveWindow } = services
  const calls = new AssistantCalls(services)
  /** Dialogs and transfers take their time; the file must not go to the next user. */
  const assertStill = (session: DesktopSession, what: 'upload' | 'download') => {
    // Read at each check, as the broker's session can change during any wait. Signed out counts as
    // changed.
    const { active } = broker
    if (!active || !hasSameOutputIdentity(session, active))
      fail(`The attachment ${what} was canceled because your session changed.`)
  }

  requests.handle('vynAiSelectAttachment', unread, async value => {
    if (value !== undefined) return fail('This attachment request is not supported.')
    // Hands back the session itself, to be compared with later ones.
    const session = await calls.read(async current => current)
    const paths = await dialogs.openFiles({ title: 'Attach a file to Vyn AI', filters }, liveWindow() ?? undefined)
    const [path, ...others] = paths ?? []
    // Several files count as none chosen, so one request never attaches more than one.
    if (!path || others.length > 0) return null
    const file = await readChosenFile(path)
    assertStill(session, 'upload')
    const attachment = await calls.read(current => vynAi.uploadAttachment(current, file))
    // The file has been sent by now; this keeps the answer from a user who signed in meanwhile.
    assertStill(session, 'upload')
    return attachment
  })

  requests.handle('vynAiDownloadAttachment', readSavedAttachment, async attachment => {
    const session = await calls.read(async current => current)
    const suggested = safeFileName(attachment.name, { otherwise: 'vyn-ai-attachment' })
    // '.pdf' becomes 'pdf', as dialogs want it. A name without an extension gives an empty string,
    // and then no filter.
    const extension = fileExtension(suggested).slice(1)
    const path = await dialogs.saveFile(
      {
        title: 'Save Vyn AI attachment',
        suggested,
        filters: extension === '' ? [] : [{ name: 'Attachment', extensions: [extension] }],
      },
      liveWindow() ?? undefined,
    )
    if (!path) return false
    assertStill(session, 'download')
    const { content } = await calls.read(current => vynAi.downloadAttachment(current, attachment))
    // Checked once more, since the download took time: nothing has been written yet, so a changed
    // user leaves the chosen file as it was.
    assertStill(session, 'download')
    // Personal makes the file readable for its owner alone, also where it replaces one that was
    // open to others.
    await writeChosenFile(path, content, { personal: true })
    return true
  })
}
