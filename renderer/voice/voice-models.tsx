/*
 * Lists the voice models with their state and offers a download where one is possible. The
 * snapshot decides what is shown: a spinner while it is null, a message while its list is not
 * loaded, else the rows. A row passes nothing but its click upwards, where `VoiceModels` adds the
 * id; progress comes back only through a new snapshot. Both the text and the icon of a row derive
 * from `phase`.
 */
import { Check, Download } from 'lucide-react'
import { settings } from '../../shared/settings.ts'
import type { VoiceModelSnapshot, VoiceModelStatus } from '../../shared/voice.ts'
import { IconButton, Spinner } from '../kit/index.ts'
import styles from './voice-settings.module.css'

/**
 * Worked out once on import; a setting that is no absolute URL would throw there, before anything
 * is drawn.
 */
const MODEL_HOST = new URL(settings.voiceModels).hostname

/**
 * Counts in units of 1,048,576 bytes: 63,000,000 bytes give "60 MB".
 */
const sizeLabel = (bytes: number): string => `${Math.round(bytes / 2 ** 20)} MB`

/** How a voice stands on this computer. */
export const phaseLabel = ({ phase, progress, error, size }: VoiceModelStatus): string => {
  // `progress` is a fraction: 0.426 reads as "43%".
  const part = `${Math.round(progress * 100)}%`
  switch (phase) {
    case 'ready':
      return 'Downloaded'
    case 'downloading':
      return `Downloading ${part}`
    case 'verifying':
      return 'Checking'
    case 'extracting':
      return `Unpacking ${part}`
    case 'error':
      // An empty message falls back too, so the row never lacks a text.
      return error || 'Failed'
    default:
      // In any other phase the row tells the size, which is what a download would cost.
      return sizeLabel(size)
  }
}

/**
 * Decides between spinner and button, and also whether a speech recognition model is listed at
 * all. A new phase of work belongs here, or its row would offer the download again.
 */
const isOnItsWay = ({ phase }: VoiceModelStatus): boolean =>
  phase === 'downloading' || phase === 'verifying' || phase === 'extracting'

/**
 * Each row ends in exactly one of check mark, spinner or button. A failed download gets the
 * button, so it can be tried again.
 */
const Voice = ({ voice, onDownload }: { voice: VoiceModelStatus; onDownload: () => void }) => {
  const { label, phase, size, kind } = voice
  // For a voice without a description this is undefined or false, and the row leaves out the
  // separator with it.
  const description = voice.description ?? (kind === 'stt' && 'Speech recognition')
  return (
    <li className={styles.voice}>
      <div>
        <strong>{`${label}${voice.default ? ' · default' : ''}`}</strong>
        <small>{`${description ? `${description} · ` : ''}${phaseLabel(voice)}`}</small>
      </div>
      {phase === 'ready' && <Check />}
      {isOnItsWay(voice) && <Spinner />}
      {phase !== 'ready' && !isOnItsWay(voice) && (
        <IconButton
          label={`Download the ${label} voice`}
          tooltip={`${sizeLabel(size)} download`}
          icon={Download}
          onClick={onDownload}
        />
      )}
    </li>
  )
}

/** The voices that there are, and how to get them. */
export const VoiceModels = ({
  models,
  onDownloadVoice,
}: {
  /** Null until they have been read. */
  models: VoiceModelSnapshot | null
  onDownloadVoice: (voiceId: string) => void
}) => (
  <section aria-label="Voice models on this computer" className={styles.section}>
    <h3>On this computer</h3>
    {!models && (
      <p role="status" className={styles.checking}>
        <Spinner />
        Checking voice models…
      </p>
    )}
    {models && !models.manifestLoaded && (
      <p role="status">{models.error || 'The voice model list is not available right now.'}</p>
    )}
    {models?.manifestLoaded && (
      <ul className={styles.voices}>
        {[
          ...models.models.filter(({ kind }) => kind === 'tts'),
          // It comes along with the first voice, and nobody chooses it. Last, so that no row moves for it.
          ...models.models.filter(model => model.kind === 'stt' && isOnItsWay(model)),
        ].map(voice => (
          <Voice key={voice.id} voice={voice} onDownload={() => onDownloadVoice(voice.id)} />
        ))}
      </ul>
    )}
    <p>{`Read-aloud voices download once from ${MODEL_HOST} and generate audio on this computer.`}</p>
  </section>
)
