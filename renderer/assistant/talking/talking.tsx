/*
 * Holds the controls of the page's live voice conversation: the button that toggles it and the
 * panel that shows it. Both get the same conversation from `usePageLiveVoice`, which throws
 * outside the context, and follow its state through selectors.
 */
import { Mic } from 'lucide-react'
import { classes, IconButton } from '../../kit/index.ts'
import { useLiveVoice, VynAiLiveListening } from '../../voice/index.ts'
import { useControl } from '../control/use-control.tsx'
import { useConversationState } from '../engine/index.ts'
import { openQuestion } from '../page/waiting.ts'
import styles from './talking.module.css'
import { useMayStartTalking, usePageLiveVoice } from './use-talking.ts'

/** Begins and ends a conversation by voice. */
export const MicrophoneButton = () => {
  const live = usePageLiveVoice()
  const isOffered = useLiveVoice(live, () => live.isAvailable())
  const active = useLiveVoice(live, state => state.active)
  const speaking = useLiveVoice(live, state => state.phase === 'speaking')
  // Holds back a start only. While a conversation is active the button stays enabled, so that it
  // can be ended whatever else the page is doing.
  const mayStart = useMayStartTalking()
  if (!isOffered) return null
  return (
    <IconButton
      label={active ? 'End live voice' : 'Start live voice'}
      tooltip={active ? 'End live voice (Esc)' : 'Talk live with Vyn AI'}
      icon={Mic}
      aria-pressed={active}
      disabled={!active && !mayStart}
      className={classes(styles.microphone, active && speaking && styles.speaking)}
      onClick={live.toggle}
    />
  )
}

/** Stands above the composer while there is a conversation by voice, or a failed one. */
export const LiveVoicePanel = () => {
  const live = usePageLiveVoice()
  const isShown = useLiveVoice(live, ({ active, error }) => active || error !== '')
  const mayStart = useMayStartTalking()
  // It can't be answered aloud.
  const question = useConversationState(openQuestion)
  // A pending consent goes before an open question as the `attentionKey`; null lets the question
  // through.
  const consent = useControl(state => state.consent?.id ?? null)
  if (!isShown) return null
  const retry = () => {
    // `toggle` would end a running conversation, so a retry first asks, at the time of the click,
    // that none is active.
    if (mayStart && live.isAvailable() && !live.get().active) live.toggle()
  }
  return <VynAiLiveListening live={live} attentionKey={consent ?? question} onRetry={retry} />
}
