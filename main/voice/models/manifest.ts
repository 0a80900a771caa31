/*
 * Turns an unchecked manifest into typed models, or throws a sentence about the first fault.
 * parseVoiceModelManifest() checks the outer shape, then each entry against a schema, then what
 * concerns the entries together: repeated ids, shared names and at least one model of each kind.
 * recognitionModel() and selectVoice() pick from the result and can rely on that last rule.
 * Folder, archive and file names are held to plain characters without slashes.
 */
import { z } from '../../../shared/checks.ts'
import { fields, isRecord } from '../../../shared/plain-checks.ts'

const MAXIMUM_MODELS = 50
const MAXIMUM_ARCHIVE_BYTES = 2 * 1024 ** 3

/** The name of the manifest's copy in the models' folder. */
export const CACHED_MANIFEST = 'manifest.json'

interface EntryBase {
  id: string
  /** The name of the model's folder. */
  name: string
  archive: string
  /** In lower case. */
  sha256: string
  /** Of the archive, in bytes. */
  size: number
  /** The name that the user sees. */
  label: string
  description?: string
  license?: string
  upstream?: string
  default?: true
}

type RecognizerFiles = Record<'encoder' | 'decoder' | 'joiner' | 'tokens', string>
type VoiceFiles = Record<'model' | 'tokens' | 'dataDir', string>
type RecognitionModel = EntryBase & { kind: 'stt'; files: RecognizerFiles }
type VoiceModel = EntryBase & { kind: 'tts'; files: VoiceFiles }
export type VoiceModelEntry = RecognitionModel | VoiceModel

export interface VoiceModelManifest {
  schemaVersion: 1
  models: VoiceModelEntry[]
}

/** Digests compare without regard to case. */
export const isSha256Hex = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value)

/**
 * Both have to be digests, so two equal strings of another shape don't match.
 */
export const digestsMatch = (expected: unknown, actual: unknown): boolean =>
  isSha256Hex(expected) && isSha256Hex(actual) && expected.toLowerCase() === actual.toLowerCase()

/**
 * Spreading counts code points, so an emoji stored as two units counts once.
 */
const text = (maximum: number) => z.string().refine(value => value !== '' && [...value].length <= maximum)
/**
 * A fault in one of these drops the field and keeps the model.
 */
const optionalText = (maximum: number) => text(maximum).optional().catch(undefined)
/**
 * Takes 3 to 121 characters. The look-ahead refuses two dots in a row, as in a..b.
 */
const name = z.string().regex(/^(?!.*\.\.)[A-Za-z0-9][A-Za-z0-9._-]{2,120}$/)
/**
 * A single character is enough here. With no slash and no leading dot, it names something directly
 * in its folder.
 */
const fileName = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._-]{0,200}$/)

const base = {
  id: text(80),
  name,
  archive: z.string().regex(/^(?!.*\.\.)[A-Za-z0-9][A-Za-z0-9._-]{2,120}\.tar\.bz2$/i),
  sha256: z.string().refine(isSha256Hex).toLowerCase(),
  size: z.number().int().min(1).max(MAXIMUM_ARCHIVE_BYTES),
  label: text(80),
  description: optionalText(240),
  license: optionalText(240),
  upstream: z
    .string()
    .max(500)
    .refine(value => value.startsWith('https://'))
    .optional()
    .catch(undefined),
  default: z.literal(true).optional().catch(undefined),
}
/**
 * Keys that the schema doesn't know are left out of the result.
 */
const entry = z.discriminatedUnion('kind', [
  z.object({
    ...base,
    kind: z.literal('stt'),
    files: z.object({ encoder: fileName, decoder: fileName, joiner: fileName, tokens: fileName }),
  }),
  z.object({
    ...base,
    kind: z.literal('tts'),
    files: z.object({ model: fileName, tokens: fileName, dataDir: fileName }),
  }),
])

const incomplete = (id: unknown) =>
  new Error(`The voice model manifest entry ${typeof id === 'string' ? id : '(unnamed)'} is incomplete or invalid.`)

const parseEntry = (value: unknown): VoiceModelEntry => {
  if (!isRecord(value)) throw new Error('The voice model manifest lists an invalid model.')
  const result = entry.safeParse(value)
  if (!result.success) throw incomplete(value.id)
  // Kept apart from the schema to give its own sentence: the id "a b" is within 80 characters and
  // gets this far.
  if (!/^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(result.data.id))
    throw new Error(`The voice model id ${result.data.id} is not valid.`)
  return result.data
}

/** Models whose folders or archives are one on some file systems would overwrite each other. */
const refuseSharedFiles = (models: VoiceModelEntry[]): void => {
  const taken = new Set([CACHED_MANIFEST])
  for (const { id, name, archive } of models) {
    // Folder and archive names go into one set, in lower case, so Voice-A and voice-a clash. A
    // model whose own two names agree leaves a set of one and is refused as well.
    const own = new Set([name.toLowerCase(), archive.toLowerCase()])
    if (own.size < 2 || [...own].some(file => taken.has(file))) throw incomplete(id)
    for (const file of own) taken.add(file)
  }
}

/** The manifest with its known fields alone; a failure names the first fault. */
export const parseVoiceModelManifest = (value: unknown): VoiceModelManifest => {
  const { schemaVersion, models: listed } = fields(value)
  if (schemaVersion !== 1 || !Array.isArray(listed))
    throw new Error('The voice model manifest is not in a format this version of Orvanta understands.')
  if (listed.length === 0 || listed.length > MAXIMUM_MODELS)
    throw new Error('The voice model manifest lists no usable models.')
  const models = listed.map(parseEntry)
  // For the ids a, b, a, the third is at 2 but first found at 0, so it counts as a repeat.
  const twice = models.find(({ id }, at) => models.findIndex(other => other.id === id) < at)
  if (twice) throw new Error(`The voice model manifest lists ${twice.id} twice.`)
  // Comes after the search for repeats, because a model listed twice shares its names too and
  // would be called incomplete.
  refuseSharedFiles(models)
  if (!models.some(({ kind }) => kind === 'stt'))
    throw new Error('The voice model manifest has no speech recognition model.')
  if (!models.some(({ kind }) => kind === 'tts')) throw new Error('The voice model manifest has no voice.')
  return { schemaVersion: 1, models }
}

/** Further recognition models may be listed; the first is used. */
export const recognitionModel = ({ models }: VoiceModelManifest): RecognitionModel => {
  const found = models.find(model => model.kind === 'stt')
  if (!found) throw new Error('The voice model manifest has no speech recognition model.')
  return found
}

/** The requested voice, else the default one, else the first. */
export const selectVoice = ({ models }: VoiceModelManifest, requested?: string): VoiceModel => {
  const voices = models.filter(model => model.kind === 'tts')
  // An unknown id isn't an error; it falls through to the default.
  const found = voices.find(({ id }) => id === requested) ?? voices.find(voice => voice.default) ?? voices[0]
  if (!found) throw new Error('The voice model manifest has no voice.')
  return found
}
