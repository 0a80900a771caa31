/*
 * Draws minimize, maximize and close buttons that hand each click to the desktop bridge. Without a
 * bridge, or on macOS, it renders nothing.
 */
import { Minus, Square, X } from 'lucide-react'
import { findDesktopBridge } from '../desktop-bridge.ts'
import styles from './window-controls.module.css'

/** The window's own buttons, which macOS draws itself. */
export const WindowControls = () => {
  const bridge = findDesktopBridge()
  if (!bridge || bridge.isDarwin) return null
  // Taken off `bridge.app`, these run without it as their `this`, so the bridge has to supply
  // functions that don't rely on one.
  const { minimize, maximize, close } = bridge.app
  return (
    <div className={styles.controls} role="group" aria-label="Window controls">
      <button type="button" aria-label="Minimize" title="Minimize" onClick={() => void minimize()}>
        <Minus strokeWidth={1.5} />
      </button>
      <button type="button" aria-label="Maximize" title="Maximize" onClick={() => void maximize()}>
        <Square size={13} strokeWidth={1.5} />
      </button>
      <button type="button" aria-label="Close" title="Close" className={styles.close} onClick={() => void close()}>
        <X strokeWidth={1.5} />
      </button>
    </div>
  )
}
