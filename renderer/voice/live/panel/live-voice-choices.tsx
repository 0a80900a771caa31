/*
 * Offers the voices and avatars of the catalog as select fields, or says why there are none to
 * choose. The fields hold no state: each change goes to live.changeSettings with just its own
 * setting, and the new value comes back through the store.
 */
import { RefreshCw } from 'lucide-react'
import { Button, classes, SelectField } from '../../../kit/index.ts'
import type { LiveConversation } from '../live-conversation.ts'
import { useLiveVoice } from '../use-live-voice.ts'
import styles from './live-voice-choices.module.css'

/** Which voice speaks and who is seen. `inline` is for one line above a running conversation. */
export const LiveVoiceChoices = ({
  live,
  showView = true,
  inline = false,
}: {
  live: LiveConversation
  /**
   * The panel of a running conversation turns this off, as it has view buttons of its own.
   */
  showView?: boolean
  inline?: boolean
}) => {
  const catalog = useLiveVoice(live, state => state.catalog)
  const loading = useLiveVoice(live, state => state.catalogLoading)
  const error = useLiveVoice(live, state => state.catalogError)
  const { voiceProfileId, avatarProfileId, visualMode } = useLiveVoice(live, state => state.settings)
  // A catalog that has arrived may still say that the service isn't available. An error comes
  // before the loading text, and only an error brings the button to try again.
  if (!catalog?.available)
    return (
      <div className={styles.missing}>
        <p role="status">
          {error || (loading ? 'Loading conversation voices…' : 'Live conversation is not available right now.')}
        </p>
        {error && (
          <Button size="small" icon={RefreshCw} loading={loading} onClick={() => void live.readCatalog()}>
            Try again
          </Button>
        )}
      </div>
    )
  const { voices, avatars } = catalog
  // Without avatars both the avatar field and the choice of the avatar view disappear, so nobody
  // can pick a view here that has nothing to show.
  const hasAvatars = avatars.length > 0
  return (
    <fieldset aria-label="Live conversation preferences" className={classes(styles.choices, inline && styles.inline)}>
      <SelectField
        label="Conversation voice"
        value={voiceProfileId ?? ''}
        choices={voices.map(({ id, label, locale }) => ({ value: id, label: `${label} · ${locale}` }))}
        onChange={id => live.changeSettings({ voiceProfileId: id })}
      />
      {hasAvatars && (
        <SelectField
          label="Avatar"
          aria-label="Conversation avatar"
          value={avatarProfileId ?? ''}
          choices={avatars.map(({ id, label }) => ({ value: id, label }))}
          onChange={id => live.changeSettings({ avatarProfileId: id })}
        />
      )}
      {showView && (
        <SelectField
          label="Conversation view"
          value={visualMode}
          choices={[
            { value: 'audio', label: 'Audio' },
            ...(hasAvatars ? [{ value: 'avatar' as const, label: 'Fullscreen avatar' }] : []),
          ]}
          onChange={view => live.changeSettings({ visualMode: view })}
        />
      )}
    </fieldset>
  )
}
