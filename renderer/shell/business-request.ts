import type { QueryFunctionContext } from '@tanstack/react-query'
import { desktopApiPath, type GetEndpoint, type PostEndpoint } from '../../shared/endpoint-policy.ts'
import { failureKind, KnownFailure } from '../../shared/failures.ts'
import type { Asks, Gives } from '../../shared/requests/index.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { ownChanges, queryClient, readAnew } from './query-client.ts'

/** Reads one of the business endpoints. The main process has read the answer as the endpoint's description says. */
export const readBusiness = async <E extends GetEndpoint>(
  endpoint: E,
  params: Asks<E>,
  anew?: boolean,
): Promise<Gives<E>> =>
  (await desktopBridge().api({
    method: 'GET',
    path: desktopApiPath(endpoint),
    params: { ...params },
    anew,
  })) as Gives<E>

/** Of one page of a list, what doesn't choose the page. */
export type Unpaged<Params> = Params extends unknown ? Omit<Params, 'page' | 'page_size'> : never

/** Whether something has changed since the cache has it. Time alone changes nothing. */
const hasChanged = (reading: QueryFunctionContext | undefined): true | undefined =>
  reading?.client.getQueryState(reading.queryKey)?.isInvalidated || undefined

/**
 * A read for the cache, kept under all that it asks for: another selection never shows this one's answer. `scope` is how
 * cache-scopes.ts names it.
 */
export const businessQuery = <E extends GetEndpoint>(scope: readonly string[], endpoint: E, params: Asks<E>) => ({
  queryKey: [...scope, params],
  queryFn: (reading?: QueryFunctionContext) => readBusiness(endpoint, params, hasChanged(reading)),
})

/** The same for a list whose pages stay together. */
export const businessPagesQuery = <E extends GetEndpoint>(
  scope: readonly string[],
  endpoint: E,
  params: Unpaged<Asks<E>>,
  page_size: number,
) => ({
  queryKey: [...scope, params],
  queryFn: ({ pageParam: page }: { pageParam: number }) =>
    readBusiness(endpoint, { ...params, page, page_size } as Asks<E>),
})

const UNCONFIRMED = 'Orvanta could not confirm this change. Check your connection, then try again.'
const UNCONFIRMED_DRAFT =
  'Orvanta could not confirm that this draft was saved. Check your connection, then press “Save to drafts” again: that is safe while nothing is changed. Otherwise, look for it in the list under its company and day.'

/** A change that went out without an answer: it may have been made or not. A form makes no second new draft of the same. */
export class UnconfirmedChange extends KnownFailure {
  constructor(
    cause: unknown,
    readonly isNewDraft = false,
  ) {
    super('unavailable', isNewDraft ? UNCONFIRMED_DRAFT : UNCONFIRMED, { cause })
  }
}

/** Waits for a change. Without an answer nobody knows whether it was made, and the failure speaks of reading. */
export const confirmed = async <T>(change: Promise<T>, isNewDraft = false): Promise<T> => {
  try {
    return await change
  } catch (failure) {
    if (failureKind(failure) !== 'unavailable') throw failure
    // The notice sends people to the list, which may have been read a moment before.
    if (isNewDraft) void readAnew(queryClient, { queryKey: ['module'] })
    throw new UnconfirmedChange(failure, isNewDraft)
  }
}

/** Changes something through one of them. `formKey`: of the form whose one draft is made. */
export const writeBusiness = async <E extends PostEndpoint>(
  endpoint: E,
  body: Asks<E>,
  formKey?: string,
): Promise<Gives<E>> => {
  const change = desktopBridge().api({ method: 'POST', path: desktopApiPath(endpoint), body: { ...body }, formKey })
  return (await ownChanges.follow(body, confirmed(change, formKey !== undefined))) as Gives<E>
}
