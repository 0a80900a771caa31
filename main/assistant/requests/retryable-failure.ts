import type { VynAiRetryableFailure } from '../../../shared/assistant/index.ts'
import { failureKind } from '../../../shared/failures.ts'
import { VynAiUnavailableError } from '../failures.ts'

/** What was asked for may have been done although its answer was lost. */
export const isUncertain = (failure: unknown): boolean =>
  failure instanceof VynAiUnavailableError && failure.retrySameToken

/** A failure as an answer. Only a definite refusal forbids the same token: whatever else failed may have arrived. */
export const retryableFailure = (failure: unknown, otherwise: string): VynAiRetryableFailure => {
  const kind = failureKind(failure)
  return {
    error: failure instanceof Error ? failure.message : otherwise,
    retry_same_token: !(failure instanceof VynAiUnavailableError) || failure.retrySameToken,
    ...(kind && { kind }),
  }
}
