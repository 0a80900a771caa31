/*
 * Lists, changes and deletes chats, and reads their transcripts. Arguments are checked before a
 * request is made, and the answer is then held against what was asked for: the filter, the chat's
 * id or the last known message. A change or deletion that comes back unconfirmed is refused as
 * uncertain, since it may have taken effect, while a bad read is refused plainly.
 */
import { randomUUID } from 'node:crypto'
import {
  acceptEach,
  MAX_CHAT_HISTORY_RESPONSE,
  MAX_CHAT_TITLE_LENGTH,
  MAX_TRANSCRIPT_MESSAGES,
  normalizeChat,
  normalizeMessage,
  normalizeTranscriptChat,
  type VynAiChatFilter,
  type VynAiChatPatch,
  type VynAiChatSummary,
  type VynAiDeleted,
  type VynAiTranscriptPage,
} from '../../../shared/assistant/index.ts'
import { compact, fields } from '../../../shared/checks.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { chatIdentifier, projectId, requiredName } from './arguments.ts'
import { type AssistantTransport, refuse } from './transport.ts'

/** The owner's chats, and what was said in them. */
export const chatMethods = (transport: AssistantTransport) => ({
  /** The live chats, or those that were archived; of one project, or all. */
  async chats(
    session: DesktopSession,
    { archived = false, projectId: project }: VynAiChatFilter = {},
  ): Promise<{ chats: VynAiChatSummary[] }> {
    // Undefined entries are left out of the query, so live chats are asked for without mentioning
    // "archived" at all.
    const filter = {
      archived: archived ? 1 : undefined,
      project_id: project === undefined ? undefined : projectId(project),
    }
    const { chats } = fields(await transport.request(session, 'GET', `/chats${query(filter)}`))
    if (Array.isArray(chats) && chats.length > MAX_CHAT_HISTORY_RESPONSE)
      return refuse('Vyn returned an invalid chat history.')
    // Unreadable chats are dropped, and the filter is applied again here, so a chat that doesn't
    // fit it isn't shown even if the service sends it.
    return {
      chats: acceptEach(chats, normalizeChat).filter(
        chat => (chat.archived_at !== null) === archived && (project === undefined || chat.project_id === project),
      ),
    }
  },

  async updateChat(
    session: DesktopSession,
    chatId: number,
    { title, projectId: project, archived }: VynAiChatPatch,
    key: string = randomUUID(),
  ): Promise<{ chat: VynAiChatSummary }> {
    const id = chatIdentifier(chatId)
    // Undefined is dropped but null stays, so a project of null is a change while an absent
    // project is none. The check for an empty body below depends on this.
    const body = compact({
      title: title === undefined ? undefined : requiredName(title, 'chat', MAX_CHAT_TITLE_LENGTH),
      project_id: project === undefined || project === null ? project : projectId(project),
      archived,
    })
    if (archived !== undefined && typeof archived !== 'boolean') return refuse('That chat change is not available.')
    if (Object.keys(body).length === 0) return refuse('There is nothing to change on this chat.')
    const answer = fields(await transport.request(session, 'PATCH', `/chats/${id}`, { body, key }))
    // The chat may come wrapped or bare.
    const chat = normalizeChat(answer.chat ?? answer)
    return chat?.id === id ? { chat } : refuse('Vyn returned an invalid chat after updating it.', true)
  },

  async deleteChat(session: DesktopSession, chatId: number, key: string = randomUUID()): Promise<VynAiDeleted<number>> {
    const id = chatIdentifier(chatId)
    const answer = fields(await transport.delete(session, `/chats/${id}`, { deleted: true, id }, { key }))
    // Compared strictly: for chat 5, an answer with the id "5" doesn't confirm the deletion.
    return answer.deleted === true && answer.id === id
      ? { deleted: true, id }
      : refuse('Vyn did not confirm that the chat was deleted.', true)
  },

  /** The messages after a known one. */
  async messages(session: DesktopSession, chatId: number, after = 0): Promise<VynAiTranscriptPage> {
    // 0 or less means from the beginning, and no filter is sent.
    const filter = { after: after > 0 ? after : undefined }
    const answer = fields(await transport.request(session, 'GET', `/chats/${chatId}${query(filter)}`))
    const chat = normalizeTranscriptChat(answer.chat)
    if (chat?.id !== chatId) return refuse('Vyn returned an invalid chat transcript.')
    const sent = Array.isArray(answer.messages) ? answer.messages : []
    // Too long a list is replaced by an empty one, so the comparison of lengths below catches it
    // together with messages that couldn't be read. None is skipped silently.
    const messages = sent.length > MAX_TRANSCRIPT_MESSAGES ? [] : acceptEach(sent, normalizeMessage)
    if (messages.length < sent.length) return refuse('Vyn returned an invalid chat transcript page.')
    // Each id must be above the one before it, and the first above the message already known.
    // After 10, the ids 11 and 12 pass; 10, or 12 before 11, or 11 twice is refused.
    if (messages.some(({ id }, at) => id <= (messages[at - 1]?.id ?? after)))
      return refuse('Vyn returned an invalid chat transcript sequence.')
    return { chat, messages }
  },
})
