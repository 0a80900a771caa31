/*
 * Keeps the voice notes of each chat in a folder of its own below one root: a sound file for each
 * message and a JSON index that describes them. A save writes the sound and then the index, inside
 * the exclusive section of that chat's StateFile; reading goes from the index to the sound. Ids
 * arrive unchecked and are tested before they become part of a path. Entries are checked again
 * whenever the index is read, since the file may hold anything by then.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from '../../../shared/checks.ts'
import { fields, parseJson } from '../../../shared/plain-checks.ts'
import { isPositiveId, VOICE_NOTE_MAX_BYTES, type VoiceNote } from '../../../shared/voice.ts'
import { StateFile } from '../../core/index.ts'

const INDEX_FILE = 'index.json'
const MAXIMUM_NOTES = 2000
const MAXIMUM_PEAKS = 200
/**
 * One hour, 3,600,000. A longer duration is lowered to it, not refused.
 */
const MAXIMUM_DURATION_MS = 60 * 60 * 1000
export const MAX_TRANSCRIPT_CHARS = 8000

export type VoiceNoteDraft = Pick<VoiceNote, 'kind' | 'durationMs' | 'peaks' | 'transcript'>

/**
 * One entry of the index. The object is loose, so keys unknown here survive being read and written
 * back. The limits on peaks and transcript equal those of sanitizeNoteDraft; a lower one here
 * would drop notes that were stored under the other.
 */
const note = z.looseObject({
  messageId: z.custom<number>(isPositiveId),
  kind: z.enum(['owner', 'assistant']),
  format: z.enum(['webm', 'wav']),
  durationMs: z.number().min(0),
  peaks: z.array(z.number()).max(MAXIMUM_PEAKS),
  transcript: z.string().max(MAX_TRANSCRIPT_CHARS),
  createdAt: z.string(),
})

/**
 * NaN and Infinity must not get through: JSON.stringify writes them as null, and the schema would
 * then drop the whole entry.
 */
const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const hold = (value: number, lowest: number, highest: number) => Math.min(highest, Math.max(lowest, value))

/**
 * Repairs instead of refusing: a field of the wrong type gets a default. The kind is the caller's
 * and is not taken from the input. Peaks of 2, -1 and 'x' become 1, 0 and 0.
 */
export const sanitizeNoteDraft = (input: unknown, kind: VoiceNote['kind']): VoiceNoteDraft => {
  const { durationMs, peaks, transcript } = fields(input)
  return {
    kind,
    durationMs: isFiniteNumber(durationMs) ? hold(Math.round(durationMs), 0, MAXIMUM_DURATION_MS) : 0,
    peaks: Array.isArray(peaks)
      ? peaks.slice(0, MAXIMUM_PEAKS).map(peak => (isFiniteNumber(peak) ? hold(peak, 0, 1) : 0))
      : [],
    transcript: typeof transcript === 'string' ? transcript.slice(0, MAX_TRANSCRIPT_CHARS) : '',
  }
}

/** Writes beside and renames; two saves at once never share the file beside. */
const replaceFile = async (path: string, content: Uint8Array): Promise<void> => {
  // In the same folder as its goal, so the rename stays within one file system and readers find
  // the old content or the new, never a part.
  const beside = `${path}.${randomUUID()}.tmp`
  try {
    await writeFile(beside, content, { mode: 0o600 })
    await rename(beside, path)
  } catch (failure) {
    // With force, a file that was never created raises no second error that would hide the first.
    await rm(beside, { force: true })
    throw failure
  }
}

/** What was said in the assistant's chats, kept on this computer alone: an index and the sounds for each chat. */
export class VoiceNoteStore {
  private readonly indexes = new Map<number, StateFile>()

  constructor(private readonly root: string) {}

  async list(chatId: unknown): Promise<VoiceNote[]> {
    if (!isPositiveId(chatId)) throw new Error('That chat is not available.')
    const stored = await this.index(chatId).read()
    // An index that is missing or unreadable shows as no notes here; notesToChange tells the two
    // apart, because a save would overwrite it.
    return stored.kind === 'content' ? this.notesIn(stored.text) : []
  }

  async save(chatId: unknown, messageId: unknown, draft: VoiceNoteDraft, bytes: Uint8Array): Promise<VoiceNote> {
    if (!isPositiveId(chatId) || !isPositiveId(messageId))
      throw new Error('That voice note cannot be stored for this message.')
    if (bytes.length === 0 || bytes.length > VOICE_NOTE_MAX_BYTES)
      throw new Error('That voice note is empty or too large to keep.')
    const saved: VoiceNote = {
      messageId,
      kind: draft.kind,
      format: draft.kind === 'owner' ? 'webm' : 'wav',
      durationMs: draft.durationMs,
      peaks: draft.peaks,
      transcript: draft.transcript,
      createdAt: new Date().toISOString(),
    }
    const index = this.index(chatId)
    // Reading, changing and writing the index are one step. Otherwise two saves at once would
    // start from the same list, and the later would lose the earlier's note.
    await index.exclusive(async () => {
      await mkdir(this.folder(chatId), { recursive: true })
      // Before the index, so that a new entry is written only once its sound exists.
      await replaceFile(this.soundOf(chatId, saved), bytes)
      const notes = await this.notesToChange(index)
      const former = notes.find(other => other.messageId === messageId)
      // A former sound of the same format has the same path and was just replaced. Another format
      // leaves a file behind, as 5.webm when 5.wav follows.
      if (former && former.format !== saved.format) await rm(this.soundOf(chatId, former), { force: true })
      const others = notes.filter(other => other.messageId !== messageId)
      // The highest message ids stay: of 2001 notes, the one with the lowest id leaves the index.
      const all = [...others, saved].sort((a, b) => a.messageId - b.messageId).slice(-MAXIMUM_NOTES)
      await index.replace(JSON.stringify(all))
    })
    return saved
  }

  async read(chatId: unknown, messageId: unknown): Promise<{ format: VoiceNote['format']; bytes: Uint8Array }> {
    if (!isPositiveId(chatId) || !isPositiveId(messageId)) throw new Error('That voice note is not available.')
    const found = (await this.list(chatId)).find(other => other.messageId === messageId)
    const bytes = found && (await readFile(this.soundOf(chatId, found)).catch(() => null))
    if (!found || !bytes) throw new Error('That voice note is no longer on this computer.')
    return { format: found.format, bytes: new Uint8Array(bytes) }
  }

  private folder(chatId: number): string {
    return join(this.root, String(chatId))
  }

  private soundOf(chatId: number, { messageId, format }: Pick<VoiceNote, 'messageId' | 'format'>): string {
    return join(this.folder(chatId), `${messageId}.${format}`)
  }

  /** One for each chat, since it orders the saves. */
  private index(chatId: number): StateFile {
    // Nothing is awaited between the lookup and the set, so two calls can't make two StateFiles
    // for one chat.
    const index = this.indexes.get(chatId) ?? new StateFile(join(this.folder(chatId), INDEX_FILE))
    this.indexes.set(chatId, index)
    return index
  }

  private notesIn(text: string): VoiceNote[] {
    const stored = parseJson(text)
    // Entries are judged one by one: a failed parse has no data, and flatMap turns the empty list
    // into nothing, so one bad entry doesn't cost the others.
    return Array.isArray(stored) ? stored.flatMap(value => note.safeParse(value).data ?? []) : []
  }

  /** An index that can't be read just now still holds notes; writing a new one would lose them. */
  private async notesToChange(index: StateFile): Promise<VoiceNote[]> {
    const stored = await index.read()
    if (stored.kind === 'unreadable') throw new Error('The voice notes of this chat could not be read.')
    return stored.kind === 'content' ? this.notesIn(stored.text) : []
  }
}
