import { desktopApiPath, type GetEndpoint, type PostEndpoint } from '../../shared/endpoint-policy.ts'
import { failureKind, KnownFailure } from '../../shared/failures.ts'
import type { Asks, Gives } from '../../shared/requests/index.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { asOwnChange } from './own-events.ts'

/** Reads one of the business endpoints. The main process has read the answer as the endpoint's description says. */
export const readBusiness = async <E extends GetEndpoint>(endpoint: E, params: Asks<E>): Promise<Gives<E>> =>
  (await desktopBridge().api({ method: 'GET', path: desktopApiPath(endpoint), params: { ...params } })) as Gives<E>

const UNCONFIRMED = 'Orvanta could not confirm this change. Check your connection, then try again.'

/** Waits for a change. Without an answer nobody knows whether it was made, and the failure speaks of reading. */
export const confirmed = async <T>(change: Promise<T>): Promise<T> => {
  try {
    return await change
  } catch (failure) {
    if (failureKind(failure) !== 'unavailable') throw failure
    throw new KnownFailure('unavailable', UNCONFIRMED, { cause: failure })
  }
}

/** Changes something through one of them. */
export const writeBusiness = async <E extends PostEndpoint>(endpoint: E, body: Asks<E>): Promise<Gives<E>> =>
  (await asOwnChange(
    body,
    confirmed(desktopBridge().api({ method: 'POST', path: desktopApiPath(endpoint), body: { ...body } })),
  )) as Gives<E>
