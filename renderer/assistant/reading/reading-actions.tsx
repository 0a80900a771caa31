/*
 * Draws the two buttons under a reply that read it aloud, in full or as a summary. Both send their
 * clicks to the page's one `ReadAloud` and hold no state of their own: labels, icons and progress
 * are selected from the state that it shares. What is loading, stopped or being read carries a
 * message id and a mode, so each button reacts only to its own pair, though every reply watches
 * the same state.
 */
import { Square, Text, Volume2 } from 'lucide-react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { useIsTalking } from '../talking/use-talking.ts'
import { RowAction } from '../transcript/row-action.tsx'
import type { ReadingMode } from './read-aloud.ts'
import styles from './reading-actions.module.css'
import { type PageVoice, usePageVoice, useReading } from './use-page-voice.ts'

/** Of several pieces, the one that is heard. */
const useProgress = (page: PageVoice, messageId: number, mode: ReadingMode) =>
  useReading(page, ({ reading }) => {
    // Null and the empty string differ: null means that this pair is not being read, '' that it is
    // read in a single piece. With chunk 2 of 5 the answer is "2/5".
    if (reading?.messageId !== messageId || reading.mode !== mode) return null
    return reading.total > 1 ? `${reading.chunk}/${reading.total}` : ''
  })

const LOADING = 'Loading the voice…'

/** What there is to say while nothing is heard. */
const useNote = (page: PageVoice, messageId: number, mode: ReadingMode) =>
  useReading(page, ({ loading, stopped }) => {
    const isMeant = (wish: typeof loading) => wish?.messageId === messageId && wish.mode === mode
    // Loading wins over stopped when both name this pair.
    return isMeant(loading) ? LOADING : isMeant(stopped) ? 'Stopped' : ''
  })

const Progress = ({ children }: { children: string }) => <span aria-live="polite">{children}</span>

/** Stands there also when empty: only then is it read out when it speaks. */
const Words = ({ note, children }: { note: string; children: string }) => (
  <span>
    <span aria-live="polite">{note}</span>
    {note === '' && children}
  </span>
)

const Actions = ({ page, message }: { page: PageVoice; message: VynAiMessage }) => {
  const full = useProgress(page, message.id, 'full')
  const summary = useProgress(page, message.id, 'summary')
  const fullNote = useNote(page, message.id, 'full')
  const summaryNote = useNote(page, message.id, 'summary')
  const isPreparing = useReading(page, ({ preparingSpeech }) => preparingSpeech === message.id)
  // The same call serves starting and stopping: the button passes only message and mode, and
  // `ReadAloud` decides.
  const read = (mode: ReadingMode) => void page.readAloud.read(message, mode)
  // Compared with null, since '' also means that the summary is being read. A note of "Stopped"
  // doesn't count, so the button offers the summary again.
  const hasSummary = isPreparing || summary !== null || summaryNote === LOADING
  return (
    <>
      <RowAction
        icon={full === null ? Volume2 : Square}
        busy={fullNote === LOADING}
        aria-pressed={fullNote === LOADING || full !== null}
        title="Read the original response"
        onClick={() => read('full')}
      >
        <Words note={fullNote}>{full === null ? 'Read Aloud' : 'Stop reading aloud'}</Words>
        {full && fullNote === '' && <Progress>{full}</Progress>}
      </RowAction>
      <RowAction
        icon={summary === null ? Text : Square}
        busy={isPreparing || summaryNote === LOADING}
        aria-pressed={hasSummary}
        aria-label={hasSummary ? 'Stop reading summary' : 'Read Summary'}
        title="Uses extra tokens to generate a summary. A saved summary is reused."
        onClick={() => read('summary')}
      >
        <span className={styles.summary}>
          <span>
            <Words note={isPreparing ? 'Preparing the summary…' : summaryNote}>
              {summary === null ? 'Read Summary' : 'Stop reading summary'}
            </Words>
            {summary && summaryNote === '' && <Progress>{` ${summary}`}</Progress>}
          </span>
          {/* The tooltip says it too. */}
          <small aria-hidden="true">Uses extra tokens</small>
        </span>
      </RowAction>
    </>
  )
}

/** Two ways to hear a reply: as it is, or in short. */
export const ReadingActions = ({ message }: { message: VynAiMessage }) => {
  const page = usePageVoice()
  const isTalking = useIsTalking()
  // Without a voice from the context, or during a talk, nothing is drawn.
  return page && !isTalking && <Actions page={page} message={message} />
}
