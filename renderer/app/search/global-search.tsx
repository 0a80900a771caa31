/*
 * Lets the user search the business and open a hit. The typed text goes, tidied and deferred, to
 * useGlobalSearch; its answers become rows once each has a route that this session may take. The
 * dialog's children tell why there are no rows: too short a text, an error, nothing found or still
 * waiting.
 */
import { ChevronRight, Search } from 'lucide-react'
import { type Ref, useDeferredValue, useMemo, useState } from 'react'
import { noRights } from '../../../shared/area-access.ts'
import type { GlobalSearchResult } from '../../../shared/records.ts'
import { searched } from '../../../shared/requests/common.ts'
import { PickDialog, Spinner } from '../../kit/index.ts'
import { initialFrom, navigate, releaseSearchRoute, useAppStore } from '../../shell/index.ts'
import { MIN_SEARCH_LENGTH, useGlobalSearch } from './search-query.ts'

interface Result extends GlobalSearchResult {
  route: string
}

/**
 * One shared array, so results keeps its identity while there is nothing to show.
 */
const none: readonly Result[] = []

/** Finds records across the whole business. What was searched for stays until a result is opened. */
export const GlobalSearch = ({
  open,
  onClose,
  ref,
}: {
  open: boolean
  onClose: () => void
  ref?: Ref<{ focus: () => void }>
}) => {
  const session = useAppStore(state => state.session)
  const [text, setText] = useState('')
  // Typing comes first: the search follows as soon as the screen has caught up. The lists write "#" before a number.
  const wanted = useDeferredValue(text.trim().replace(/^#/, ''))
  // A typed " #1042 " arrives here as "1042". While the dialog is closed nothing is fetched.
  const { data, isPending, error } = useGlobalSearch(wanted, open)

  const results = useMemo(() => {
    // After a failed refetch the query can still hold earlier data, so the error is checked too.
    if (!data || error || wanted.length < MIN_SEARCH_LENGTH) return none
    return data.flatMap((result): Result[] => {
      // Hits without a route are left out, since picking them would lead nowhere. Without a
      // session, noRights decides.
      const route = releaseSearchRoute(result, session ?? noRights)
      return route ? [{ ...result, route }] : []
    })
  }, [data, error, wanted, session])

  const notice = () => {
    // Comes first because a disabled query without data also counts as pending, and would show the
    // spinner for a search that never started.
    if (wanted.length < MIN_SEARCH_LENGTH) return 'Type at least two characters to search your business.'
    // A failed query is no longer pending, so it would otherwise be reported as no match.
    if (error) return error.message
    if (!isPending) return 'No matching business records were found.'
    return (
      <>
        <Spinner /> Searching live business data…
      </>
    )
  }

  return (
    <PickDialog
      ref={ref}
      open={open}
      label="Search your business"
      icon={Search}
      fieldLabel="Search business records"
      placeholder="Search business records…"
      closeLabel="Close search"
      listLabel="Business records"
      text={text}
      limits={searched}
      onText={setText}
      items={results}
      waiting={isPending && wanted.length >= MIN_SEARCH_LENGTH}
      keyOf={({ doctype, id }) => `${doctype}:${id}`}
      row={({ title, doctype, subtitle }) => ({
        mark: initialFrom(title),
        title,
        detail: `${doctype} · ${subtitle}`,
        end: <ChevronRight />,
      })}
      onPick={({ route }) => {
        onClose()
        setText('')
        navigate(route)
      }}
      onClose={onClose}
    >
      {notice()}
    </PickDialog>
  )
}
