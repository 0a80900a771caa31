/*
 * Shows the state of the update service as a notice, and turns clicks and a shortcut into checks
 * and installs. States come from a subscription and from one query at mounting; both pass through
 * `receiveState`, which decides whether an earlier dismissal still holds. Rendering compares the
 * key of the current state with the dismissed key, so the close button, "Later" and the timeout
 * all work by writing that one field. The wording comes from `describe`, while status and version
 * choose the buttons.
 */
import { ChevronDown, ChevronUp, CircleX, Download, type LucideIcon, RefreshCw, RotateCw, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import type { UpdateState } from '../../../shared/updates.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, PlainIconButton, ProgressBar, Spinner } from '../../kit/index.ts'
import { useShortcut, withShortcutHint } from '../../shell/index.ts'
import styles from './update-banner.module.css'
import { bannerKey, noNotice, receiveState, transferLabel } from './update-notice.ts'

/**
 * In milliseconds, counted from when the notice's key appears. Repeated states with the same key
 * don't extend it.
 */
export const UP_TO_DATE_VISIBLE_MS = 6000

/** Follows the update service, and says what it does as far as the user needs to know. */
export const UpdateBanner = () => {
  const app = desktopBridge().app
  const [notice, setNotice] = useState(noNotice)
  const [notesOpen, setNotesOpen] = useState(false)
  const { state, dismissed } = notice
  const key = bannerKey(state)
  // A string or null, so the timer effect compares it by value: a second `none` state with the
  // same key doesn't restart the countdown. A check that the user didn't ask for has no key and
  // starts no timer.
  const passing = state?.status === 'none' ? key : null

  useEffect(() => {
    let current = true
    // The query's promise can't be cancelled, so this flag keeps a late answer from an old effect
    // out of the state.
    const receive = (next: UpdateState) => current && setNotice(held => receiveState(held, next))
    // Subscribing comes before asking: a change between the two would otherwise be missed.
    const stop = app.onUpdateState(receive)
    // An event that came first is newer than this answer.
    app.updateState().then(
      first => current && setNotice(held => (held.state ? held : receiveState(held, first))),
      () => undefined,
    )
    return () => {
      current = false
      stop()
    }
  }, [app])

  useEffect(() => {
    if (!passing) return
    // Stores the key that the timer was started for. If the state moves on earlier, the cleanup
    // cancels the timer, and the next notice gets its full time.
    const timer = window.setTimeout(() => setNotice(held => ({ ...held, dismissed: passing })), UP_TO_DATE_VISIBLE_MS)
    return () => window.clearTimeout(timer)
  }, [passing])

  // A rejection is dropped here and in `install`; the user learns of a failure through an `error`
  // state.
  const check = () => void app.checkForUpdates().catch(() => undefined)
  const install = () => void app.installUpdate().catch(() => undefined)

  // Goes by the state and not by the visible notice, so a downloaded update installs even after
  // "Later".
  useShortcut('check-for-updates', () => {
    if (!app.canCheckForUpdates) return
    if (state?.status === 'ready') install()
    else check()
  })

  // Stands below the hooks, which React needs to run in the same order at every render.
  if (!state || !key || key === dismissed) return null
  const { version, releaseNotes } = state
  const words = describe(state)
  // Holds the text itself, which serves both as condition and as content. Empty notes count as
  // none, and an `error` state shows none even if it carries some.
  const notes = ['ready', 'available', 'downloading'].includes(state.status) && releaseNotes
  // The key holds the version or the error but no progress, so a closed download stays closed
  // until the status changes.
  const dismiss = () => setNotice(held => ({ ...held, dismissed: key }))
  const Chevron = notesOpen ? ChevronUp : ChevronDown

  // `available` gives the bar null, as no figure is known yet, while a download without a
  // percentage starts at 0. A `ready` notice has no close icon because "Later" does the same.
  return (
    <section className={styles.banner} data-status={state.status} role="status" aria-label="Updates">
      {words.icon ? <words.icon size={18} /> : <Spinner />}
      <div className={styles.words}>
        <strong>{words.text}</strong>
        {words.more && <p>{words.more}</p>}
      </div>
      {state.status !== 'ready' && <PlainIconButton label="Dismiss update notice" icon={X} onClick={dismiss} />}
      {(state.status === 'available' || state.status === 'downloading') && (
        <ProgressBar
          label="Update download progress"
          value={state.status === 'available' ? null : (state.percent ?? 0)}
          thin
        />
      )}
      {(notes || state.status === 'ready' || state.status === 'error') && (
        <div className={styles.actions}>
          {notes && (
            <Button variant="text" aria-expanded={notesOpen} onClick={() => setNotesOpen(open => !open)}>
              What's new
              <Chevron />
            </Button>
          )}
          <span />
          {state.status === 'ready' && (
            <>
              <Button variant="ghost" size="small" onClick={dismiss}>
                Later
              </Button>
              <Button variant="primary" size="small" icon={RotateCw} onClick={install}>
                Restart now
              </Button>
            </>
          )}
          {state.status === 'error' && (
            <Button
              size="small"
              icon={version ? RotateCw : RefreshCw}
              title={version ? undefined : withShortcutHint('Check for updates', 'check-for-updates')}
              onClick={version ? install : check}
            >
              Try again
            </Button>
          )}
        </div>
      )}
      {notes && notesOpen && <pre className={styles.notes}>{notes}</pre>}
    </section>
  )
}

interface Words {
  /** A spinner when absent. */
  icon?: LucideIcon
  /**
   * A node and not a string, because the download text wraps its figures in a span that screen
   * readers don't announce.
   */
  text: ReactNode
  more?: ReactNode
}

const describe = (state: UpdateState): Words => {
  const { status, version, error, currentVersion } = state
  const named = version ? `v${version}` : 'a new version'
  switch (status) {
    case 'ready':
      return {
        icon: Download,
        text: 'Update ready — restart Orvanta to apply.',
        more: `Orvanta ${named} has downloaded and installs on restart.`,
      }
    case 'available':
      return { text: `Downloading Orvanta ${named}…` }
    case 'downloading':
      // Read out, the figures would never come to an end.
      return {
        text: (
          <>
            Downloading Orvanta {named}… <span aria-live="off">{transferLabel(state)}</span>
          </>
        ),
      }
    case 'checking':
      return { text: 'Checking for updates…' }
    case 'none':
      return {
        icon: RefreshCw,
        text: `You're up to date — Orvanta ${currentVersion ? `${currentVersion} ` : ''}is the latest version.`,
      }
    // A version marks a failed install, its absence a failed check. The "Try again" button makes
    // the same distinction, so the two must change together.
    case 'error':
      return {
        icon: CircleX,
        text: version ? `Orvanta v${version} could not be installed.` : 'Orvanta could not check for updates.',
        more: error,
      }
  }
}
