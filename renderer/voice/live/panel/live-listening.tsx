/*
 * Draws a running voice conversation, in the page or over the whole window, and passes the user's
 * choices back to it. The parts read what they need from live through useLiveVoice and call its
 * methods; the next state redraws them. VynAiLiveListening decides between page and window and
 * renders one Content in one of the two places, and Content puts picture, words, transcript and
 * controls together. What the panel keeps for itself is whether it is expanded, which changes it
 * has already answered and which avatar stream failed.
 */
import {
  ArrowLeft,
  AudioLines,
  ChevronRight,
  Maximize2,
  MessageSquareText,
  Mic,
  MicOff,
  PhoneOff,
  RotateCcw,
  Square,
  Target,
  Video,
  X,
} from 'lucide-react'
import { type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { Button, classes, IconButton, WindowLayer } from '../../../kit/index.ts'
import type { LiveConversation } from '../live-conversation.ts'
import { useLiveVoice } from '../use-live-voice.ts'
import { AvatarVideo } from './avatar-video.tsx'
import styles from './live-listening.module.css'
import { LiveVoiceChoices } from './live-voice-choices.tsx'
import { metricLabels, metricValue, panelWords } from './panel-words.ts'
import { useFullWindow } from './use-full-window.ts'
import { VynAiVoiceVisualizer } from './voice-visualizer.tsx'

interface LiveVoicePanel {
  live: LiveConversation
  /** Something on the page waits for the user: the panel makes room for it. */
  attentionKey: string | number | null
  onRetry: () => void
}

/**
 * One choice for the user, though the settings keep it in two fields: visualMode wins when it is
 * 'avatar', otherwise audioVisual names the drawing.
 */
type View = 'pulses' | 'spectrum' | 'avatar'

interface PartProps {
  live: LiveConversation
}

const useView = (live: LiveConversation): View =>
  useLiveVoice(live, ({ settings }) => (settings.visualMode === 'avatar' ? 'avatar' : settings.audioVisual))

const useHasFailed = (live: LiveConversation) => useLiveVoice(live, ({ phase }) => phase === 'error')

/** The avatar, or a place for it. */
const Stage = ({ live, failed, onFailed }: PartProps & { failed: boolean; onFailed: () => void }) => {
  // A stream that exists before the avatar is ready isn't shown yet; the icon keeps its place.
  const stream = useLiveVoice(live, state => (state.avatarState === 'ready' ? state.avatarStream : null))
  const paused = useLiveVoice(live, state => state.avatarPaused)
  return (
    <div className={styles.stage}>
      {stream && !failed ? (
        <AvatarVideo stream={stream} paused={paused} onUnavailable={onFailed} />
      ) : (
        <Video size={32} strokeWidth={1.25} />
      )}
    </div>
  )
}

/**
 * The avatar can be lost in two ways: its video failed here, or the conversation calls it
 * unavailable. The standard sentence gives way to a notice, which Content shows itself, and to a
 * failed conversation.
 */
const AvatarNotice = ({ live, failed }: PartProps & { failed: boolean }) => {
  const state = useLiveVoice(live, ({ avatarState }) => avatarState)
  const notice = useLiveVoice(live, state => state.notice)
  const hasFailed = useHasFailed(live)
  const isLost = failed || state === 'unavailable'
  if (useView(live) !== 'avatar') return null
  return (
    <>
      {state === 'connecting' && !failed && <p>Preparing your avatar…</p>}
      {isLost && notice === '' && !hasFailed && (
        <p role="status">Avatar unavailable. Your conversation continues with voice and captions.</p>
      )}
    </>
  )
}

/** Keeps the end of what is being said in view. */
const useNewestWords = (user: string, assistant: string) => {
  const area = useRef<HTMLElement>(null)
  const userRow = useRef<HTMLElement>(null)
  const assistantRow = useRef<HTMLElement>(null)
  // Where this hook last put the scroll position. A position above it tells that the user has
  // scrolled back.
  const lastTop = useRef(0)
  const show = (row: HTMLElement | null) => {
    if (!area.current || !row) return
    // Adding the distance between the two bottom edges aligns them, in both directions: a row
    // ending at 110 in an area ending at 80 moves the position by 30, one ending at 10 by -70.
    area.current.scrollTop += row.getBoundingClientRect().bottom - area.current.getBoundingClientRect().bottom
    // Read back rather than computed, because the browser limits the position to what can be
    // scrolled.
    lastTop.current = area.current.scrollTop
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every word of the user's
  useLayoutEffect(() => show(userRow.current), [user])
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every word of the assistant's
  useLayoutEffect(() => {
    if (!area.current) return
    // With the last position at 60, 58 counts as reading and 59 doesn't: one pixel is left for
    // rounding. If the text shrinks until only 20 can be scrolled, the browser moves to 20 by
    // itself, and the smaller bound keeps that from looking like the user's doing.
    const { scrollTop, scrollHeight, clientHeight } = area.current
    // Who reads further up isn't pulled back. A shorter text has moved the reader by itself.
    const isReading = scrollTop + 1 < Math.min(lastTop.current, scrollHeight - clientHeight)
    if (!isReading) show(assistantRow.current)
  }, [assistant])
  return { area, userRow, assistantRow }
}

const Transcripts = ({ live }: PartProps) => {
  const user = useLiveVoice(live, state => state.userText)
  const assistant = useLiveVoice(live, state => state.assistantText)
  // The hook has to run before the early return, and it copes with refs that are empty while there
  // is no text.
  const { area, userRow, assistantRow } = useNewestWords(user, assistant)
  if (!user && !assistant) return null
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by itself, also by keys
    <section ref={area} tabIndex={0} aria-label="Live conversation transcript" className={styles.transcripts}>
      {user && (
        <figure ref={userRow} aria-label="Your live transcript" className={styles.user}>
          <strong>You</strong>
          <p>{user}</p>
        </figure>
      )}
      {assistant && (
        <figure ref={assistantRow} aria-label="Vyn AI live transcript">
          <strong>Vyn AI</strong>
          <p>{assistant}</p>
        </figure>
      )}
    </section>
  )
}

const views = [
  { view: 'pulses', label: 'Circular pulses', icon: Target },
  { view: 'spectrum', label: 'Audio spectrum', icon: AudioLines },
  { view: 'avatar', label: 'Live avatar', icon: Video },
] as const

const Views = ({ live, hasAvatar, helpId }: PartProps & { hasAvatar: boolean; helpId: string }) => {
  const current = useView(live)
  const choose = (view: View) => {
    if (view === current) return
    // Choosing the avatar leaves audioVisual as it is. Choosing a drawing has to set both fields,
    // or the avatar would go on winning in useView.
    live.changeSettings(view === 'avatar' ? { visualMode: 'avatar' } : { visualMode: 'audio', audioVisual: view })
  }
  return (
    <>
      <fieldset
        aria-label="Voice visualization"
        aria-describedby={hasAvatar ? helpId : undefined}
        className={styles.views}
      >
        {views
          .filter(({ view }) => hasAvatar || view !== 'avatar')
          .map(({ view, label, icon }) => (
            <IconButton
              key={view}
              label={label}
              icon={icon}
              aria-pressed={view === current}
              className={styles.view}
              onClick={() => choose(view)}
            />
          ))}
      </fieldset>
      <IconButton label="Continue in text chat" icon={MessageSquareText} onClick={live.stop} />
    </>
  )
}

/**
 * toggleMute, interrupt and stop are handed over as bare functions, so they have to work without
 * live as their this. After a failure, trying again replaces muting, while the last button still
 * calls stop under another name.
 */
const Controls = ({ live, onRetry }: PartProps & { onRetry: () => void }) => {
  const hasFailed = useHasFailed(live)
  const muted = useLiveVoice(live, state => state.muted)
  const canInterrupt = useLiveVoice(live, state => state.canInterrupt)
  return (
    <div className={styles.controls}>
      {hasFailed ? (
        <Button icon={RotateCcw} onClick={onRetry}>
          Try again
        </Button>
      ) : (
        <Button
          icon={muted ? MicOff : Mic}
          aria-label={muted ? 'Unmute microphone' : 'Mute microphone'}
          title={muted ? 'Unmute microphone' : 'Mute microphone'}
          aria-pressed={muted}
          onClick={live.toggleMute}
        >
          <span className={styles.label}>{muted ? 'Unmute' : 'Mute'}</span>
        </Button>
      )}
      {canInterrupt && !hasFailed && (
        <Button onClick={live.interrupt}>
          <Square fill="currentColor" />
          Stop speaking
        </Button>
      )}
      <Button
        variant="danger"
        icon={hasFailed ? X : PhoneOff}
        aria-label={hasFailed ? 'Close live voice' : 'End live voice'}
        title={hasFailed ? 'Close live voice' : 'End live voice'}
        onClick={live.stop}
      >
        <span className={styles.label}>{hasFailed ? 'Close' : 'End'}</span>
      </Button>
    </div>
  )
}

const ConnectionDetails = ({ live }: PartProps) => {
  const metrics = useLiveVoice(live, state => state.metrics)
  return (
    <details className={styles.details}>
      <summary>
        <ChevronRight />
        Connection details
      </summary>
      <dl>
        {metricLabels.map(([name, label]) => (
          <div key={name}>
            <dt>{label}</dt>
            <dd>{metricValue(name, metrics[name])}</dd>
          </div>
        ))}
      </dl>
      <p>Network round trip includes both directions. One-way microphone transfer is not measured.</p>
    </details>
  )
}

/**
 * The two ids name and describe the section or dialog around these words, so the elements that
 * carry them have to stay.
 */
const Words = ({ live, titleId, statusId }: PartProps & { titleId: string; statusId: string }) => {
  const phase = useLiveVoice(live, state => state.phase)
  const muted = useLiveVoice(live, state => state.muted)
  const error = useLiveVoice(live, state => state.error)
  const { status, title, hint } = panelWords({ phase, muted, error })
  return (
    <>
      <p
        id={statusId}
        role="status"
        aria-atomic="true"
        className={classes(styles.status, phase === 'error' && styles.lost)}
      >
        {status}
      </p>
      <h2 id={titleId}>{title}</h2>
      <p>{hint}</p>
    </>
  )
}

/** The same in the page and over the whole window. */
const Content = ({
  live,
  onRetry,
  expanded,
  onExpand,
  toggle,
  titleId,
  statusId,
}: Omit<LiveVoicePanel, 'attentionKey'> & {
  expanded: boolean
  onExpand: (expanded: boolean) => void
  toggle: RefObject<HTMLButtonElement | null>
  titleId: string
  statusId: string
}) => {
  const helpId = useId()
  const view = useView(live)
  const hasFailed = useHasFailed(live)
  const notice = useLiveVoice(live, state => state.notice)
  const stream = useLiveVoice(live, state => state.avatarStream)
  // A chosen avatar keeps its button even when none is offered, so the current view stays among
  // the choices.
  const hasAvatar = useLiveVoice(live, () => live.offersAvatar()) || view === 'avatar'
  // Affects the layout only; the stage is drawn for the avatar view even when the avatar is
  // unavailable.
  const showsAvatar = useLiveVoice(live, ({ avatarState }) => view === 'avatar' && avatarState !== 'unavailable')
  /** The stream whose video could not be shown; another one gets its chance. */
  const [lost, setLost] = useState<MediaStream | null>(null)
  // Streams are compared by identity, so a new one clears the failure without a reset. Without the
  // null check, having no stream and no loss would be equal and count as a failure.
  const hasLost = stream !== null && stream === lost
  const lose = () => {
    setLost(stream)
    live.avatarFailed()
  }
  return (
    <div className={classes(styles.content, expanded && styles.expanded, showsAvatar && styles.withAvatar)}>
      <header className={styles.header}>
        <span className={classes(styles.dot, hasFailed && styles.failed)} />
        <strong>Vyn AI</strong>
        <span>Live voice</span>
        <Button
          ref={toggle}
          variant="ghost"
          size="small"
          icon={expanded ? ArrowLeft : Maximize2}
          aria-label={expanded ? 'Exit fullscreen' : 'Expand live voice'}
          onClick={() => onExpand(!expanded)}
        >
          {expanded ? 'Exit fullscreen' : 'Expand'}
        </Button>
      </header>
      <div className={styles.choices}>
        <LiveVoiceChoices live={live} showView={false} inline />
      </div>
      <div className={styles.body}>
        {view === 'avatar' ? (
          <Stage live={live} failed={hasLost} onFailed={lose} />
        ) : (
          <VynAiVoiceVisualizer readActivity={live.readActivity} active={!hasFailed} mode={view} />
        )}
        <div className={styles.words}>
          <Words live={live} titleId={titleId} statusId={statusId} />
          <AvatarNotice live={live} failed={hasLost} />
          {notice && (
            <p role="status" className={styles.notice}>
              {notice}
            </p>
          )}
          <Transcripts live={live} />
        </div>
      </div>
      <footer className={styles.footer}>
        <div>
          <Views live={live} hasAvatar={hasAvatar} helpId={helpId} />
          <Controls live={live} onRetry={onRetry} />
        </div>
        <div>
          {hasAvatar && (
            <p id={helpId} className={styles.help}>
              Your conversation stays in this chat when you change views.
            </p>
          )}
          <ConnectionDetails live={live} />
        </div>
      </footer>
    </div>
  )
}

/** A conversation by voice: who is heard, what was said, and what the user can do about it. */
export const VynAiLiveListening = ({ live, attentionKey, onRetry }: LiveVoicePanel) => {
  const hasAvatar = useView(live) === 'avatar'
  const [expanded, setExpanded] = useState(hasAvatar)
  // expanded is what is wanted, isOpen whether the window may show it yet. With the avatar the two
  // can differ while the browser decides about the full screen, and the section in the page is
  // already gone by then.
  const isOpen = useFullWindow(expanded, hasAvatar, () => setExpanded(false))
  const toggle = useRef<HTMLButtonElement>(null)
  const wasExpanded = useRef(expanded)
  const ids = { titleId: useId(), statusId: useId() }

  // The last key and view that were answered. Comparing them during render lets React start over
  // with the corrected state before anything is drawn.
  const [seen, setSeen] = useState({ attentionKey, hasAvatar })
  if (seen.attentionKey !== attentionKey || seen.hasAvatar !== hasAvatar) {
    // Has to be set whenever one of the two differs, or the condition would hold again on each
    // render without end.
    setSeen({ attentionKey, hasAvatar })
    // A new key folds the panel up: null to 4 does, and so does 4 to 5, while 4 to null leaves it
    // as it is. Turning to the avatar expands it only if nothing waits.
    if (attentionKey !== null && attentionKey !== seen.attentionKey) setExpanded(false)
    else if (attentionKey === null && hasAvatar && !seen.hasAvatar) setExpanded(true)
  }

  useEffect(() => {
    // Only the change from expanded to folded moves the focus, and not while something waits for
    // the user, as this button would then draw the focus away from it.
    if (wasExpanded.current && !expanded && attentionKey === null) toggle.current?.focus()
    wasExpanded.current = expanded
  }, [expanded, attentionKey])

  // The same element goes into one of two places. Moving it mounts it anew, so what Content holds,
  // such as the lost stream and the scroll position, starts afresh.
  const content = (
    <Content live={live} onRetry={onRetry} expanded={expanded} onExpand={setExpanded} toggle={toggle} {...ids} />
  )
  return (
    <>
      {!expanded && (
        <section aria-label="Live Vyn AI voice" aria-describedby={ids.statusId} className={styles.panel}>
          {content}
        </section>
      )}
      <WindowLayer
        open={isOpen}
        labelledBy={ids.titleId}
        describedBy={ids.statusId}
        initialFocus={toggle}
        onClose={() => setExpanded(false)}
      >
        {expanded && content}
      </WindowLayer>
    </>
  )
}
