/*
 * Shows a voice note as a row with a play button, a waveform and its duration, above a transcript
 * that can be unfolded. Playback belongs to the parent: `playing` and `loading` come in, and a
 * click only calls `onPlay` or `onStop`. The one state kept here is whether the transcript is
 * open.
 */
import { Info, Pause, Play } from 'lucide-react'
import { useId, useState } from 'react'
import type { VoiceNote } from '../../shared/voice.ts'
import { durationLabel } from '../audio/index.ts'
import { IconButton } from '../kit/index.ts'
import styles from './voice-note.module.css'

const BARS = 40
const LOWEST_BAR = 12

/** In percent of the row's height. */
export const barHeights = (peaks: readonly number[]): number[] =>
  Array.from({ length: BARS }, (_, bar) => {
    // Fewer peaks than bars are stretched: with 10 peaks, bar 7 takes peak 1, as 70 / 40 rounds
    // down to it. Without peaks the index finds nothing, and 0 stands in.
    const peak = peaks[peaks.length >= BARS ? bar : Math.floor((bar * peaks.length) / BARS)] ?? 0
    // Peaks are fractions of 1. A quiet 0.05 would give 5 and is lifted to 12, so silence still
    // shows a row of bars.
    return Math.max(LOWEST_BAR, Math.round(peak * 100))
  })

/** What was said in a message, to be heard again and to be read. */
export const VynAiVoiceNote = ({
  note: { durationMs, peaks },
  kind,
  transcript,
  playing,
  loading = false,
  onPlay,
  onStop,
}: {
  note: VoiceNote
  kind: VoiceNote['kind']
  transcript: string
  playing: boolean
  /**
   * Disables the button, so a note that is being loaded can't be started twice.
   */
  loading?: boolean
  onPlay: () => void
  onStop: () => void
}) => {
  const [isOpen, setIsOpen] = useState(false)
  // Ties the button to the transcript, which stays in the document while hidden, so the reference
  // holds in both states.
  const id = useId()
  // Any kind but 'owner' is announced as Vyn AI's.
  const speaker = kind === 'owner' ? 'your' : "Vyn AI's"
  const duration = durationLabel(durationMs)
  return (
    <div className={styles.note}>
      <div className={styles.row}>
        <IconButton
          label={`${playing ? 'Pause' : 'Play'} ${speaker} voice note`}
          icon={playing ? Pause : Play}
          busy={loading}
          disabled={loading}
          aria-pressed={playing}
          onClick={playing ? onStop : onPlay}
        />
        <span className={styles.wave} aria-hidden="true">
          {barHeights(peaks).map((height, bar) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
            <i key={bar} style={{ height: `${height}%` }} />
          ))}
        </span>
        <span role="img" aria-label={`Duration ${duration}`} className={styles.duration}>
          {duration}
        </span>
        <IconButton
          label={isOpen ? 'Hide transcription' : 'Show transcription'}
          icon={Info}
          aria-expanded={isOpen}
          aria-controls={id}
          onClick={() => setIsOpen(!isOpen)}
        />
      </div>
      <p id={id} hidden={!isOpen} className={styles.transcript}>
        {transcript || 'No transcription is available for this note.'}
      </p>
    </div>
  )
}
