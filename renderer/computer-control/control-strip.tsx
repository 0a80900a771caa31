/*
 * Shows a live status line with what the assistant is doing and a button to end it; the wording
 * follows from the session, while stopping itself is left to `onStop`.
 */
import { Square } from 'lucide-react'
import type { ControlSession } from '../../shared/computer-control/records.ts'
import { Button, classes } from '../kit/index.ts'
import styles from './control-strip.module.css'
import { describeComputerControlTool } from './words.ts'

/** Says what the assistant does on this computer now, and ends it. */
export const VynAiComputerControlStrip = ({
  session: { scope, app, tool },
  compact = false,
  stopping = false,
  onStop,
}: {
  session: ControlSession
  compact?: boolean
  stopping?: boolean
  onStop: () => void
}) => {
  const doing = scope === 'act' ? 'working' : 'reading'
  // Completes the headline: "in Firefox" with an app; without one "working on this computer" for
  // scope "act" and "reading this computer" otherwise.
  const place = app !== null ? `in ${app}` : scope === 'act' ? 'on this computer' : 'this computer'
  const headline = `Vyn is ${doing} ${place}`
  // In compact form this text leaves the strip for the headline's tooltip, but the status label
  // holds it either way.
  const step = describeComputerControlTool(tool, app)
  return (
    <div className={classes(styles.strip, compact && styles.compact)}>
      <div role="status" aria-label={`${headline}: ${step}`} className={styles.words}>
        <span className={styles.dot} aria-hidden="true" />
        <strong title={compact ? step : undefined}>{headline}</strong>
        {!compact && <small>{step}</small>}
      </div>
      <Button
        size="small"
        icon={Square}
        className={styles.stop}
        aria-label="Stop Vyn controlling this computer"
        title="Stop Vyn controlling this computer"
        disabled={stopping}
        onClick={onStop}
      >
        <span>{stopping ? 'Stopping…' : 'Stop (Esc)'}</span>
      </Button>
    </div>
  )
}
