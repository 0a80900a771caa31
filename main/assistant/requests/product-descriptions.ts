/*
 * Serves two requests about product descriptions: the options and the suggestion itself. Both
 * require access to inventory. The suggestion also holds on to the session it began with and gives
 * the client a check that throws once the broker's session no longer matches.
 */
import { mayOpenArea } from '../../../shared/area-access.ts'
import { productDescriptionFacts } from '../../../shared/assistant/index.ts'
import { noInput } from '../../core/index.ts'
import { type DesktopSession, sameIdentity } from '../../identity/index.ts'
import { fail } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const hasInventory = (session: DesktopSession): boolean => mayOpenArea(session, 'inventory')

const assertInventory = (session: DesktopSession): void => {
  if (!hasInventory(session)) fail('Inventory access is required for product suggestions.')
}

/** Descriptions for whoever may see the products. */
export const registerProductDescriptions = (services: AssistantRequestServices): void => {
  const { requests, broker, vynAi } = services
  const calls = new AssistantCalls(services)
  requests.handle('vynAiProductDescriptionOptions', noInput, () =>
    calls.read(async session => {
      assertInventory(session)
      return vynAi.productDescriptionOptions(session)
    }),
  )
  requests.handle('vynAiProductDescription', productDescriptionFacts, async facts => {
    // Session and generation are taken together before anything is sent, as the fixed side of
    // every later comparison.
    const { active: expected, generation } = broker
    if (!expected) return fail('Sign in to use Vyn AI.')
    assertInventory(expected)
    // Reads the broker anew at each call. A new generation, another identity or lost inventory
    // access each suffices to stop the suggestion.
    const assertCurrent = () => {
      const { active } = broker
      const isSame = broker.generation === generation && sameIdentity(expected, active) && hasInventory(active)
      if (!isSame) fail('Your session changed while the description was being prepared.')
    }
    return calls.change((session, key) => vynAi.suggestProductDescription(session, facts, key, assertCurrent))
  })
}
