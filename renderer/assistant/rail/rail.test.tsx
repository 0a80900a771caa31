/*
 * Renders the whole rail over a real conversation and a real library, with only the services
 * beneath them played by doubles. `open` wires these up, waits for the projects and returns the
 * handles that the tests steer by. The tests then act as a user would, or change the conversation
 * from outside, and check what is on screen and what reached `updateChat`. Two tests of
 * `groupChats` need no rendering and call it with fixed times.
 */
import { act, cleanup, createEvent, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import type { VynAiChatSummary, VynAiProject } from '../../../shared/assistant/index.ts'
import { ConversationContext } from '../engine/index.ts'
import { openPage } from '../engine/scripted-assistant.ts'
import { createLibrary } from '../library/library.ts'
import type { LibraryService } from '../library/library-store.ts'
import { LibraryContext } from '../library/use-library.ts'
import { startOfDay } from '../times.ts'
import { groupChats } from './chat-times.ts'
import { VynAiRail } from './rail.tsx'

afterEach(cleanup)

/**
 * Without `more` this is a live chat outside all projects and without any time, which puts it
 * under "Recent".
 */
const chat = (id: number, title: string, more: Partial<VynAiChatSummary> = {}): VynAiChatSummary => ({
  id,
  title,
  status: 'completed',
  progress: 0,
  created_at: null,
  last_activity_at: null,
  project_id: null,
  archived_at: null,
  ...more,
})
const project = (id: number, name: string): VynAiProject => ({
  id,
  name,
  description: '',
  instructions: '',
  chat_count: 1,
  file_count: 0,
  created_at: null,
  updated_at: null,
})

/**
 * By default chat 1 stands outside the projects and chat 2 in project 5, "Year-end", so both kinds
 * of place are filled.
 */
const open = async (chats = [chat(1, 'Who owes us'), chat(2, 'Accruals', { project_id: 5 })]) => {
  const { assistant, conversation } = await openPage()
  conversation.changeChats(() => chats)
  // Never settles, so whatever a test sees after a rename is shown before the service has
  // answered. A test that needs an answer sets its own.
  const updateChat = vi.fn<LibraryService['updateChat']>(() => new Promise(() => undefined))
  const service = {
    updateChat,
    projects: async () => ({ projects: [project(5, 'Year-end'), project(6, 'Prices')] }),
    chats: async () => ({ chats: [chat(9, 'Old one', { archived_at: '2026-01-01T00:00:00Z' })] }),
  } as unknown as LibraryService
  const library = createLibrary(service, conversation)
  library.start()
  // Awaited before rendering, so that the project names are there at the first look.
  await library.refreshProjects()
  const onDeleteChat = vi.fn<(chat: VynAiChatSummary) => void>()
  // One tree for both states: `close` renders it again with only `open` changed, so the rail keeps
  // its state and must react to the closing itself.
  const rail = (isOpen: boolean) => (
    <ConversationContext value={conversation}>
      <LibraryContext value={library}>
        <VynAiRail open={isOpen} onClose={() => undefined} onNewProject={() => undefined} onDeleteChat={onDeleteChat} />
      </LibraryContext>
    </ConversationContext>
  )
  const { rerender } = render(rail(true))
  const menuOf = async (title: string) => {
    // Each row has a button named "Chat options", so the search is kept to the list item that
    // holds the title.
    const row = screen.getByText(title).closest('li') as HTMLElement
    await user.click(within(row).getByRole('button', { name: 'Chat options' }))
    return screen.findByRole('menu', { name: `Options for ${title}` })
  }
  // `menuOf` reads this only when it is called, which is after `open` has returned.
  const user = userEvent.setup()
  return {
    assistant,
    conversation,
    library,
    updateChat,
    onDeleteChat,
    user,
    menuOf,
    close: () => rerender(rail(false)),
  }
}

it('groups chats by the days since they were used', () => {
  // 12 March 2026, 9:30 local time, as months count from 0. Midnight of 5 March is exactly seven
  // days before that day's start and still belongs to "Previous 7 days", while one minute earlier,
  // 4 March 23:59, is "Older". The chat "midnight" has only `created_at`, which stands in for the
  // missing activity.
  const now = new Date(2026, 2, 12, 9, 30).getTime()
  const at = (...parts: [number, number, number, number?, number?, number?]) => new Date(...parts).toISOString()
  const chats = [
    chat(1, 'seven days', { last_activity_at: at(2026, 2, 5) }),
    chat(2, 'none'),
    chat(3, 'midnight', { created_at: at(2026, 2, 12) }),
    chat(4, 'late', { last_activity_at: at(2026, 2, 11, 23, 59) }),
    chat(5, 'unreadable', { last_activity_at: 'soon' }),
    chat(6, 'older', { last_activity_at: at(2026, 2, 4, 23, 59) }),
  ]
  // A missing time and an unreadable one both land in "Recent", which comes first.
  expect(groupChats(chats, startOfDay(now)).map(({ label, chats }) => [label, ...chats.map(({ id }) => id)])).toEqual([
    ['Recent', 2, 5],
    ['Today', 3],
    ['Yesterday', 4],
    ['Previous 7 days', 1],
    ['Older', 6],
  ])
})

// Counting in steps of 24 hours would fail both rows. In spring the chat was used 23.5 hours
// before today began, yet two calendar days back, because the day between had 23 hours. In autumn
// it was used 24.5 hours before, yet on the day just gone, which had 25.
it.each([
  ['spring', '2026-03-30T08:00:00+02:00', '2026-03-28T23:30:00+01:00', 'Previous 7 days'],
  ['autumn', '2026-10-26T08:00:00+01:00', '2026-10-25T00:30:00+02:00', 'Yesterday'],
])('keeps the days apart when the clocks change in %s', (_, now, used, label) => {
  // Set before any date is worked out, since the start of the day depends on the zone.
  vi.stubEnv('TZ', 'Europe/Berlin')
  const groups = groupChats([chat(1, 'one', { last_activity_at: used })], startOfDay(Date.parse(now)))
  // Put back before the expectation, so that a failing one does not leave the zone to later tests.
  vi.unstubAllEnvs()
  expect(groups.map(group => group.label)).toEqual([label])
})

it('finds chats by their titles, in projects and in the archive too', async () => {
  const { user } = await open()
  await user.click(screen.getByRole('button', { name: 'Archived' }))
  expect(await screen.findByText('Old one')).toBeDefined()
  // The project is still closed here, so finding the chat below shows that a search reveals what a
  // closed project holds.
  expect(screen.queryByText('Accruals')).toBeNull()
  const search = screen.getByRole('textbox', { name: 'Search chats' })
  // The spaces and the capitals must not matter to the match. The note further down shows the
  // words trimmed, but with their capitals kept.
  await user.type(search, ' ACC ')
  expect(within(screen.getByRole('list', { name: 'Chats in Year-end' })).getByText('Accruals')).toBeDefined()
  // A project without a matching chat leaves the list during a search.
  expect(screen.queryByText('Prices')).toBeNull()
  expect(screen.getByText('No chats match “ACC”.')).toBeDefined()
  expect(screen.getByText('No archived chats match.')).toBeDefined()
})

it('says why no chat is listed', async () => {
  // The only chat is in project 5, so there are chats but none outside the projects: a different
  // note from having none at all.
  const { assistant, conversation } = await open([chat(2, 'Accruals', { project_id: 5 })])
  expect(screen.getByText('Every chat is in a project.')).toBeDefined()
  act(() => conversation.changeChats(() => []))
  expect(screen.getByText(/No conversations yet/)).toBeDefined()
  vi.spyOn(assistant.service, 'chats').mockRejectedValue(new Error('Vyn AI could not be reached.'))
  // The failed refresh does not reject here; its reason arrives as state and takes the place of
  // the "No conversations yet" note.
  await act(() => conversation.refreshChats())
  expect(screen.queryByText(/No conversations yet/)).toBeNull()
  expect(screen.getByText('Vyn AI could not be reached.')).toBeDefined()
})

// The field selects its text on focus, so typing replaces the old title. In the last row Enter
// does nothing, as blanks alone are no title, and the Escape after it still cancels.
it.each([
  ['  New {Enter}', 'New'],
  ['New{Escape}', undefined],
  ['  {Enter}{Escape}', undefined],
])('renames with %j', async (typed, title) => {
  const { user, menuOf, updateChat, conversation } = await open()
  await user.click(within(await menuOf('Who owes us')).getByRole('menuitem', { name: 'Rename' }))
  const field = await screen.findByRole('textbox', { name: 'Chat title' })
  expect(document.activeElement).toBe(field)
  await user.keyboard(typed)
  expect(updateChat.mock.calls).toEqual(title === undefined ? [] : [[{ chatId: 1, title }]])
  // The focus returns to the row, which shows the new title, or the old one after a cancel.
  expect(document.activeElement?.textContent).toContain(title ?? 'Who owes us')
  // The key was meant for the field alone.
  expect(conversation.get().chatId).toBeNull()
})

it('keeps the field while the title is blank, and gives the rename up when it closes', async () => {
  const { user, menuOf, updateChat, close } = await open()
  await user.click(within(await menuOf('Who owes us')).getByRole('menuitem', { name: 'Rename' }))
  // The space replaces the selected title, so the trimmed text is empty and Enter leaves the field
  // open.
  await user.keyboard(' {Enter}')
  expect(screen.getByRole('alert').textContent).toBe('Use 1 to 120 characters')
  await user.keyboard('Half')
  // By now the field holds " Half", which Enter would accept. The empty list of calls shows that
  // closing the rail drops it instead of saving it.
  close()
  expect([updateChat.mock.calls, screen.queryByLabelText('Chat title')]).toEqual([[], null])
})

it('keeps what was typed while the chat is used or moved elsewhere', async () => {
  const { user, menuOf, updateChat, conversation } = await open()
  await user.click(within(await menuOf('Who owes us')).getByRole('menuitem', { name: 'Rename' }))
  await user.keyboard('Half')
  const last_activity_at = new Date().toISOString()
  // Either change would normally take the row elsewhere: the first from "Recent" to "Today", the
  // second into "Year-end". A row drawn anew there would lose the text, so the rail holds the old
  // place until the writing ends.
  for (const change of [{ last_activity_at }, { project_id: 5 }])
    act(() => conversation.changeChats(chats => chats.map(one => (one.id === 1 ? { ...one, ...change } : one))))
  await user.keyboard(' done{Enter}')
  expect(updateChat.mock.calls).toEqual([[{ chatId: 1, title: 'Half done' }]])
  // With the rename done the held place is let go, and the chat moves to its project.
  expect(screen.queryByRole('list', { name: 'Recent' })).toBeNull()
})

it('offers what can be done with a live and with an archived chat', async () => {
  const { user, menuOf, onDeleteChat } = await open()
  const names = (menu: HTMLElement) =>
    within(menu)
      .getAllByRole('menuitem')
      .map(item => item.textContent)
  const live = await menuOf('Who owes us')
  // The focus reaches the first item a little after the menu appears, hence the wait.
  await waitFor(() => expect(document.activeElement?.textContent).toBe('Rename'))
  expect(names(live)).toEqual(['Rename', 'Move to project', 'Archive', 'Delete'])
  await user.click(within(live).getByRole('menuitem', { name: 'Delete' }))
  // The rail only hands the chat on; asking and deleting are left to whoever listens.
  expect(onDeleteChat.mock.calls[0]?.[0].id).toBe(1)
  await user.click(screen.getByRole('button', { name: 'Archived' }))
  await screen.findByText('Old one')
  expect(names(await menuOf('Old one'))).toEqual(['Rename', 'Unarchive', 'Delete'])
})

it('keeps an archived chat out of the live ones while its turn goes on', async () => {
  const { assistant, conversation, library, updateChat } = await open([])
  assistant.addChat(1)
  await act(async () => {
    await conversation.refreshChats()
    await conversation.openChat(1)
    assistant.happen(1, 'claimed')
    await quiet()
  })
  expect(screen.getByText('Talk 1')).toBeDefined()
  // Replaces the answer that never comes, so that the awaited archiving can finish.
  updateChat.mockResolvedValue({ chat: chat(1, 'Talk 1') })
  vi.spyOn(assistant, 'rows').mockReturnValue([])
  await act(async () => {
    await library.archiveChat(1, true)
    await quiet()
    // News of the running turn arrives after the archiving and must not bring the row back.
    assistant.happen(1, 'progress')
    await quiet()
  })
  // The turn is still being followed, so the missing row is not merely the result of its having
  // ended.
  expect(conversation.get().activityByChat.size).toBe(1)
  expect(screen.queryByText('Talk 1')).toBeNull()
})

it('moves a dragged chat into a project; foreign texts move nothing', async () => {
  const { updateChat } = await open()
  const target = screen.getByText('Year-end').closest('[class*=project]') as HTMLElement
  const drop = (carried: string) => {
    // The event is given just the parts of `dataTransfer` that a drop needs here, with the carried
    // text as its data.
    const event = createEvent.drop(target)
    Object.assign(event, { dataTransfer: { types: ['text/plain'], getData: () => carried } })
    fireEvent(target, event)
  }
  // The first four are not a chat's id in its plain written form, 77 belongs to no chat, and chat
  // 2 is already in this project.
  for (const carried of ['0', '01', '1 ', 'x', '77', '2']) drop(carried)
  expect(updateChat).not.toHaveBeenCalled()
  drop('1')
  expect(updateChat.mock.calls).toEqual([[{ chatId: 1, projectId: 5 }]])
})
