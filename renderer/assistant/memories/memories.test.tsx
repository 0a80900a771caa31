/*
 * Tests the memory panel and the state behind it against a service made of mocks. Most tests open
 * the panel through one helper, which answers the first page itself and queues later requests
 * until the test settles them. That makes the moment between a request and its answer visible,
 * which is where much of the behaviour lies. Two tests build their own service, for a late page
 * and for failures on opening.
 */
import { act, cleanup, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { VynAiMemory } from '../../../shared/assistant/index.ts'
import { useAppStore } from '../../shell/index.ts'
import { vynSession } from '../../shell/sessions.fixture.ts'
import { createMemories, type MemoryService } from './memories.ts'
import { VynAiMemoryPanel } from './memory-panel.tsx'

// The fake clock also moves along with real time, so that waiting for elements still ends, while a
// test can jump ahead when it needs to.
beforeEach(() => void vi.useFakeTimers({ shouldAdvanceTime: true }))
// Unmounting comes first, so that timers the panel clears on its way out are still the fake ones.
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

/**
 * Takes a single digit: 2 gives a last group of twelve digits ending in 2, while 10 would make it
 * thirteen and break the shape of a UUID.
 */
const id = (at: number) => `00000000-0000-4000-8000-00000000000${at}`
/**
 * The fields in more are spread last and so override the defaults.
 */
const memory = (at: number, text: string, more: Partial<VynAiMemory> = {}): VynAiMemory => ({
  id: id(at),
  scope: 'user',
  text,
  category: 'Reports',
  importance: 5,
  created_at: '2026-03-02T08:00:00Z',
  last_used_at: null,
  source_conversation_id: null,
  deletable: true,
  ...more,
})

/**
 * The second memory can't be deleted, which lets a test check that it has no delete button.
 */
const first = { memories: [memory(1, 'Short answers'), memory(2, 'Orders on Mondays', { deletable: false })] }

/** The first page is there; every later answer comes when the test gives it. */
const open = async () => {
  // Requests of all kinds wait in one queue, in the order in which they were made.
  const waiting: { answer: (value: unknown) => void; refuse: () => void }[] = []
  const later = () => new Promise((answer, refuse) => waiting.push({ answer, refuse: () => refuse(new Error('No')) }))
  const preferences = { automatic_creation: true, memory_use: true }
  const list = vi.fn<(query: object) => Promise<unknown>>(later)
  // Only the first call is answered by itself. Its cursor says that there is a next page.
  list.mockResolvedValueOnce({ ...first, next_cursor: id(2) })
  const calls = {
    list,
    preferences: vi.fn<() => Promise<unknown>>(async () => ({ preferences, revision: 1 })),
    savePreferences: vi.fn<(change: object) => Promise<unknown>>(later),
    delete: vi.fn<(input: object) => Promise<unknown>>(later),
    deleteAll: vi.fn<(input: object) => Promise<unknown>>(later),
  }
  const onClose = vi.fn<() => void>()
  render(<VynAiMemoryPanel service={calls as unknown as MemoryService} onClose={onClose} />)
  await screen.findByText('Short answers')
  // Takes the oldest waiting request. It throws when there is none, so a request that was never
  // made fails the test instead of passing unseen. The act call lets the resulting state changes
  // render before the test goes on.
  const settle = async (how: 'answer' | 'refuse', value?: unknown) => {
    const request = waiting.shift()
    if (!request) throw new Error('Nothing was asked.')
    await act(async () => request[how](value))
  }
  // The pauses between simulated keystrokes run on the fake clock, which would otherwise hold them
  // up.
  const user = userEvent.setup({ advanceTimers: vi.advanceTimersByTime })
  const press = (name: string) => user.click(screen.getByRole('button', { name }))
  const isOff = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled
  const texts = () => screen.queryAllByRole('listitem').map(item => item.querySelector('p')?.textContent)
  return { ...calls, onClose, user, press, settle, isOff, texts }
}

it('searches once the typing pauses, and at once when the field is emptied', async () => {
  const { user, list, settle, texts } = await open()
  const field = screen.getByRole('searchbox', { name: 'Search memories' })
  expect(document.activeElement).toBe(field)
  await user.type(field, 'lunch')
  // Still only the read from opening: the five typed letters have not asked for anything yet.
  expect(list).toHaveBeenCalledTimes(1)
  await act(() => vi.advanceTimersByTimeAsync(250))
  expect(list.mock.calls.slice(1)).toEqual([[{ query: 'lunch', limit: 20 }]])
  // The earlier rows stay until the search is answered.
  expect(texts()).toEqual(['Short answers', 'Orders on Mondays'])
  await settle('answer', { memories: [], next_cursor: null })
  expect(screen.getByText('No memories match this search.')).toBeDefined()
  await user.clear(field)
  // No time is advanced after clearing, so this third call can't have waited for the typing pause.
  expect(list).toHaveBeenCalledTimes(3)
  await settle('answer', { memories: [], next_cursor: null })
  expect(screen.getByText('No stored memories yet.')).toBeDefined()
})

it('deletes one after a question, which stays when it can’t be confirmed', async () => {
  const { user, press, settle, isOff, texts, onClose, list } = await open()
  expect(screen.queryByRole('button', { name: 'Delete memory: Orders on Mondays' })).toBeNull()
  await press('Delete memory: Short answers')
  // While the question is open, no memories are listed and deleting all of them is disabled.
  expect([texts(), isOff('Delete all memories')]).toEqual([[], true])
  await press('Delete')
  // The deletion is still waiting for its answer here, and Escape must not close the panel during
  // that time.
  await user.keyboard('{Escape}')
  expect(onClose).not.toHaveBeenCalled()
  await settle('refuse')
  expect(screen.getByRole('alert').textContent).toBe('Deletion could not be confirmed. Please try again.')
  // The question is still there after the refusal, so it can be confirmed again without choosing
  // the memory anew.
  await press('Delete')
  await settle('answer', { deleted: true, revision: 2 })
  expect([texts(), screen.getByText('Memory deleted.')]).toEqual([['Orders on Mondays'], expect.anything()])

  await press('Next memories')
  await settle('answer', { memories: [memory(3, 'Last one')], next_cursor: null })
  await press('Delete memory: Last one')
  await press('Delete')
  await settle('answer', { deleted: true, revision: 3 })
  // The second page is now empty but still offers the way back. The two list calls are the opening
  // and the next page, so neither deletion caused another read.
  expect([texts(), isOff('Back to first page'), list.mock.calls.length]).toEqual([[], false, 2])
  await user.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalledTimes(1)
})

it('never shows a page from before a deletion', async () => {
  const pages: ((page: unknown) => void)[] = []
  // Works on the state directly, without the panel, to control the order of the answers exactly.
  const memories = createMemories({
    list: () => new Promise(answer => pages.push(answer as never)),
    preferences: async () => ({ preferences: { automatic_creation: true, memory_use: true }, revision: 1 }),
    delete: async () => ({ deleted: true, revision: 2 }),
  } as unknown as MemoryService)
  const stop = memories.start()
  pages[0]?.({ ...first, next_cursor: null })
  await vi.waitFor(() => expect(memories.get().loading).toBe(false))
  // Leaves a second read of the first page waiting while the deletion goes through.
  memories.showPage(null)
  memories.askToDelete(id(1))
  await memories.remove()
  // This answer still holds the deleted memory, as a page read before the deletion would.
  pages[1]?.({ ...first, next_cursor: null })
  // Moves no time, but lets the waiting promise callbacks run.
  await vi.advanceTimersByTimeAsync(0)
  // The length of the array is compared too, so the test fails if memory 1 comes back beside
  // memory 2.
  expect(memories.get()).toMatchObject({ loading: false, page: { memories: [{ id: id(2) }] } })
  stop()
})

it('reads again what could not be read when it opened', async () => {
  // Both calls fail once and succeed from then on, so a single press of the button has to repeat
  // both.
  const service = {
    list: vi.fn(async () => ({ ...first, next_cursor: null })).mockRejectedValueOnce(new Error('No')),
    preferences: vi
      .fn(async () => ({ preferences: { automatic_creation: true, memory_use: true }, revision: 1 }))
      .mockRejectedValueOnce(new Error('No')),
  }
  render(<VynAiMemoryPanel service={service as unknown as MemoryService} onClose={() => undefined} />)
  await userEvent.click(await screen.findByRole('button', { name: 'Try again' }))
  expect(await screen.findByText('Short answers')).toBeDefined()
  expect(await screen.findByRole('checkbox', { name: /^Use saved memories/ })).toBeDefined()
  expect(screen.queryByRole('alert')).toBeNull()
  // The focus is expected in the search field after the retry, not on the button that was pressed.
  expect(document.activeElement).toBe(screen.getByRole('searchbox'))
})

it('deletes all of them', async () => {
  const { press, settle, deleteAll } = await open()
  await press('Delete all memories')
  await press('Delete')
  await settle('answer', { deleted_count: 2, revision: 2 })
  // The service is asked with an explicit confirmation, not with an empty input.
  expect(deleteAll).toHaveBeenCalledWith({ confirm: true })
  // The first page came with a cursor, which must not outlive the memories it led to.
  expect(screen.queryByRole('button', { name: 'Next memories' })).toBeNull()
  expect(screen.getByText('All stored memories deleted.')).toBeDefined()
})

it('changes a preference once it is saved', async () => {
  const { user, settle, savePreferences } = await open()
  const box = await screen.findByRole('checkbox', { name: /^Use saved memories/ })
  const isOn = () => box.getAttribute('aria-checked')
  await user.click(box)
  // The box still shows the old value while the request is under way, and only the changed
  // preference is sent.
  expect([savePreferences.mock.calls, isOn()]).toEqual([[[{ memory_use: false }]], 'true'])
  await settle('refuse')
  expect([isOn(), screen.getByRole('alert').textContent]).toEqual([
    'true',
    'The preference could not be saved. Please try again.',
  ])
  await user.click(box)
  await settle('answer', { preferences: { automatic_creation: true, memory_use: false }, revision: 2 })
  expect(isOn()).toBe('false')
  await user.click(box)
  await settle('refuse')
  // The success message of the second attempt must be gone once the third one is refused.
  expect(screen.queryByText('Memory preferences updated.')).toBeNull()
})

it('begins anew for another account, which sees nothing of the earlier one, and not for a renewal', async () => {
  // Sets a session before opening, so that the next one counts as a renewal and not as a first
  // sign-in.
  useAppStore.setState({ session: vynSession() })
  const { press, settle, list, preferences } = await open()
  // A fresh session with the same content: the rows stay and the list is not read again.
  act(() => useAppStore.setState({ session: vynSession() }))
  expect([screen.getByText('Short answers'), list.mock.calls.length]).toEqual([expect.anything(), 1])
  // Leaves a request of the first account waiting across the change of account.
  await press('Next memories')
  // Has to be prepared before the session changes, because that change triggers the read it
  // answers.
  list.mockResolvedValueOnce({ memories: [memory(4, 'Of the new one')], next_cursor: null })
  act(() => useAppStore.setState({ session: vynSession({ vynAiScope: { source: 'native', businessId: 4 } }) }))
  // The late answer for the first account comes after the switch and must not reach the list.
  await settle('answer', { memories: [memory(5, 'Of the old one')], next_cursor: null })
  const found = within(await screen.findByRole('list', { name: 'Stored memories' }))
  expect(found.getAllByRole('listitem')).toHaveLength(1)
  // Preferences are read twice in all, once for each account, so the renewal did not read them
  // again.
  expect([found.getByText('Of the new one'), preferences.mock.calls.length]).toEqual([expect.anything(), 2])
})
