/*
 * Lays out the voice panel of a chat: live conversation settings where they exist, then volume,
 * read-aloud voice and downloads. It keeps no settings of its own. Each control reports a patch
 * with just the field that changed, and the new value returns through `settings`. The same model
 * snapshot feeds the voice choice and the download list, so a voice that has finished downloading
 * turns up in both.
 */
import { X } from 'lucide-react'
import { type CSSProperties, type ReactNode, useEffect, useRef } from 'react'
import type { VoiceModelSnapshot, VoiceModelStatus } from '../../shared/voice.ts'
import { PlainIconButton, SelectField } from '../kit/index.ts'
import { VoiceModels } from './voice-models.tsx'
import styles from './voice-settings.module.css'
import { VoiceShortcutSettings } from './voice-shortcut-settings.tsx'
import type { VoiceSettings } from './voice-storage.ts'

const Volume = ({ volume, onChange }: { volume: number; onChange: (volume: number) => void }) => {
  // The slider works in whole percent, the setting in fractions. Rounding removes what floating
  // point adds: 0.55 * 100 gives 55.00000000000001.
  const percent = Math.round(volume * 100)
  return (
    <section className={styles.section}>
      <div className={styles.titled}>
        <h3>Vyn's volume</h3>
        <strong>{`${percent}%`}</strong>
      </div>
      <input
        type="range"
        aria-label="Voice volume"
        min={0}
        max={100}
        step={5}
        value={percent}
        style={{ '--part': `${percent}%` } as CSSProperties}
        className={styles.slider}
        onChange={event => onChange(Number(event.target.value) / 100)}
      />
    </section>
  )
}

/** Only where there is a choice. */
const ReadAloudVoice = ({
  voices,
  chosen,
  onChange,
}: {
  /**
   * Ready or not; what is missing on this computer is sorted out below.
   */
  voices: readonly VoiceModelStatus[]
  chosen: string | null
  onChange: (voice: string) => void
}) => {
  const ready = voices.filter(({ phase }) => phase === 'ready')
  // A stored id that is no longer listed falls back to the default voice, then to the first one.
  // Only an empty list leaves this undefined.
  const inForce = voices.find(({ id }) => id === chosen) ?? voices.find(voice => voice.default) ?? voices[0]
  // Counts ready voices only: one ready voice beside a chosen one that is still missing is no
  // choice yet.
  if (ready.length < 2 || !inForce) return null
  const isReady = ready.includes(inForce)
  // The voice in force is always among the choices, or the field would have a value without an
  // option. With A and B ready and C chosen but not downloaded, the list is A, B and a disabled C.
  const choices = [...ready, ...(isReady ? [] : [inForce])].map(voice => ({
    value: voice.id,
    label: voice.label,
    disabled: voice === inForce && !isReady,
  }))
  return (
    <section className={styles.section}>
      <div className={styles.titled}>
        <div>
          <h3>Read aloud voice</h3>
          <p>Used when reading saved replies aloud.</p>
        </div>
        <div className={styles.choice}>
          <SelectField label="Vyn's voice" quietLabel value={inForce.id} choices={choices} onChange={onChange} />
        </div>
      </div>
    </section>
  )
}

/**
 * Ranges and checkboxes are passed over, and so is the close button, as it matches none of these.
 */
const FIRST_CONTROL = ':is([role=switch], [role=combobox], input:not([type=range], [type=checkbox])):not(:disabled)'

/** What the "Voice" button of a chat opens. */
export const VynAiVoiceSettings = ({
  live = false,
  liveChoices,
  settings: { volume, voice },
  models,
  onChange,
  onDownloadVoice,
  onClose,
}: {
  /** This build has conversations by voice. */
  live?: boolean
  /** Their voice, avatar and view. */
  liveChoices?: ReactNode
  settings: VoiceSettings
  /**
   * Null until the models are read; the volume can be changed meanwhile.
   */
  models: VoiceModelSnapshot | null
  onChange: (patch: Partial<VoiceSettings>) => void
  onDownloadVoice: (voiceId: string) => void
  onClose: () => void
}) => {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Waits a frame before it looks for the control. The first match in document order gets the
    // focus, and where nothing matches, the focus stays where it was.
    const frame = requestAnimationFrame(() => panel.current?.querySelector<HTMLElement>(FIRST_CONTROL)?.focus())
    // A panel closed within that frame must not move the focus any more.
    return () => cancelAnimationFrame(frame)
  }, [])
  // Without a snapshot the list is empty, and the voice choice draws nothing.
  const voices: readonly VoiceModelStatus[] = models?.models ?? []
  return (
    <div ref={panel} className={styles.panel}>
      <header className={styles.header}>
        <h2>Voice</h2>
        <PlainIconButton label="Close voice settings" icon={X} onClick={onClose} />
      </header>
      {live && (
        <>
          <section className={styles.section}>
            <p>Live conversations securely stream audio to Vyn AI. Choose your conversation voice and avatar here.</p>
            {liveChoices}
          </section>
          <VoiceShortcutSettings />
        </>
      )}
      <Volume volume={volume} onChange={next => onChange({ volume: next })} />
      <ReadAloudVoice
        voices={voices.filter(({ kind }) => kind === 'tts')}
        chosen={voice}
        onChange={next => onChange({ voice: next })}
      />
      <VoiceModels models={models} onDownloadVoice={onDownloadVoice} />
    </div>
  )
}
