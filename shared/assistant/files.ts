// Files that the assistant has, in messages and in projects.

import { positiveId, UUID_PATTERN, z } from '../checks.ts'
import {
  accept,
  count,
  type Described,
  dateOrNull,
  later,
  optional,
  record,
  text,
  withoutControlCharacters,
} from './fields.ts'
import { MAX_ATTACHMENT_BYTES } from './limits.ts'

export const ATTACHMENT_ID = UUID_PATTERN
/** It stands in addresses, where dots alone would lead elsewhere. */
export const PROJECT_FILE_ID = /^(?!\.{1,2}$)[A-Za-z0-9._:-]{1,80}$/

const name = later(() => z.string().max(190).overwrite(withoutControlCharacters).trim().min(1))
/**
 * A missing or malformed type never refuses a file: 'Text/Plain ' becomes 'text/plain', while
 * 'text' has no slash and falls back.
 */
const mediaType = later(() =>
  z
    .string()
    .max(160)
    .trim()
    .toLowerCase()
    .regex(/^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/)
    .catch('application/octet-stream'),
)

const attachment = later(() =>
  record({
    id: z.string().regex(ATTACHMENT_ID),
    name: name(),
    mime_type: mediaType(),
    size: count.min(1).max(MAX_ATTACHMENT_BYTES),
    sha256: optional(
      z
        .string()
        .toLowerCase()
        .regex(/^[0-9a-f]{64}$/),
    ),
    download_url: optional(text(2_048)),
  }),
)

/**
 * A number such as 17 becomes '17', then meets the same pattern as an id sent as text; 0 fails
 * both branches. Unlike an attachment, the file may be empty.
 */
const projectFile = later(() =>
  z.object({
    id: z.union([positiveId.transform(String), z.string()]).pipe(z.string().regex(PROJECT_FILE_ID)),
    name: name(),
    size: count.max(MAX_ATTACHMENT_BYTES),
    mime_type: mediaType(),
    created_at: dateOrNull,
  }),
)

export type VynAiAttachment = Described<typeof attachment>
export type VynAiProjectFile = Described<typeof projectFile>

export const normalizeVynAiAttachment = (value: unknown): VynAiAttachment | null => accept(attachment(), value)
export const normalizeProjectFile = (value: unknown): VynAiProjectFile | null => accept(projectFile(), value)
