/*
 * Shows a message's voice note where there is one and its children otherwise. `MessageNote` first
 * looks for the page's voice, and `Note` is a component of its own because its hooks need that
 * voice and may not be called conditionally.
 */
import type { ReactNode } from 'react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import type { VoiceNote } from '../../../shared/voice.ts'
import { useChatVoiceState, VynAiVoiceNote } from '../../voice/index.ts'
import { useIsTalking } from '../talking/use-talking.ts'
import { type PageVoice, usePageVoice } from './use-page-voice.ts'

interface MessageNoteProps {
  message: VynAiMessage
  kind: VoiceNote['kind']
  /** Shown where the message has no note. */
  children?: ReactNode
}

const Note = ({
  page: { voice, readAloud },
  message: { id, body },
  kind,
  children,
}: MessageNoteProps & { page: PageVoice }) => {
  const note = useChatVoiceState(voice, ({ notes }) => notes.get(id))
  // Compared inside the selector, so the result changes only for the note that starts or stops.
  const playing = useChatVoiceState(voice, ({ playingNote }) => playingNote === id)
  const loading = useChatVoiceState(voice, ({ loadingNote }) => loadingNote === id)
  const isTalking = useIsTalking()
  // Stands after the hooks, which must run in the same order on every render.
  if (!note) return children
  return (
    <VynAiVoiceNote
      note={note}
      kind={kind}
      transcript={kind === 'owner' ? body : note.transcript}
      playing={playing}
      loading={loading}
      onPlay={() => {
        // Nothing plays during a talk; otherwise reading aloud gives way to the note.
        if (isTalking) return
        readAloud.stop()
        void voice.playNote(id)
      }}
      onStop={voice.stopNote}
    />
  )
}

/** What was said in a message, when its sound is kept on this computer. */
export const MessageNote = (props: MessageNoteProps) => {
  const page = usePageVoice()
  return page ? <Note page={page} {...props} /> : props.children
}
