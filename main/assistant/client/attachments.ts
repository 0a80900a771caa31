/*
 * Sends files to the assistant and fetches them back, checking them on the way. An upload
 * fingerprints the file, hands the fingerprint to the transport as the input of a creation, and
 * notes in the shared Uploads which file the new attachment came from. A download gets raw bytes
 * and headers, and hands them on only after the size and, where one is known, the digest agree.
 */
import { createHash, timingSafeEqual } from 'node:crypto'
import {
  ATTACHMENT_ID,
  MAX_ATTACHMENT_BYTES,
  normalizeVynAiAttachment,
  type VynAiAttachment,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import { sha256 as digestOf } from '../../core/index.ts'
import { uploadForm } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { COULD_NOT_COMPLETE } from './refusals.ts'
import { type AssistantTransport, refuse } from './transport.ts'

export interface VynAiUploadInput {
  name: string
  mimeType: string
  content: Uint8Array<ArrayBuffer>
}

export interface VynAiDownloadInput {
  id: string
  /** 0 when it isn't known. */
  size: number
  /** Empty or absent when it isn't known. */
  sha256?: string
}

export interface VynAiDownloadedAttachment {
  content: Uint8Array<ArrayBuffer>
  mimeType: string
}

/** A file that is chosen again becomes another attachment. This tells that it's the same file. */
export class Uploads {
  /** By attachment. */
  readonly fileOf = new Map<string, string>()
  /** The attachment that an unanswered addition to a project has sent, by its key. */
  readonly sentAs = new Map<string, string>()
}

const TIMEOUT = 120_000

/** The digest is written in hexadecimal digits. */
export const hasDigest = (content: Uint8Array, sha256: string): boolean => {
  // The pattern must be tested before the comparison, because timingSafeEqual throws on buffers of
  // unequal length. Exactly 64 hexadecimal digits decode to the 32 bytes of a SHA-256 digest;
  // upper case passes too.
  const digest = createHash('sha256').update(content).digest()
  return /^[0-9a-f]{64}$/i.test(sha256) && timingSafeEqual(digest, Buffer.from(sha256, 'hex'))
}

/** Files on their way to the assistant and back. */
export const attachmentMethods = (transport: AssistantTransport, uploads: Uploads) => ({
  async uploadAttachment(
    session: DesktopSession,
    input: VynAiUploadInput,
    givenKey?: string,
  ): Promise<VynAiAttachment> {
    const { name, mimeType, content } = input
    if (content.length > MAX_ATTACHMENT_BYTES) return refuse(COULD_NOT_COMPLETE)
    // The JSON array keeps the parts apart: name "a" with type "bc" can't give the same
    // fingerprint as name "ab" with type "c".
    const file = digestOf(JSON.stringify([name, mimeType, digestOf(content)]))
    return transport.create(session, '/attachments', {
      input: file,
      // The last argument depends on the key alone, so a repeat with the same key builds its form
      // with the same value.
      write: key => ({ body: uploadForm(input, {}, digestOf(key)), timeout: TIMEOUT }),
      read: answer => {
        // The answer may wrap the attachment or be the attachment itself. It is noted only once it
        // has proved readable.
        const attachment = normalizeVynAiAttachment(fields(answer).attachment ?? answer)
        if (!attachment) return refuse('Vyn returned invalid attachment details.')
        uploads.fileOf.set(attachment.id, file)
        return attachment
      },
      givenKey,
      name: 'attachment upload failed',
    })
  },

  async downloadAttachment(
    session: DesktopSession,
    { id, size, sha256 = '' }: VynAiDownloadInput,
  ): Promise<VynAiDownloadedAttachment> {
    if (!ATTACHMENT_ID.test(id)) return refuse('That attachment is not available.')
    return transport.reporting('attachment download failed', async () => {
      const call = { timeout: TIMEOUT, maximumBytes: MAX_ATTACHMENT_BYTES }
      const { bytes, headers } = await transport.exchange(session, 'GET', `/attachments/${id}/download`, call)
      // An empty body is refused even when the size is unknown. With a size of 10, a body of 9
      // bytes is refused; with 0, any other length passes.
      if (bytes.length === 0 || (size > 0 && bytes.length !== size))
        return refuse('The downloaded attachment did not match its expected size.')
      if (sha256 !== '' && !hasDigest(bytes, sha256))
        return refuse('The downloaded attachment failed its integrity check.')
      // "Text/Plain; charset=utf-8" becomes "text/plain". A header that is there but blank also
      // falls back to the general type, which is why the next line uses || and not ??.
      const mimeType = headers.get('content-type')?.split(';')[0]?.trim().toLowerCase()
      return { content: bytes, mimeType: mimeType || 'application/octet-stream' }
    })
  },
})
