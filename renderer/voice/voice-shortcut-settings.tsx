import { useEffect, useState } from 'react'
import type { VoiceShortcutStatus } from '../../shared/voice.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { Button, messageOf, Notice, Switch, TextField } from '../kit/index.ts'
import { navigate, useAppStore } from '../shell/index.ts'
import styles from './voice-settings.module.css'

/** What the main process says of the shortcut, and the keys that the user is writing. */
const useShortcut = () => {
  const shortcut = desktopBridge().voiceShortcut
  const [status, setStatus] = useState<VoiceShortcutStatus | null>(null)
  const [accelerator, setAccelerator] = useState('')
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')

  const take = (next: VoiceShortcutStatus) => {
    setStatus(next)
    setAccelerator(next.accelerator)
  }

  useEffect(() => {
    if (!shortcut) return
    let isShown = true
    const load = async () => {
      try {
        const loaded = await shortcut.status()
        if (!isShown) return
        setStatus(loaded)
        setAccelerator(loaded.accelerator)
      } catch {
        if (isShown) setError('The voice shortcut settings could not be loaded.')
      }
    }
    void load()
    const stop = shortcut.onStatus(setStatus)
    return () => {
      isShown = false
      stop()
    }
  }, [shortcut])

  const save = async (enabled: boolean) => {
    if (!shortcut) return
    setError('')
    setSaving(true)
    try {
      take(await shortcut.configure({ enabled, accelerator }))
    } catch (failure) {
      setError(messageOf(failure, 'The voice shortcut could not be saved.'))
    }
    setSaving(false)
  }

  return { isOffered: Boolean(shortcut), status, accelerator, setAccelerator, saving, error, save }
}

/** The keys that open the assistant from any program and begin a conversation. */
export const VoiceShortcutSettings = () => {
  const { isOffered, status, accelerator, setAccelerator, saving, error, save } = useShortcut()
  const hasApprovals = useAppStore(({ session }) => session?.backend === 'erpnext')
  if (!isOffered) return null
  const disabled = saving || !status?.signedIn || !status.supported
  return (
    <section className={styles.section}>
      <h3>Global voice shortcut</h3>
      <p>
        Open Vyn AI and start live listening from another app. Orvanta stays in the tray when its window is closed.
        Listening requires a signed-in, unlocked computer.
      </p>
      {status && (
        <>
          <Switch checked={status.enabled} disabled={disabled} onChange={() => void save(!status.enabled)}>
            Enable voice shortcut
          </Switch>
          <div className={styles.keys}>
            <TextField
              label="Shortcut"
              aria-label="Global voice shortcut"
              value={accelerator}
              disabled={disabled}
              hint="For example: CommandOrControl+Shift+Space or Control+Alt+K."
              onChange={event => setAccelerator(event.target.value)}
            />
            <Button disabled={disabled} loading={saving} onClick={() => void save(status.enabled)}>
              Save shortcut
            </Button>
          </div>
          <p role="status">{status.message}</p>
        </>
      )}
      {error && <Notice tone="danger">{error}</Notice>}
      {hasApprovals && (
        <div>
          <Button onClick={() => navigate('/native-approvals')}>Native approvals and alert settings</Button>
        </div>
      )}
    </section>
  )
}
