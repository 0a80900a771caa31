/*
 * Serves what the chat page asks about chats: the list, changes, deletion, pages of messages and
 * events. For each request a reader turns the unknown value into typed input or throws a sentence,
 * and only then does a call reach the client through AssistantCalls, which supplies the session
 * and, for changes, a key. Two of the reads have a second effect: a list without a filter and a
 * page whose chat is still working ask realtime for a reconciliation.
 */
import { MAX_CHAT_TITLE_LENGTH, type VynAiChatFilter, type VynAiChatPatch } from '../../../shared/assistant/index.ts'
import { compact, exactObject, fields } from '../../../shared/checks.ts'
import { chatId, decimal, fail, isAbsent, positiveProjectId } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const LIST_INVALID = 'That chat list request is invalid.'
const CHANGE_INVALID = 'That chat change is invalid.'

const readFilter = (value: unknown): VynAiChatFilter => {
  if (isAbsent(value)) return {}
  const { archived, projectId } = exactObject(value, ['archived', 'projectId'], LIST_INVALID)
  if (archived !== undefined && typeof archived !== 'boolean') return fail(LIST_INVALID)
  // An archived of false and a project of null both become undefined and drop out, so { archived:
  // false, projectId: null } gives the same empty filter as no input at all. The list handler
  // relies on that emptiness.
  return compact({
    archived: archived || undefined,
    projectId: isAbsent(projectId) ? undefined : positiveProjectId(projectId),
  })
}

const readTitle = (value: unknown): string => {
  const title = typeof value === 'string' ? value.trim() : fail('That chat title is invalid.')
  // The length is taken after trimming, so a title of spaces alone is refused as empty and outer
  // spaces don't count towards the maximum.
  return title !== '' && title.length <= MAX_CHAT_TITLE_LENGTH
    ? title
    : fail('A chat title must be between 1 and 120 characters.')
}

const readChange = (value: unknown): { id: number; patch: VynAiChatPatch } => {
  const input = exactObject(value, ['chatId', 'title', 'projectId', 'archived'], CHANGE_INVALID)
  const id = chatId(input.chatId)
  const { title, projectId, archived } = input
  // A null project is kept, unlike in the filter: it counts as a change and is sent, while
  // undefined means that the field was not mentioned.
  const patch = compact({
    title: title === undefined ? undefined : readTitle(title),
    projectId: projectId === undefined || projectId === null ? projectId : positiveProjectId(projectId),
    archived: archived === undefined || typeof archived === 'boolean' ? archived : fail(CHANGE_INVALID),
  })
  return Object.keys(patch).length > 0 ? { id, patch } : fail('There is nothing to change on this chat.')
}

/** Where a page of messages begins: the number with which the value begins, else the first message. */
const readAfter = (value: unknown): number => {
  // parseInt stops at the first character that is no digit, so '12abc' gives 12. Other types are
  // never turned into text, so an object with a broken toString gives 0 instead of throwing.
  const after = Number.parseInt(typeof value === 'string' || typeof value === 'number' ? `${value}` : '0', 10)
  return Number.isSafeInteger(after) && after > 0 ? after : 0
}

const readEventQuery = (value: unknown) => {
  const input = fields(value)
  const id = chatId(input.chatId)
  // '7' becomes 7, but decimal leaves '007' as text, which the type check then refuses. A missing
  // or null cursor starts at 0.
  const after = decimal(input.afterVersion ?? 0)
  if (typeof after !== 'number' || !Number.isSafeInteger(after) || after < 0)
    return fail('That Vyn AI event cursor is invalid.')
  const limit = decimal(input.limit ?? 100)
  if (typeof limit !== 'number' || !Number.isSafeInteger(limit) || limit < 1 || limit > 100)
    return fail('That Vyn AI event page size is invalid.')
  return { id, after, limit }
}

export const registerChats = ({ requests, proofs, vynAi, realtime }: AssistantRequestServices): void => {
  const calls = new AssistantCalls({ proofs, realtime })
  requests.handle('vynAiChats', readFilter, async filter => {
    const answer = await calls.read(session => vynAi.chats(session, filter))
    // Asked only after the list has arrived and only for the whole list; a filtered one leaves
    // realtime alone.
    if (Object.keys(filter).length === 0) realtime.requestVynAiReconciliation()
    return answer
  })
  requests.handle('vynAiUpdateChat', readChange, ({ id, patch }) =>
    calls.changeChats((session, key) => vynAi.updateChat(session, id, patch, key)),
  )
  const readChat = (value: unknown) => chatId(exactObject(value, ['chatId'], 'That chat request is invalid.').chatId)
  requests.handle('vynAiDeleteChat', readChat, id =>
    calls.changeChats((session, key) => vynAi.deleteChat(session, id, key)),
  )
  const readPage = (value: unknown) => ({ id: chatId(fields(value).chatId), after: readAfter(fields(value).after) })
  requests.handle('vynAiMessages', readPage, async ({ id, after }) => {
    const page = await calls.read(session => vynAi.messages(session, id, after))
    if (page.chat.working) realtime.ensureVynAiReconciliation()
    return page
  })
  requests.handle('vynAiEvents', readEventQuery, ({ id, after, limit }) =>
    calls.read(session => vynAi.events(session, id, after, limit)),
  )
}
