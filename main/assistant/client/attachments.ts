import { createHash, randomUUID, timingSafeEqual } from 'node:crypto'
import {
  ATTACHMENT_ID,
  MAX_ATTACHMENT_BYTES,
  normalizeVynAiAttachment,
  type VynAiAttachment,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { COULD_NOT_COMPLETE, unwrap } from './refusals.ts'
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

const TIMEOUT = 120_000

/** The digest is written in hexadecimal digits. */
export const hasDigest = (content: Uint8Array, sha256: string): boolean => {
  const digest = createHash('sha256').update(content).digest()
  return /^[0-9a-f]{64}$/i.test(sha256) && timingSafeEqual(digest, Buffer.from(sha256, 'hex'))
}

/** Files on their way to the assistant and back. */
export const attachmentMethods = (transport: AssistantTransport) => ({
  uploadAttachment(
    session: DesktopSession,
    { name, mimeType, content }: VynAiUploadInput,
    key: string = randomUUID(),
  ): Promise<VynAiAttachment> {
    return transport.reporting('attachment upload failed', async () => {
      if (content.length > MAX_ATTACHMENT_BYTES) return refuse(COULD_NOT_COMPLETE)
      const body = new FormData()
      body.set('file', new Blob([content], { type: mimeType }), name)
      const answer = await transport.exchange(session, 'POST', '/attachments', { body, key, timeout: TIMEOUT })
      const data = fields(unwrap(answer.json()))
      return normalizeVynAiAttachment(data.attachment ?? data) ?? refuse('Vyn returned invalid attachment details.')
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
      if (bytes.length === 0 || (size > 0 && bytes.length !== size))
        return refuse('The downloaded attachment did not match its expected size.')
      if (sha256 !== '' && !hasDigest(bytes, sha256))
        return refuse('The downloaded attachment failed its integrity check.')
      const mimeType = headers.get('content-type')?.split(';')[0]?.trim().toLowerCase()
      return { content: bytes, mimeType: mimeType || 'application/octet-stream' }
    })
  },
})
