/*
 * Turns an unknown value into a chat message, or into null. The fields common to all roles are
 * read first, and the role, id and replacement date found there decide which of the other fields
 * are read from the raw value. Each of those goes through a normalizer of its own, so a bad part
 * costs only that part and the message remains.
 */
import { beginning, compact, fields, positiveId, unlessEmpty, z } from '../checks.ts'
import { normalizeVynAiActivitySnapshot, type VynAiActivitySnapshot } from './activity.ts'
import { normalizeVynAiDocumentWork, type VynAiDocumentWork } from './document-work.ts'
import { accept, acceptEach, count, type Described, dateOrNull, later } from './fields.ts'
import { normalizeVynAiAttachment, type VynAiAttachment } from './files.ts'
import { normalizeVynAiMessageJob, type VynAiMessageJob } from './jobs.ts'
import { MAX_MESSAGE_ATTACHMENTS } from './limits.ts'
import {
  normalizeVynAiAdmissionNotice,
  normalizeVynAiMessageFailure,
  normalizeVynAiRecoveryNotice,
  type VynAiAdmissionNotice,
  type VynAiMessageFailure,
  type VynAiRecoveryNotice,
} from './notices.ts'
import { normalizeVynAiQuestion, type VynAiQuestion } from './questions.ts'
import { normalizeVynAiReferences, type VynAiReference } from './references.ts'
import { normalizeVynAiSpeech, type VynAiSpeech } from './speech.ts'

const MAX_BODY = 100_000

/**
 * The fallback stands last, so it catches what is no string, what is longer than 40 before
 * trimming, and unknown names alike: all are read as 'vyn'.
 */
const role = later(() =>
  z
    .string()
    .max(40)
    .trim()
    .toLowerCase()
    .transform(name => (name === 'user' ? 'owner' : name))
    .pipe(z.enum(['owner', 'system', 'vyn']))
    .catch('vyn'),
)

/** What the reply is billed with. */
const usage = later(() => z.object({ total_tokens: count, token_unit: z.literal('vyn_ai_tokens') }))

/**
 * A bad id has no fallback and refuses the whole message, while a bad body becomes '' and a bad
 * flag false.
 */
const common = later(() =>
  z.object({
    id: positiveId,
    role: role(),
    body: z.string().catch(''),
    requires_owner_action: z.boolean().catch(false),
    created_at: dateOrNull,
    superseded_at: dateOrNull,
  }),
)

export interface VynAiMessage {
  id: number
  role: Described<typeof role>
  /** A marker of the service from which a turn resumes. Nobody is shown it. */
  internal?: true
  /**
   * Only in a reply, as are `speech`, `usage`, `question`, `job` and `document_work`.
   */
  failure?: VynAiMessageFailure
  /**
   * Only in a system message that isn't internal, as is `recovery`.
   */
  admission?: VynAiAdmissionNotice
  recovery?: VynAiRecoveryNotice
  body: string
  /** The text was longer: its end is missing. */
  body_cut?: true
  requires_owner_action: boolean
  created_at: string | null
  attachments?: VynAiAttachment[]
  references?: VynAiReference[]
  /** Since when another attempt has taken its place. */
  superseded_at?: string
  speech?: VynAiSpeech
  usage?: Described<typeof usage>
  question?: VynAiQuestion
  job?: VynAiMessageJob
  document_work?: VynAiDocumentWork
  activity_snapshot?: VynAiActivitySnapshot
}

/**
 * The steps belong to the turn that an owner's message began. That message passes its own id on to
 * be matched; any other one accepts steps only of a lower id, so message 9 of 'vyn' shows those of
 * 8 but not of 9.
 */
const messageActivity = (value: unknown, { id, role }: Pick<VynAiMessage, 'id' | 'role'>) => {
  if (role === 'owner') return normalizeVynAiActivitySnapshot(value, id)
  const snapshot = normalizeVynAiActivitySnapshot(value)
  return snapshot && snapshot.owner_message_id < id ? snapshot : null
}

/** Null only without an id. What belongs to another role than the message's is not read. */
export const normalizeMessage = (value: unknown): VynAiMessage | null => {
  const found = accept(common(), value)
  if (!found) return null
  // The parsed object holds only the common fields, so the rest must come from the raw value.
  const sent = fields(value)
  const internal = found.role === 'system' && sent.resume !== undefined && sent.resume !== null
  // A field of another role isn't even normalized. Null becomes undefined, so that `compact`
  // leaves the key out.
  const when = <T>(applies: boolean, normalize: (value: unknown) => T | null, field: unknown) =>
    (applies ? normalize(field) : null) ?? undefined
  const isReply = found.role === 'vyn'
  const isNotice = found.role === 'system' && !internal
  // Attachments are checked before they are counted, so bad ones don't use up the limit.
  // `created_at` stays as null, while flags that are false become undefined and disappear.
  return compact<VynAiMessage>({
    id: found.id,
    role: found.role,
    internal: internal || undefined,
    failure: when(isReply, normalizeVynAiMessageFailure, sent.failure),
    admission: when(isNotice, normalizeVynAiAdmissionNotice, sent.admission),
    recovery: when(isNotice, normalizeVynAiRecoveryNotice, sent.recovery),
    body: beginning(found.body, MAX_BODY),
    body_cut: found.body.length > MAX_BODY || undefined,
    requires_owner_action: found.requires_owner_action,
    created_at: found.created_at,
    attachments: unlessEmpty(acceptEach(sent.attachments, normalizeVynAiAttachment).slice(0, MAX_MESSAGE_ATTACHMENTS)),
    references: unlessEmpty(found.role === 'owner' ? normalizeVynAiReferences(sent.references) : []),
    superseded_at: found.superseded_at ?? undefined,
    speech: when(isReply, normalizeVynAiSpeech, sent.speech),
    usage: when(isReply, value => accept(usage(), value), sent.usage),
    question: when(isReply, normalizeVynAiQuestion, sent.question),
    job: when(isReply, normalizeVynAiMessageJob, sent.job),
    document_work: when(isReply && !found.superseded_at, normalizeVynAiDocumentWork, sent.document_work),
    activity_snapshot: messageActivity(sent.activity_snapshot, found) ?? undefined,
  })
}
