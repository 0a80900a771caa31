import { normalizeVynAiEventPage, type VynAiEventPage } from '../../../shared/assistant/index.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

const MAX_EVENTS = 100

/** The business that a page must belong to. A workspace's proof names none: there the service decides alone. */
const businessOf = ({ vyn }: DesktopSession): number =>
  vyn && vyn.source !== 'enterprise' && vyn.business_id > 0 ? vyn.business_id : 0

/** Numbered without a gap, of this chat, and all of one business and one user. */
const followEachOther = (page: VynAiEventPage, business: number): boolean => {
  const [first] = page.events
  return page.events.every(
    (event, at) =>
      event.version === page.requested_after_version + 1 + at &&
      event.version <= page.current_version &&
      event.sequence === event.version &&
      event.event_id === event.id &&
      event.chat_id === page.chat_id &&
      event.task_id === page.chat_id &&
      event.tenant_id !== undefined &&
      event.business_id === event.tenant_id &&
      event.user_id !== undefined &&
      event.owner_user_id === event.user_id &&
      event.tenant_id === (business || first?.tenant_id) &&
      event.user_id === first?.user_id,
  )
}

/** The page either continues from the asked version, or says that nothing can and where the chat stands. */
const hasSoundCursor = (page: VynAiEventPage): boolean => {
  const { requested_after_version: asked, current_version: current, next_after_version: next } = page
  if (page.reset_required)
    return (
      page.events.length === 0 && !page.has_more && next === current && page.reset_reason !== null && !!page.snapshot
    )
  return (
    page.reset_reason === null &&
    page.snapshot === null &&
    asked <= current &&
    next === (page.events.at(-1)?.version ?? asked) &&
    page.has_more === next < current
  )
}

const bounded = (value: number, minimum: number, fallback: number): number =>
  Number.isSafeInteger(value) ? Math.max(value, minimum) : fallback

export const eventMethods = (transport: AssistantTransport) => ({
  /** The numbered events of a chat after a known version. */
  async events(
    session: DesktopSession,
    chatId: number,
    afterVersion: number,
    limit = MAX_EVENTS,
  ): Promise<VynAiEventPage> {
    const asked = {
      after_version: bounded(afterVersion, 0, 0),
      limit: Math.min(bounded(limit, 1, MAX_EVENTS), MAX_EVENTS),
    }
    const page = normalizeVynAiEventPage(
      await transport.request(session, 'GET', `/chats/${chatId}/events${query(asked)}`),
    )
    const isAnswer =
      page?.chat_id === chatId &&
      page.requested_after_version === asked.after_version &&
      page.events.length <= asked.limit
    if (!page || !isAnswer) return refuse('Vyn returned an invalid event replay page.', true)
    const business = businessOf(session)
    // The snapshot's other id of the business was found equal when it was read.
    if (page.snapshot && business > 0 && page.snapshot.tenant_id !== business)
      return refuse('Vyn returned an invalid event replay identity.', true)
    if (!followEachOther(page, business)) return refuse('Vyn returned an invalid event replay sequence.', true)
    return hasSoundCursor(page) ? page : refuse('Vyn returned an invalid event replay cursor.', true)
  },
})
