import type { LucideIcon } from 'lucide-react'
import { Button } from '../../kit/index.ts'
import { withShortcutHint } from './shortcut-hints.ts'

/** Ends the toolbar of a page on which a record is written; names the shortcut that does the same. */
export const SaveButton = ({
  label,
  icon,
  saving,
  canSave,
  onSave,
}: {
  label: string
  icon: LucideIcon
  saving: boolean
  canSave: boolean
  onSave: () => void
}) => (
  <Button
    variant="primary"
    icon={icon}
    loading={saving}
    disabled={!canSave}
    title={withShortcutHint(label, 'save')}
    onClick={onSave}
  >
    {label}
  </Button>
)
