/*
 * Lets a person find an action by typing part of its label or detail, and runs the one picked. The
 * typed text is held here; each change filters the actions anew and PickDialog lists the matches.
 * The text is emptied when the dialog reports that it has closed.
 */
import { CornerDownLeft, type LucideIcon, Plus } from 'lucide-react'
import { useState } from 'react'
import { PickDialog } from '../kit/index.ts'

export interface PaletteAction {
  id: string
  label: string
  detail?: string
  icon?: LucideIcon
  run: () => void
}

/**
 * The query is matched as one piece, ignoring case: “sales inv” finds “New sales invoice”,
 * “invoice sales” doesn't. A blank query gives back the very array passed in.
 */
export const filterPaletteActions = (actions: readonly PaletteAction[], query: string): readonly PaletteAction[] => {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return actions
  return actions.filter(({ label, detail = '' }) => `${label} ${detail}`.toLowerCase().includes(wanted))
}

/** Everything that can be created, by name. */
export const CommandPalette = ({
  open,
  actions,
  onClose,
}: {
  open: boolean
  actions: readonly PaletteAction[]
  onClose: () => void
}) => {
  const [query, setQuery] = useState('')
  const matches = filterPaletteActions(actions, query)

  const pick = (action: PaletteAction) => {
    // Asked for before the action runs, so the palette is told to close even if the action throws.
    onClose()
    action.run()
  }

  return (
    <PickDialog
      open={open}
      label="New…"
      icon={Plus}
      fieldLabel="What do you want to create?"
      placeholder="New…"
      closeLabel="Close"
      listLabel="Create"
      text={query}
      onText={setQuery}
      items={matches}
      keyOf={({ id }) => id}
      row={({ label, detail, icon: Icon = Plus }, active) => ({
        mark: <Icon />,
        title: label,
        detail,
        end: active && <CornerDownLeft />,
      })}
      homeAndEnd
      onPick={pick}
      onClose={onClose}
      onClosed={() => setQuery('')}
    >
      {actions.length === 0
        ? 'Your account has nothing it can create from here.'
        : `Nothing matches “${query.trim()}”.`}
    </PickDialog>
  )
}
