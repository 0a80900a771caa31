import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useState,
} from 'react'
import { MAX_MESSAGE_ATTACHMENTS, MAX_MESSAGE_LENGTH } from '../../../shared/assistant/index.ts'
import { endlessWordLook, isFocusLost } from '../../kit/index.ts'
import { useFilesAccess } from '../../shell/index.ts'
import quiet from '../../styles/quiet.module.css'
import { useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { VynAiMentionMenu } from '../mentions/mention-menu.tsx'
import { useMentionMenu } from '../mentions/use-mention-menu.ts'
import { useMentions } from '../mentions/use-mentions.ts'
import { useBusinessName } from '../page/account-words.ts'
import { useAwaitingAnswer } from '../page/waiting.ts'
import styles from './composer.module.css'

const usePlaceholder = (): string => {
  const business = useBusinessName()
  const isOpening = useConversationState(state => state.chatLoading)
  const sending = useTurn(turn => turn.sending)
  const working = useTurn(turn => turn.working)
  const awaitingAnswer = useAwaitingAnswer()
  if (isOpening) return 'Opening conversation…'
  if (sending) return 'Sending your message…'
  if (working) return 'Draft your next question while Vyn AI works…'
  return awaitingAnswer ? 'Type your answer, or choose an option above…' : `Ask about ${business}…`
}

export const MessageField = ({ field }: { field: RefObject<HTMLTextAreaElement | null> }) => {
  const { change, send } = useConversation()
  const draft = useConversationState(state => state.draft)
  const references = useConversationState(state => state.references)
  const pendingCaret = useConversationState(state => state.pendingCaret)
  const isLoading = useConversationState(state => state.settingsLoading)
  const working = useTurn(turn => turn.working)
  const canRefer = useFilesAccess().enabled
  const keys = useId()
  const placeholder = usePlaceholder()
  /** Null without the focus. */
  const [caret, setCaret] = useState<number | null>(null)
  const menu = useMentionMenu({ enabled: canRefer && !isLoading, draft, caret, references, ...useMentions() })

  useLayoutEffect(() => {
    if (pendingCaret === null) return
    field.current?.focus()
    field.current?.setSelectionRange(pendingCaret, pendingCaret)
    // The browser tells nobody of a caret that a script has moved.
    setCaret(pendingCaret)
    change({ pendingCaret: null })
  }, [pendingCaret, field, change])

  // Whoever comes to the page wants to write; whoever is busy in it already, or in a dialog, is left alone.
  useEffect(() => {
    if (!isLoading && (isFocusLost() || !document.activeElement?.closest('main, [role=dialog]'))) field.current?.focus()
  }, [isLoading, field])

  // The button that began or ended a turn is switched off or gone: the keys would reach nothing.
  const busy = useTurn(turn => turn.busy)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever a turn begins or ends
  useEffect(() => {
    const focused = document.activeElement
    if (isFocusLost() || focused?.matches(':disabled')) field.current?.focus()
  }, [busy, field])

  // The field cuts what is too long, and shows only a few of its lines: nobody would miss the end.
  const tellCut = ({ clipboardData, currentTarget }: ClipboardEvent<HTMLTextAreaElement>) => {
    const { value, selectionStart, selectionEnd } = currentTarget
    const pasted = clipboardData.getData('text/plain').replaceAll('\r\n', '\n')
    if (value.length - (selectionEnd - selectionStart) + pasted.length > MAX_MESSAGE_LENGTH)
      change({ error: 'Vyn AI takes up to 8,000 characters. The end of the pasted text was left out.' })
  }
  const press = (event: KeyboardEvent) => {
    // While a character is being composed, Enter belongs to it.
    if (menu.onKeyDown(event) || event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send()
  }
  return (
    <>
      <VynAiMentionMenu menu={menu} />
      <textarea
        ref={field}
        rows={1}
        dir="auto"
        aria-label="Message Vyn AI"
        aria-describedby={keys}
        placeholder={placeholder}
        maxLength={MAX_MESSAGE_LENGTH}
        disabled={isLoading}
        value={draft}
        className={styles.message}
        style={endlessWordLook(draft)}
        onChange={({ target }) => {
          change({ draft: target.value })
          setCaret(target.selectionStart)
        }}
        onSelect={({ currentTarget }) => setCaret(currentTarget.selectionStart)}
        onFocus={({ target }) => setCaret(target.selectionStart)}
        onBlur={() => setCaret(null)}
        onPaste={tellCut}
        onKeyDown={press}
        {...menu.field}
      />
      <p id={keys} className={quiet.quiet}>
        {`Enter to ${working ? 'queue' : 'send'} · Shift+Enter for a new line · up to ${MAX_MESSAGE_ATTACHMENTS} files`}
        {canRefer && ' · type @ to reference a file or @@ a folder'}
      </p>
    </>
  )
}
