/*
 * Turns draft and caret into an open or closed search menu. During each render the mention is
 * detected, dropped if it is already chosen or dismissed, and made into a search key; an effect on
 * that key waits, searches and stores the answer. What is shown follows from comparing the key of
 * the stored answer with the current one. Keys move the active option, choose it or close the
 * menu, and applying the choice is left to `onChoose`.
 */
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react'
import type { VynAiReference } from '../../../shared/assistant/index.ts'
import type { WorkspaceFileItem } from '../../../shared/workspace-files.ts'
import { messageOf } from '../../kit/index.ts'
import { detectMention, type MentionQuery } from './mention-text.ts'

const MENTION_SEARCH_DEBOUNCE_MS = 200
const MENTION_RESULTS = 8

export const MENTION_MENU_ID = 'vyn-ai-mention-menu'
export const mentionOptionId = (index: number): string => `vyn-ai-mention-option-${index}`

export type SearchMentions = (kind: VynAiReference['kind'], text: string) => Promise<WorkspaceFileItem[]>

/**
 * `search` is the key that the answer was asked with, see `wanted`.
 */
interface Found {
  search: string
  items: readonly WorkspaceFileItem[]
  error: string
}

/**
 * The search that a mention opens. The composer keeps the focus: it offers every key to `onKeyDown` first, and does
 * nothing more with a key that was taken. `field` says to assistive technology what the composer controls.
 */
export const useMentionMenu = ({
  enabled,
  draft,
  caret,
  references,
  search,
  onChoose,
}: {
  enabled: boolean
  draft: string
  /** Null while the composer doesn't have the focus. */
  caret: number | null
  /** What is mentioned already. */
  references: readonly VynAiReference[]
  search: SearchMentions
  onChoose: (query: MentionQuery, item: WorkspaceFileItem) => void
}) => {
  const written = enabled && caret !== null ? detectMention(draft, caret) : null
  // The text after a chosen name goes on with the message, not with the mention.
  const isChosen = references.some(
    ({ kind, name }) => kind === written?.kind && `${written.text} `.startsWith(`${name} `),
  )
  const mention = isChosen ? null : written
  const place = mention && `${mention.kind} ${mention.start}`
  const [dismissed, setDismissed] = useState<string | null>(null)
  // Set during rendering, so React renders again at once, and the condition is false by then.
  // Without the reset a new mention at the same place would stay closed.
  if (dismissed !== null && place === null) setDismissed(null)
  const query = place === dismissed ? null : mention

  // A string, because `query` is a new object at each render and would restart the timer if the
  // effect depended on it.
  const wanted = query && JSON.stringify([query.kind, query.start, query.text])
  const [found, setFound] = useState<Found | null>(null)
  const [activeIndex, setActiveIndex] = useState(0)
  const ask = useEffectEvent(async () => (query ? search(query.kind, query.text) : []))
  useEffect(() => {
    if (wanted === null) return
    let isLatest = true
    const show = (items: readonly WorkspaceFileItem[], error: string) => {
      if (!isLatest) return
      setFound({ search: wanted, items: items.slice(0, MENTION_RESULTS), error })
      setActiveIndex(0)
    }
    const timer = setTimeout(() => {
      ask().then(
        items => show(items, ''),
        failure => show([], messageOf(failure, 'Files could not be searched.')),
      )
    }, MENTION_SEARCH_DEBOUNCE_MS)
    // Runs before the next search and on unmount: clearing the timer stops a search not yet sent,
    // `isLatest` discards the answer to one already sent.
    return () => {
      isLatest = false
      clearTimeout(timer)
      setFound(null)
    }
  }, [wanted])

  // In the render in which the key changes, `found` still holds the earlier answer; the comparison
  // hides it.
  const answer = found?.search === wanted ? found : null
  const items = answer?.items ?? []
  // True during the pause before the search as well, so `handle` takes Enter and Tab until there
  // is an answer.
  const loading = query !== null && answer === null
  const close = () => setDismissed(place)
  const choose = (item: WorkspaceFileItem) => {
    if (query) onChoose(query, item)
  }
  const moveTo = (index: number) => {
    setActiveIndex(index)
    document.getElementById(mentionOptionId(index))?.scrollIntoView({ block: 'nearest' })
  }

  /** Whether the menu takes the key. */
  const handle = (key: string): boolean => {
    if (!query) return false
    const isChoice = key === 'Enter' || key === 'Tab'
    // Undefined when the list is empty; once loading is over, keys other than Escape then go to
    // the composer.
    const active = items[activeIndex]
    if (key === 'Escape') close()
    else if (loading) return isChoice
    else if (!active) return false
    else if (isChoice) choose(active)
    else if (key === 'ArrowDown') moveTo((activeIndex + 1) % items.length)
    else if (key === 'ArrowUp') moveTo((activeIndex - 1 + items.length) % items.length)
    else if (key === 'Home') moveTo(0)
    else if (key === 'End') moveTo(items.length - 1)
    else return false
    return true
  }
  const onKeyDown = (event: KeyboardEvent): boolean => {
    // The keys belong to the text that is being composed.
    if (event.nativeEvent.isComposing || !handle(event.key)) return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  return {
    query,
    items,
    activeIndex,
    loading,
    error: answer?.error ?? '',
    onKeyDown,
    setActiveIndex,
    choose,
    close,
    field: {
      'aria-autocomplete': enabled ? ('list' as const) : undefined,
      'aria-controls': query ? MENTION_MENU_ID : undefined,
      'aria-activedescendant': items.length > 0 ? mentionOptionId(activeIndex) : undefined,
    },
  }
}

export type MentionMenu = ReturnType<typeof useMentionMenu>
