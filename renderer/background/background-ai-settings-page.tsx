/*
 * Shows the state of the background work and lets the user change it. The page itself is fixed
 * text around the controls, which take their status from a shared hook and send changes to the
 * service. A change isn't shown ahead of time: the status in the service's answer replaces the one
 * on the page, and a refusal appears as a notice above the controls.
 */
import { Pause, Play, Power } from 'lucide-react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { BackgroundAiPreferences, BackgroundAiStatus } from '../../shared/background-ai.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { Button, CheckBox, Notice, useFocusKept, useOneRun } from '../kit/index.ts'
import { BackBar, useAppStore } from '../shell/index.ts'
import styles from './background.module.css'
import { useBackgroundStatus } from './use-background-status.ts'

/**
 * The first match wins, so the order matters. A message from the service goes before everything
 * else, and work that is enabled, paused and not active reads as paused rather than connecting.
 */
const statusLine = ({ active, enabled, message, paused }: BackgroundAiStatus): string => {
  if (message) return message
  if (active) return 'Background AI is connected.'
  if (paused) return 'Background AI is paused.'
  return enabled ? 'Background AI is connecting.' : 'Background AI is off.'
}

/**
 * The result is a class name in the style sheet. Pausing has no tone of its own: enabled but not
 * active gives waiting, paused or not.
 */
const toneOf = ({ active, enabled }: BackgroundAiStatus) => {
  if (active) return 'working'
  return enabled ? 'waiting' : 'off'
}

/**
 * The first check box sends three settings together. Switching on also lifts a pause and turns on
 * the start at login where that is supported; without support it sends enabled true, paused false,
 * launchAtLogin false. Switching off sends paused true and launchAtLogin false. Until a status has
 * come there are no controls, only a possible error.
 */
const Controls = ({ service }: { service: OrvantaBridge['backgroundAi'] }) => {
  const { status, setStatus, failed } = useBackgroundStatus(service)
  const { running: saving, failure: refusal, run } = useOneRun('Background settings could not be saved.')
  useFocusKept(saving)
  // Sends only the settings that change. If the service refuses, setStatus isn't reached and the
  // check boxes keep their values.
  const configure = (change: Partial<BackgroundAiPreferences>) =>
    run(async () => setStatus(await service.configure(change)))

  // A refused change goes before a failed load. The load error counts only as long as there is no
  // status, so it disappears when one arrives later.
  const error = refusal || (failed && !status && 'Background settings could not be loaded.')
  return (
    <>
      {error && (
        <div className={styles.section}>
          <Notice tone="danger">{error}</Notice>
        </div>
      )}
      {status && (
        <>
          <div className={styles.section}>
            <CheckBox
              checked={status.enabled}
              disabled={saving || !status.signedIn}
              onChange={enabled =>
                void configure({
                  enabled,
                  paused: !enabled,
                  launchAtLogin: enabled && status.launchAtLoginSupported,
                })
              }
            >
              Keep Vyn AI running when the window is closed
            </CheckBox>
            {status.launchAtLoginSupported && (
              <CheckBox
                checked={status.launchAtLogin}
                disabled={saving || !status.enabled}
                onChange={launchAtLogin => void configure({ launchAtLogin })}
              >
                Start in the background when I sign in to this computer
              </CheckBox>
            )}
          </div>
          <div className={styles.section}>
            <div className={styles.state}>
              <p role="status" className={styles[toneOf(status)]}>
                {statusLine(status)}
              </p>
              {status.enabled && (
                <Button
                  icon={status.paused ? Play : Pause}
                  disabled={saving}
                  onClick={() => void configure({ paused: !status.paused })}
                >
                  {status.paused ? 'Resume background AI' : 'Pause background AI'}
                </Button>
              )}
              <Button icon={Power} onClick={() => void service.quit().catch(() => undefined)}>
                Quit Orvanta
              </Button>
            </div>
            <small>
              Pause stops background work until you resume it. Quit pauses background AI and closes Orvanta.
            </small>
          </div>
        </>
      )}
    </>
  )
}

export const BackgroundAiSettingsPage = () => {
  const service = desktopBridge().backgroundAi
  // Without a session this is false, and the text leaves out the replies from the mailbox.
  const isWorkspace = useAppStore(({ session }) => session?.backend === 'erpnext')
  return (
    <div className={styles.page}>
      <BackBar label="Background AI" to="/settings/connections" back="Connected accounts" />
      <section className={styles.panel} aria-labelledby="background-ai">
        <div className={styles.section}>
          <h2 id="background-ai">Background AI</h2>
          <p>
            Keep Vyn AI connected when you close the Orvanta window. Only questions that need your answer show a desktop
            notification.
          </p>
          <p className={styles.further}>
            {isWorkspace
              ? 'Email activity, replies sent from your ERPNext mailbox and appointments'
              : 'Email activity and appointments'}{' '}
            appear silently in communications and calendar history. Email and calendar automation use the permissions
            you choose for each connected account.
          </p>
        </div>
        <Controls service={service} />
      </section>
    </div>
  )
}
