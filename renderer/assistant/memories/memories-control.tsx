/*
 * Shows a button that opens the memory panel. The panel is mounted only while open is true, so
 * closing it discards its component state and the next opening starts with a fresh one. The
 * service is fetched from the desktop bridge only when the panel is rendered.
 */
import { Brain } from 'lucide-react'
import { useState } from 'react'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, classes } from '../../kit/index.ts'
import choice from '../choices/choice-menu.module.css'
import { VynAiMemoryPanel } from './memory-panel.tsx'

/** What the assistant remembers, behind its button. */
export const MemoriesControl = () => {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button
        variant="ghost"
        size="small"
        icon={Brain}
        aria-label="Memories"
        aria-haspopup="dialog"
        aria-expanded={open}
        title="Memories"
        className={choice.button}
        onClick={() => setOpen(true)}
      >
        <span className={classes(choice.shown, choice.collapses)}>Memories</span>
      </Button>
      {open && <VynAiMemoryPanel service={desktopBridge().vynAi.memory} onClose={() => setOpen(false)} />}
    </>
  )
}
