import { Shield } from 'lucide-react'
import { useConversation, useConversationState } from '../engine/index.ts'
import { ChoiceMenu } from './choice-menu.tsx'
import { permissionModesOf, selectedPermissionMode } from './permission-modes.ts'

/** What the assistant may do for the next messages. */
export const PermissionControl = () => {
  const { change } = useConversation()
  const isLoading = useConversationState(state => state.settingsLoading)
  const settings = useConversationState(state => state.settings)
  const permissionMode = useConversationState(state => state.permissionMode)
  const selected = selectedPermissionMode({ settings, permissionMode })
  return (
    <ChoiceMenu
      name="Permission mode"
      label="Vyn AI permission mode"
      heading="Permission for your next message"
      icon={Shield}
      side="top"
      value={selected.value}
      shown={selected.label}
      options={permissionModesOf(settings).map(({ available, ...mode }) => ({
        ...mode,
        refusal: available ? undefined : `${mode.label} is not available with this Vyn AI access.`,
      }))}
      disabled={isLoading}
      onChoose={value => change({ permissionMode: value })}
    />
  )
}
