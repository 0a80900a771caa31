/*
 * Asks the service to describe a product, after asking whether it may. The facts are checked
 * first, then the options are read, and only if these allow it are the facts posted. The caller's
 * check runs after each of the two answers.
 */
import {
  MAX_PRODUCT_DESCRIPTION_LENGTH,
  type ProductDescriptionFacts,
  type ProductDescriptionOptions,
  type ProductDescriptionSuggestion,
  productDescriptionFacts,
  productDescriptionSuggestion,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

const TIMEOUT = 60_000
const PATH = '/product-description-suggestions'

/** Descriptions written from what the form of a product shows. */
export const productDescriptionMethods = (transport: AssistantTransport) => {
  const productDescriptionOptions = async (session: DesktopSession): Promise<ProductDescriptionOptions> => {
    const { available, max_length, reason } = fields(await transport.request(session, 'GET', `${PATH}/options`))
    // The maximum must equal the shared constant exactly, so a larger one is refused too.
    if (typeof available !== 'boolean' || max_length !== MAX_PRODUCT_DESCRIPTION_LENGTH)
      return refuse('Product description suggestions are unavailable.')
    return { available, max_length, ...(typeof reason === 'string' && { reason: reason.slice(0, 500) }) }
  }
  return {
    productDescriptionOptions,

    /** `assertCurrent` fails once the answer would reach somebody else. */
    async suggestProductDescription(
      session: DesktopSession,
      input: ProductDescriptionFacts,
      key: string,
      assertCurrent: () => void = () => {},
    ): Promise<ProductDescriptionSuggestion> {
      const facts = productDescriptionFacts(input)
      const { available, reason } = await productDescriptionOptions(session)
      // The session may have changed during the wait, so this stands before anything is posted.
      assertCurrent()
      // With `||` an empty reason falls back to the standard sentence as well.
      if (!available) return refuse(reason || 'Product description suggestions are unavailable for this account.')
      const answer = await transport.request(session, 'POST', PATH, { body: facts, key, timeout: TIMEOUT })
      // Checked again, so that a late answer is dropped before it is read.
      assertCurrent()
      return productDescriptionSuggestion(answer)
    },
  }
}
