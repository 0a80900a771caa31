import { User } from 'lucide-react'
import { desktopBridge } from '../../desktop-bridge.ts'
import { useConversation, useConversationState } from '../engine/index.ts'
import { ChoiceMenu } from './choice-menu.tsx'
import { savePersona } from './save-persona.ts'

/** How the assistant sounds. */
export const PersonaControl = () => {
  const conversation = useConversation()
  const settings = useConversationState(state => state.settings)
  const isSaving = useConversationState(state => state.savingPersona)
  if (!settings || settings.personas.length === 0) return null
  const { persona } = settings.preferences
  const choose = (slug: string) => void savePersona(conversation, desktopBridge().vynAi.saveSettings, slug)
  return (
    <ChoiceMenu
      name="Persona"
      label="Vyn AI persona"
      heading="How Vyn AI should sound"
      icon={User}
      side="bottom"
      value={persona}
      shown={settings.personas.find(({ slug }) => slug === persona)?.name ?? persona}
      options={settings.personas.map(({ slug, name, blurb }) => ({ value: slug, label: name, description: blurb }))}
      disabled={false}
      loading={isSaving}
      collapses
      onChoose={choose}
    />
  )
}
