import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf, withoutSystemWords } from '../../../shared/failures.ts'
import { type Fields, fields, parseJson } from '../../../shared/plain-checks.ts'
import type { VoiceModelPhase, VoiceModelSnapshot, VoiceModelStatus } from '../../../shared/voice.ts'
import { type Log, StateFile } from '../../core/index.ts'
import type { RecognizerPaths, SynthesizerPaths } from '../../voice-worker/index.ts'
import { digestOf, filesIn } from './contents.ts'
import { arriving, downloadArchive, PROGRESS_STEP, voiceModelArchiveUrl } from './download.ts'
import {
  CACHED_MANIFEST,
  digestsMatch,
  parseVoiceModelManifest,
  recognitionModel,
  selectVoice,
  type VoiceModelEntry,
  type VoiceModelManifest,
} from './manifest.ts'
import { type ExtractModelArchive, extractModelArchive, type Progress } from './unpack.ts'

const MANIFEST_TTL_MS = 15 * 60 * 1000
const MANIFEST_MAX_BYTES = 256 * 1024
/** Tells with which archive a model's folder was filled, and with what. */
const READY_MARKER = '.orvanta-model.json'
/** What file managers leave in folders that they show. */
const NOTES = /(^|[\\/])(\.[^\\/]+|Thumbs\.db|desktop\.ini)$/i

interface Activity {
  phase: VoiceModelPhase
  progress: number
  error?: string
}

interface VoiceModelStoreOptions {
  root: string
  log: Log
  /** Of the model server; the manifest lies beside the archives. */
  baseUrl: string
  fetch?: typeof fetch
  extract?: ExtractModelArchive
  now?: () => number
  /** An installed model has given way to another with its name: whoever has loaded it holds what is gone. */
  onReplaced?: () => void
}

/** The first of the model's files that isn't in the folder as what it should be; null when all are. */
const missingFrom = async (folder: string, { files }: VoiceModelEntry): Promise<string | null> => {
  for (const [use, name] of Object.entries(files)) {
    const found = await stat(join(folder, name)).catch(() => null)
    if (found?.isDirectory() !== (use === 'dataDir')) return name
  }
  return null
}
const NOT_OFFERED = 'That voice model is not available.'
const UNREADABLE = 'The voice model manifest could not be read.'
const UNREACHABLE = 'The voice model server could not be reached. Check your connection and try again.'
const remove = (path: string) => rm(path, { recursive: true, force: true })

/** The speech models on this computer: which there are, which are installed, and how to get the others. */
export class VoiceModelStore {
  private readonly root: string
  private readonly manifestFile: StateFile
  private readonly log: Log
  private readonly baseUrl: string
  private readonly fetch: typeof fetch
  private readonly extract: ExtractModelArchive
  private readonly now: () => number
  private readonly onReplaced: () => void
  private cached: { manifest: VoiceModelManifest; at: number } | null = null
  private loading: Promise<VoiceModelManifest> | null = null
  private readonly activities = new Map<string, Activity>()
  private readonly installs = new Map<string, Promise<void>>()
  /** The archives' digests of the models that were found installed. */
  private readonly ready = new Map<string, string>()
  private snapshots = 0
  private newest: { begun: number; snapshot: VoiceModelSnapshot } | null = null

  constructor(options: VoiceModelStoreOptions) {
    this.root = options.root
    this.manifestFile = new StateFile(join(options.root, CACHED_MANIFEST))
    this.log = options.log
    this.baseUrl = options.baseUrl
    this.fetch = options.fetch ?? fetch
    this.extract = options.extract ?? extractModelArchive
    this.now = options.now ?? Date.now
    this.onReplaced = options.onReplaced ?? (() => undefined)
  }

  /** What is kept serves at once, however old it is, and is renewed behind it. */
  async manifest(): Promise<VoiceModelManifest> {
    const kept = this.cached ?? (await this.readKept())
    // Fails only where nothing is kept.
    const latest = this.latestManifest()
    return kept?.manifest ?? latest
  }

  modelDir({ name }: Pick<VoiceModelEntry, 'name'>): string {
    return join(this.root, name)
  }

  async isReady(entry: VoiceModelEntry): Promise<boolean> {
    if (this.ready.get(entry.id) === entry.sha256) return true
    if (!digestsMatch(entry.sha256, (await this.markerOf(entry)).sha256)) return false
    if (await missingFrom(this.modelDir(entry), entry)) return false
    this.ready.set(entry.id, entry.sha256)
    return true
  }

  /** Empty when nothing was installed there. */
  private async markerOf(entry: VoiceModelEntry): Promise<Fields> {
    const text = await readFile(join(this.modelDir(entry), READY_MARKER), 'utf8').catch(() => '{}')
    return fields(parseJson(text))
  }

  /** Its files aren't what was installed. The engine loads some damaged ones, and then never ends a sentence. */
  async isDamaged(entry: VoiceModelEntry): Promise<boolean> {
    const { contents, files } = await this.markerOf(entry)
    // Earlier versions didn't write it down.
    if (contents === undefined) return false
    const folder = this.modelDir(entry)
    // What else lies there, as a file manager's notes, harms nobody. Earlier versions didn't write down the names.
    const known = Array.isArray(files) ? files.map(String) : await filesIn(folder)
    const installed = known.filter(name => name !== READY_MARKER)
    for (const names of [installed, installed.filter(name => !NOTES.test(name))])
      if ((await digestOf(folder, names).catch(() => null)) === contents) return false
    return true
  }

  /** The model can't be used: it has to be installed again. */
  async discard(entry: VoiceModelEntry): Promise<void> {
    this.ready.delete(entry.id)
    await remove(join(this.modelDir(entry), READY_MARKER))
  }

  async status(entry: VoiceModelEntry): Promise<VoiceModelStatus> {
    const { id, kind, label, size, description, license } = entry
    const activity = this.activities.get(id)
    const isReady = activity === undefined && (await this.isReady(entry))
    return {
      id,
      kind,
      label,
      size,
      ...(description !== undefined && { description }),
      ...(license !== undefined && { license }),
      ...(entry.default && { default: true }),
      ...(activity ?? { phase: isReady ? 'ready' : 'missing', progress: isReady ? 1 : 0 }),
    }
  }

  /**
   * Never fails: without a manifest it says why there is none. Nor does it go back: one that was begun earlier and took
   * longer would show progress that is past.
   */
  async snapshot(): Promise<VoiceModelSnapshot> {
    const begun = ++this.snapshots
    const snapshot = await this.takeSnapshot()
    if (!this.newest || this.newest.begun < begun) this.newest = { begun, snapshot }
    return this.newest.snapshot
  }

  private async takeSnapshot(): Promise<VoiceModelSnapshot> {
    try {
      const { models } = await this.manifest()
      return { manifestLoaded: true, models: await Promise.all(models.map(entry => this.status(entry))) }
    } catch (failure) {
      return { manifestLoaded: false, error: messageOf(failure, UNREADABLE), models: [] }
    }
  }

  async recognizerPaths(): Promise<{ entry: VoiceModelEntry; paths: RecognizerPaths }> {
    const entry = recognitionModel(await this.manifest())
    if (!(await this.isReady(entry))) throw new Error('The speech recognition model has not been downloaded yet.')
    const at = (file: string) => join(this.modelDir(entry), file)
    const { encoder, decoder, joiner, tokens } = entry.files
    const paths = { encoder: at(encoder), decoder: at(decoder), joiner: at(joiner), tokens: at(tokens) }
    return { entry, paths: { kind: 'stt', ...paths } }
  }

  async synthesizerPaths(voice?: string): Promise<{ entry: VoiceModelEntry; paths: SynthesizerPaths }> {
    const entry = selectVoice(await this.manifest(), voice)
    if (!(await this.isReady(entry))) throw new Error(`The ${entry.label} voice has not been downloaded yet.`)
    const at = (file: string) => join(this.modelDir(entry), file)
    const { model, tokens, dataDir } = entry.files
    return { entry, paths: { kind: 'tts', model: at(model), tokens: at(tokens), dataDir: at(dataDir) } }
  }

  /** What talking and listening need together. The voice comes first: it is what the user sees and waits for. */
  async requiredIds(voice?: string): Promise<string[]> {
    const manifest = await this.manifest()
    return [selectVoice(manifest, voice).id, recognitionModel(manifest).id]
  }

  /** Installs the models that are missing, one after the other. */
  async ensure(ids: readonly string[], onProgress?: (snapshot: VoiceModelSnapshot) => void): Promise<void> {
    const report = async () => onProgress?.(await this.snapshot())
    for (const id of ids) {
      const { models } = await this.manifest()
      const entry = models.find(model => model.id === id)
      if (!entry) throw new Error(NOT_OFFERED)
      if (await this.isReady(entry)) continue
      let install = this.installs.get(id)
      if (!install) {
        this.activities.set(id, { phase: 'downloading', progress: 0 })
        install = report()
          .then(() => this.install(id, report))
          .finally(() => this.installs.delete(id))
        this.installs.set(id, install)
      }
      await install
    }
    await report()
  }

  /** At most 15 minutes old, unless the server can't be reached. */
  private latestManifest(): Promise<VoiceModelManifest> {
    if (this.cached && this.now() - this.cached.at < MANIFEST_TTL_MS) return Promise.resolve(this.cached.manifest)
    this.loading ??= this.loadManifest().finally(() => {
      this.loading = null
    })
    return this.loading
  }

  private async readKept(): Promise<{ manifest: VoiceModelManifest } | null> {
    const stored = await this.manifestFile.read()
    if (stored.kind !== 'content') return null
    try {
      this.cached ??= { manifest: parseVoiceModelManifest(parseJson(stored.text)), at: Number.NEGATIVE_INFINITY }
      return this.cached
    } catch {
      return null // A damaged copy is as good as none: the server has another.
    }
  }

  private async loadManifest(): Promise<VoiceModelManifest> {
    const file = this.manifestFile
    const keep = (manifest: VoiceModelManifest) => {
      this.cached = { manifest, at: this.now() }
      return manifest
    }
    try {
      const manifest = await this.fetchManifest()
      await file.exclusive(() => file.replace(JSON.stringify(manifest)))
      return keep(manifest)
    } catch (failure) {
      const reason = messageOf(withoutSystemWords(failure), UNREADABLE)
      if (!this.cached) throw new Error(reason, { cause: failure })
      this.log('warn', 'Voice model manifest served from the local copy', { reason })
      return keep(this.cached.manifest)
    }
  }

  /** What a server in between has kept may be older than the manifest. */
  private get(address: string): Promise<Response> {
    return this.fetch(address, { headers: { 'cache-control': 'no-cache' } }).catch(cause => {
      throw new Error(UNREACHABLE, { cause })
    })
  }

  private async fetchManifest(): Promise<VoiceModelManifest> {
    const response = await this.get(`${this.baseUrl.replace(/\/+$/, '')}/manifest.json`)
    if (!response.ok || !response.body) {
      await response.body?.cancel()
      throw new Error(`The voice model manifest could not be downloaded (HTTP ${response.status}).`)
    }
    const decoder = new TextDecoder()
    let text = ''
    for await (const chunk of arriving(response.body, UNREACHABLE)) {
      text += decoder.decode(chunk, { stream: true })
      if (text.length > MANIFEST_MAX_BYTES) throw new Error('The voice model manifest is larger than expected.')
    }
    return parseVoiceModelManifest(parseJson(text + decoder.decode()))
  }

  private async install(id: string, report: () => Promise<void>): Promise<void> {
    const update = async (phase: VoiceModelPhase, progress: number, error?: string) => {
      const before = this.activities.get(id)
      this.activities.set(id, { phase, progress, ...(error !== undefined && { error }) })
      const step = before && before.phase === phase && Math.abs(progress - before.progress) < PROGRESS_STEP
      if (!step || progress === 1) await report()
    }
    /** The work goes on while the report is on its way. */
    const during =
      (phase: VoiceModelPhase): Progress =>
      progress =>
        void update(phase, progress)
    const used: string[] = []
    try {
      const { models } = await this.latestManifest()
      const entry = models.find(model => model.id === id)
      if (!entry) throw new Error(NOT_OFFERED)
      const { name, label } = entry
      const archive = join(this.root, entry.archive)
      const partial = `${archive}.partial`
      const staging = join(this.root, `${name}.extracting`)
      used.push(partial, archive, staging)
      await mkdir(this.root, { recursive: true })
      const response = await this.get(voiceModelArchiveUrl(entry, this.baseUrl))
      await downloadArchive(response, entry, partial, during('downloading'))
      await update('verifying', 1)
      await rename(partial, archive)
      await remove(staging)
      await update('extracting', 0)
      await this.extract(archive, entry, staging, during('extracting'))
      const missing = await missingFrom(staging, entry)
      if (missing) throw new Error(`The ${label} model archive is missing ${missing}.`)
      const files = await filesIn(staging)
      const contents = await digestOf(staging, files)
      const marker = { sha256: entry.sha256, readyAt: new Date(this.now()).toISOString(), contents, files }
      await new StateFile(join(staging, READY_MARKER)).replace(JSON.stringify(marker))
      const replaces = existsSync(this.modelDir(entry))
      await remove(this.modelDir(entry))
      await rename(staging, this.modelDir(entry))
      if (replaces) this.onReplaced()
      await remove(archive)
      this.ready.set(id, entry.sha256)
      this.activities.delete(id)
      await report()
      this.log('info', 'Voice model ready', { id })
    } catch (failure) {
      await Promise.allSettled(used.map(remove))
      const message = messageOf(withoutSystemWords(failure), 'The voice model could not be installed.')
      await update('error', 0, message)
      this.log('warn', 'Voice model install failed', { id, message })
      throw new Error(message, { cause: failure })
    }
  }
}
