import type { VynAiPermissionMode, VynAiPermissionModeOption, VynAiSettings } from '../../../shared/assistant/index.ts'
import type { ConversationState } from '../engine/index.ts'

type Mode = VynAiPermissionModeOption

const readOnly: Mode = {
  value: 'read-only',
  label: 'Read Only',
  description: 'Vyn may read permitted records but cannot make changes.',
  available: true,
}
const permissionModeDefaults: readonly Mode[] = [
  {
    value: 'full-access',
    label: 'Full Access',
    description: 'Vyn may read records and take permitted actions.',
    available: true,
  },
  {
    value: 'auto',
    label: 'Auto',
    description: 'Vyn chooses when to use your permitted business tools.',
    available: true,
  },
  readOnly,
]
const developerMode: Mode = {
  value: 'developer-mode',
  label: 'Developer Mode',
  description: "Vyn may customize this Enterprise business's isolated custom app.",
  available: true,
}

/** The mode with the service's words, as far as it has any: its reader calls a mode without a name by its value. */
const reworded = (mode: Mode, own: Mode | undefined): Mode => ({
  ...mode,
  label: own && own.label !== own.value ? own.label : mode.label,
  description: own?.description || mode.description,
})

/** What is offered, with the service's words. Reading is always allowed; a service that names no modes allows them all. */
export const permissionModesOf = (settings: VynAiSettings | null): Mode[] => {
  const named = settings?.chat_permissions?.permission_modes ?? []
  const modes = permissionModeDefaults.map(mode => {
    const own = named.find(({ value }) => value === mode.value)
    const available = mode === readOnly || named.length === 0 || own?.available === true
    return { ...reworded(mode, own), available }
  })
  const developer = named.find(({ value, available }) => value === 'developer-mode' && available)
  return developer ? [...modes, reworded(developerMode, developer)] : modes
}

const inForce = (modes: readonly Mode[], chosen: VynAiPermissionMode): Mode =>
  modes.find(({ value, available }) => value === chosen && available) ??
  modes.find(({ value, available }) => value === 'auto' && available) ??
  modes.find(({ value }) => value === 'read-only') ??
  readOnly

type Choice = Pick<ConversationState, 'settings' | 'permissionMode'>

export const selectedPermissionMode = ({ settings, permissionMode }: Choice): Mode =>
  inForce(permissionModesOf(settings), permissionMode)

/** The mode that the next message is sent with. */
export const effectivePermissionMode = (state: Choice): VynAiPermissionMode => selectedPermissionMode(state).value
