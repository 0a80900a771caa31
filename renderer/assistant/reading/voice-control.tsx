/*
 * Draws the button that opens the voice settings, and the settings themselves in its popover.
 * Whether it is open is kept in the state of `ReadAloud`, not here: the popover and the close
 * button of the settings both ask for a change there, and the new state comes back through
 * `useReading`. Settings and models come from the chat's voice, which also takes the changes.
 */
import { AudioLines } from 'lucide-react'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, classes, Popover } from '../../kit/index.ts'
import { LiveVoiceChoices, useChatVoiceState, VynAiVoiceSettings } from '../../voice/index.ts'
import choice from '../choices/choice-menu.module.css'
import styles from '../talking/talking.module.css'
import { useIsTalking, usePageLiveVoice } from '../talking/use-talking.ts'
import { type PageVoice, usePageVoice, useReading } from './use-page-voice.ts'

const Settings = ({ voice, readAloud }: PageVoice) => {
  // Settings and models are selected one by one, so each value stays a part of the state and isn't
  // wrapped in a new object.
  const settings = useChatVoiceState(voice, state => state.settings)
  const models = useChatVoiceState(voice, state => state.models)
  const live = usePageLiveVoice()
  return (
    <VynAiVoiceSettings
      live={Boolean(desktopBridge().liveVoice)}
      liveChoices={<LiveVoiceChoices live={live} />}
      settings={settings}
      models={models}
      onChange={voice.updateSettings}
      onDownloadVoice={voiceId => void voice.downloadVoice(voiceId)}
      onClose={() => readAloud.openVoiceSettings(false)}
    />
  )
}

const Control = (page: PageVoice) => {
  const isTalking = useIsTalking()
  const isOpen = useReading(page, state => state.voiceSettingsOpen)
  return (
    <Popover
      label="Voice settings"
      width={448}
      open={isOpen}
      onOpenChange={open => page.readAloud.openVoiceSettings(open)}
      trigger={
        <Button
          variant="ghost"
          size="small"
          icon={AudioLines}
          aria-label="Voice settings"
          title="Voice settings"
          className={classes(choice.button, isTalking && styles.talking)}
        >
          <span className={classes(choice.shown, choice.collapses)}>Voice</span>
        </Button>
      }
    >
      <Settings {...page} />
    </Popover>
  )
}

/** How the assistant sounds on this computer. */
export const VoiceControl = () => {
  // Outside a provider there is no voice to set, and nothing is drawn.
  const page = usePageVoice()
  return page && <Control {...page} />
}
