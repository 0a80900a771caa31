/*
 * Drives the library against live chats held in memory and a service whose changes wait until the
 * test answers or refuses them. In that gap a test sees what the library shows before the answer,
 * and can let one answer overtake another. Lists of projects and chats are answered from `stored`
 * and `archive` without being asked for by `take`, unless `delayNext` holds one back.
 */
import { expect, it, vi } from 'vitest'
import type { VynAiChatSummary, VynAiProject } from '../../../shared/assistant/index.ts'
import type { ConversationState } from '../engine/index.ts'
import { createLibrary } from './library.ts'
import type { LibraryService } from './library-store.ts'

const chat = (id: number, more: Partial<VynAiChatSummary> = {}): VynAiChatSummary => ({
  id,
  title: `Chat ${id}`,
  status: 'completed',
  progress: 0,
  created_at: null,
  last_activity_at: null,
  project_id: null,
  archived_at: null,
  ...more,
})
const project = (id: number, more: Partial<VynAiProject> = {}): VynAiProject => ({
  id,
  name: `Project ${id}`,
  description: '',
  instructions: '',
  chat_count: 0,
  file_count: 0,
  created_at: null,
  updated_at: null,
  ...more,
})

/** Live chats 1 and 2, archived chat 9, projects 5 and 6. Each request waits until the test answers or refuses it. */
const open = async () => {
  // One object that the live functions below change in place, so a test sees each change at once.
  // Chat 1 is the open one, and project 5 is both the page shown and the draft's project.
  const state = { chatId: 1, projectPageId: 5, draftProjectId: 5, chats: [chat(1), chat(2, { project_id: 5 })] }
  const live = {
    get: () => state as unknown as ConversationState,
    change: (patch: object) => void Object.assign(state, patch),
    changeChats: (change: (chats: readonly VynAiChatSummary[]) => readonly VynAiChatSummary[]) =>
      void Object.assign(state, { chats: change(state.chats) }),
    keepChange: () => () => undefined,
    refreshChats: vi.fn<() => Promise<void>>(async () => undefined),
    listProject: vi.fn<(id: number) => Promise<void>>(async () => undefined),
    startNewChat: vi.fn<(options?: object) => void>(),
    forgetChat: vi.fn<(id: number) => void>(),
  }
  // Requests in the order they were made; `take` removes the oldest.
  const asked: { name: string; input: unknown; answer: (value?: unknown) => void; refuse: (why?: string) => void }[] =
    []
  const stored = [project(5), project(6)]
  const archive = [chat(9, { archived_at: '2026-01-01T00:00:00Z' })]
  // Used up by reads of projects and of chats alike, in the order of asking.
  const delays: Promise<void>[] = []
  /** The next list that is read arrives when the answer is called. */
  const delayNext = () => {
    let arrive = () => {}
    delays.push(
      new Promise(resolve => {
        arrive = resolve
      }),
    )
    // A promise runs its function at once, so `arrive` already resolves it by now.
    return () => arrive()
  }
  // Answers to whatever method name the library calls; all but the two lists end up in `asked`.
  const service = new Proxy({} as LibraryService, {
    get: (_, name: string) => (input: unknown) => {
      if (name === 'projects') {
        // Copied when asked, not when it arrives. A delayed list thus holds what was true before
        // later changes, which the tests of outdated lists depend on.
        const projects = [...stored]
        return (delays.shift() ?? Promise.resolve()).then(() => ({ projects }))
      }
      if (name === 'chats') {
        const chats = [...archive]
        return (delays.shift() ?? Promise.resolve()).then(() => ({ chats }))
      }
      return new Promise((answer, reject) =>
        asked.push({ name, input, answer, refuse: why => reject(new Error(why ?? '')) }),
      )
    },
  })
  const library = createLibrary(service, live)
  // The store ignores changes while it isn't shown, so the start comes before the projects are
  // read.
  const stop = library.start()
  await library.refreshProjects()
  const take = () => {
    const request = asked.shift()
    if (!request) throw new Error('Nothing was asked.')
    return request
  }
  // The live chats, then the archived ones, which are undefined until the archive has been read.
  const ids = () => [state.chats.map(({ id }) => id), library.get().archived?.map(({ id }) => id)]
  return {
    library,
    live,
    asked,
    take,
    ids,
    stop,
    stored,
    archive,
    delayNext,
    row: (id: number) => library.findChat(id),
  }
}

it('asks for the chats of an opened project that the list lacks', async () => {
  const { library, live, stored } = await open()
  // Both projects claim one chat. Chat 2 of project 5 is already listed, so 1 < 1 asks for
  // nothing; project 6 has none listed, so 0 < 1 asks. The second toggle of 6 closes it and asks
  // nothing.
  stored.splice(0, 2, project(5, { chat_count: 1 }), project(6, { chat_count: 1 }))
  await library.refreshProjects()
  for (const id of [5, 6, 6]) library.toggleProject(id)
  expect(live.listProject.mock.calls).toEqual([[6]])
})

it('renames at once and takes it back when it is refused', async () => {
  const { library, take, row, asked, live } = await open()
  // Unchanged once trimmed, blank, and 121 characters long: each is turned down before the service
  // is asked.
  for (const title of [' Chat 1 ', '  ', 'x'.repeat(121)]) expect(await library.renameChat(1, title)).toBe(false)
  expect(await library.renameChat(77, 'New')).toBe(false)
  expect(asked).toEqual([])

  const refused = library.renameChat(1, ' New ')
  expect(row(1)?.title).toBe('New')
  take().refuse()
  expect(await refused).toBe(false)
  expect([row(1)?.title, library.get().error]).toEqual(['Chat 1', 'That chat could not be renamed.'])

  const accepted = library.renameChat(1, 'New')
  const request = take()
  expect(request.input).toEqual({ chatId: 1, title: 'New' })
  // The service's own spelling replaces the one shown in the meantime.
  request.answer({ chat: chat(1, { title: 'New!' }) })
  expect(await accepted).toBe(true)
  expect([row(1)?.title, library.get().error]).toEqual(['New!', ''])
  expect(live.refreshChats).toHaveBeenCalledTimes(1)
})

it('moves a chat into a project that then stands open', async () => {
  const { library, take, row } = await open()
  // Chat 2 is in project 5 already, so no request is made; the `take` below gets the move of chat
  // 1.
  expect(await library.moveChat(2, 5)).toBe(false)
  // Closes the section, which starts open, so that the move has to open it.
  library.toggleProjects()
  const moved = library.moveChat(1, 6)
  expect([row(1)?.project_id, library.get().projectsOpen, [...library.get().expandedProjects]]).toEqual([6, true, [6]])
  take().refuse('Not yours.')
  expect(await moved).toBe(false)
  expect([row(1)?.project_id, library.get().error]).toEqual([null, 'Not yours.'])
})

it('archives and brings back, whether or not the archive has been read', async () => {
  const { library, take, ids } = await open()
  const first = library.archiveChat(1, true)
  // The archive hasn't been read, so for now the chat is in neither list.
  expect(ids()).toEqual([[2], undefined])
  take().refuse()
  await first
  expect(ids()).toEqual([[1, 2], undefined])

  library.toggleArchived()
  await vi.waitFor(() => expect(ids()).toEqual([[1, 2], [9]]))
  const second = library.archiveChat(9, false)
  expect(ids()).toEqual([[9, 1, 2], []])
  take().refuse()
  await second
  expect([ids(), library.get().error]).toEqual([[[1, 2], [9]], 'That chat could not be unarchived.'])
})

it('puts a chat back that could not be deleted; the open one leaves to a new chat', async () => {
  const { library, live, take, ids } = await open()
  const refused = library.deleteChat(2)
  expect(ids()[0]).toEqual([1])
  take().refuse()
  await expect(refused).rejects.toThrow('That chat could not be deleted.')
  // The chat returns at the front, not to its former place behind chat 1.
  expect(ids()[0]).toEqual([2, 1])
  const deleted = library.deleteChat(1)
  take().answer()
  await deleted
  // Just one call: the refused chat 2 wasn't the open one, chat 1 was.
  expect(live.startNewChat.mock.calls).toEqual([[{ projectId: null }]])
})

it('keeps the chats of a deleted project, and leaves its page', async () => {
  const { library, live, take, row } = await open()
  const deleted = library.deleteProject(5)
  // Unlike a chat, a project stays listed until the service has agreed.
  expect(library.get().projects).toHaveLength(2)
  take().answer()
  await deleted
  expect(row(2)?.project_id).toBeNull()
  expect(live.get()).toMatchObject({ projectPageId: null, draftProjectId: null })
})

it('saves a project at once and puts it back as it was', async () => {
  const { library, take } = await open()
  await expect(library.updateProject(8, { name: 'x' })).rejects.toThrow('That project is not available.')
  const saved = library.updateProject(5, { name: 'Year end' })
  expect(library.get().projects[0]?.name).toBe('Year end')
  take().refuse()
  await expect(saved).rejects.toThrow('That project could not be saved.')
  expect(library.get().projects[0]?.name).toBe('Project 5')
})

it('does not take a saved project back for a list that was read before', async () => {
  const { library, take, stored, delayNext } = await open()
  // The read copies the old name, the save is answered, and only then does the old list arrive. It
  // must not undo the save.
  const arrive = delayNext()
  const read = library.refreshProjects()
  const saved = library.updateProject(5, { name: 'Year end' })
  stored[0] = project(5, { name: 'Year end' })
  take().answer({ project: stored[0] })
  await saved
  arrive()
  await read
  expect(library.get().projects[0]?.name).toBe('Year end')
})

it('keeps a project’s files and their number in step', async () => {
  const { library, take } = await open()
  const count = () => [library.get().files.get(5)?.length, library.get().projects[0]?.file_count]
  const file = { id: 'f1', name: 'a.pdf', size: 1, mime_type: 'application/pdf', created_at: null }
  const added = library.addProjectFile(5, 'a1')
  take().answer({ file })
  await added
  expect(count()).toEqual([1, 1])
  const refused = library.removeProjectFile(5, 'f1')
  // The file leaves the list at once, while the project's number waits for the answer.
  expect(count()).toEqual([0, 1])
  take().refuse()
  await expect(refused).rejects.toThrow('That file could not be removed.')
  expect(count()).toEqual([1, 1])
})

it('does not bring back what has gone with a list that was read before', async () => {
  const { library, take, archive, delayNext, ids } = await open()
  const arrive = delayNext()
  const read = library.loadArchived()
  // The first read has copied chat 9 already. The second finds the archive empty and arrives
  // first, so the late one must be dropped.
  archive.pop()
  await library.loadArchived(true)
  arrive()
  await read
  expect(ids()[1]).toEqual([])

  const file = { id: 'f1', name: 'a.pdf', size: 1, mime_type: 'application/pdf', created_at: null }
  const added = library.addProjectFile(5, 'a1')
  take().answer({ file })
  await added
  const files = library.loadProjectFiles(5)
  // This request was made before the removal, so its answer still names the file. The library has
  // to discard it and ask again.
  const listed = take()
  const removed = library.removeProjectFile(5, 'f1')
  take().answer()
  await removed
  listed.answer({ files: [file] })
  // The repeated request comes a little later, and `take` throws until it is there, so `waitFor`
  // tries again.
  await vi.waitFor(() => take().answer({ files: [] }))
  await files
  expect(library.get().files.get(5)).toEqual([])
})

it('changes nothing once the page has gone', async () => {
  const { library, live, take, stop, ids } = await open()
  const deleted = library.deleteChat(1)
  // Chat 1 has left the list before this, but the answer comes after it. Though it was the open
  // chat, no new one is started.
  stop()
  take().answer()
  await deleted
  expect(live.startNewChat).not.toHaveBeenCalled()
  expect(ids()[0]).toEqual([2])
})
