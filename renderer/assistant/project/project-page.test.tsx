/*
 * Drives the project page with a real conversation and library over a scripted service, and checks
 * both what is sent and what the user then sees. Saves and removals hang in a queue until settle
 * ends the oldest, so a test can leave the page or type on between a request and its outcome. The
 * app store is shared by all tests, so those that look at failed saves set it up first.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { VynAiAttachment, VynAiProject, VynAiProjectFile } from '../../../shared/assistant/index.ts'
import { useAppStore } from '../../shell/index.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { ConversationContext } from '../engine/index.ts'
import { openPage } from '../engine/scripted-assistant.ts'
import { createLibrary } from '../library/library.ts'
import type { LibraryService } from '../library/library-store.ts'
import { LibraryContext } from '../library/use-library.ts'
import { VynAiProjectPage } from './project-page.tsx'
import { useProjectPage } from './use-project-page.ts'

afterEach(cleanup)

const project = (id: number, name: string): VynAiProject => ({
  id,
  name,
  description: 'For the accountant',
  instructions: '',
  chat_count: 1,
  file_count: 3,
  created_at: null,
  updated_at: null,
})
const file = (id: string): VynAiProjectFile => ({
  id,
  name: `${id}.csv`,
  size: 2_048,
  mime_type: 'text/csv',
  created_at: null,
})

/** Shows the first of two projects. What is saved or removed waits until the test answers or refuses it. */
const open = async (files = [file('prices')]) => {
  const { conversation } = await openPage()
  // Open requests, oldest first, each as the function that ends it. Called with nothing it
  // succeeds, with a text it fails with that text as the message.
  const waiting: ((failure?: string) => void)[] = []
  const later = <T,>(value: T) =>
    new Promise<T>((answer, refuse) =>
      waiting.push(failure => (failure === undefined ? answer(value) : refuse(new Error(failure)))),
    )
  const projects = [project(5, 'Year-end'), project(6, 'Prices')]
  const updateProject = vi.fn<LibraryService['updateProject']>(({ projectId, ...patch }) =>
    later({ project: { ...project(projectId, 'Year-end'), ...patch } }),
  )
  // Holds just the calls that these tests reach. The cast hides the others from the type check, so
  // using another one fails only when it runs.
  const service = {
    // Hands out the same array each time: a test that changes it and refreshes plays a change made
    // elsewhere.
    projects: async () => ({ projects }),
    projectFiles: async () => ({ files }),
    updateProject,
    removeProjectFile: () => later({ deleted: true }),
    addProjectFile: async ({ attachmentId }: { attachmentId: string }) => ({ file: file(attachmentId) }),
  } as unknown as LibraryService
  const library = createLibrary(service, conversation)
  library.start()
  // The projects are read before the page is set to one of them, so that it is found.
  await library.refreshProjects()
  conversation.change({ projectPageId: 5 })
  // Once the hook gives no project the form is really unmounted, which is what sets off its save
  // on leaving.
  const Page = () => {
    const shown = useProjectPage(conversation, library)
    return shown ? <VynAiProjectPage project={shown} historyToggle={null} onDelete={() => undefined} /> : 'The chat'
  }
  render(
    <ConversationContext value={conversation}>
      <LibraryContext value={library}>
        <Page />
      </LibraryContext>
    </ConversationContext>,
  )
  await act(() => library.loadProjectFiles(5))
  // Inside act, so the updates that follow the answer are on screen before the test goes on.
  const settle = (failure?: string) => act(async () => waiting.shift()?.(failure))
  const field = (name: string | RegExp) => screen.getByRole<HTMLInputElement>('textbox', { name })
  return { conversation, library, projects, updateProject, settle, field, user: userEvent.setup() }
}

it('saves a field when it is left, and only what has changed', async () => {
  const { user, field, updateProject, settle } = await open()
  // The name is trimmed before it is compared, so two more spaces change nothing and neither field
  // has anything to save.
  await user.type(field('Name'), '  ')
  await user.tab()
  await user.tab()
  expect(updateProject).not.toHaveBeenCalled()

  // The description is not trimmed: one space at its end is a change, and is sent as it was typed.
  await user.type(field('Description'), ' ')
  await user.tab()
  expect(updateProject.mock.calls).toEqual([[{ projectId: 5, description: 'For the accountant ' }]])
  expect(field('Name').disabled).toBe(true)
  await settle()
  expect(await screen.findByText('Saved')).toBeDefined()
  // The tab had reached Instructions before the save disabled the fields, and the form gives the
  // focus back there.
  expect(document.activeElement).toBe(field(/^Instructions/))
})

it('refuses an empty name, and keeps what could not be saved, to be saved again', async () => {
  const { user, field, updateProject, settle } = await open()
  await user.clear(field('Name'))
  await user.tab()
  expect(await screen.findByText('Use 1 to 120 characters for the name.')).toBeDefined()
  await user.type(field('Description'), ', too')
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Save' }).disabled).toBe(true)
  // The empty name holds back its own save but not this one, so the single call is the
  // description's.
  fireEvent.blur(field('Description'))
  expect(updateProject).toHaveBeenCalledTimes(1)
  await settle('Not today.')
  expect((await screen.findByRole('alert')).textContent).toBe('Not today.')
  // The project has its old text again, but the failed one went back into the form's edits.
  expect([field('Description').value, field('Name').value]).toEqual(['For the accountant, too', ''])
  // The name equals the record's again, so the description is all that is left to send.
  await user.type(field('Name'), 'Year-end{Enter}')
  expect(updateProject.mock.lastCall).toEqual([{ projectId: 5, description: 'For the accountant, too' }])
})

// The form can go while its user is signed in or because the session has ended. It remembers the
// session it began with, so in both cases it knows whose save has failed.
it.each([
  ['the page goes', () => {}],
  ['the session ends', () => useAppStore.getState().setSession(null)],
])('saves what is being written when %s, and keeps it when that fails', async (_, end) => {
  useAppStore.setState({ session: erpnextSession(), failedSaves: [] })
  const { user, field, updateProject, settle, conversation } = await open()
  await user.type(field('Description'), ', too')
  act(end)
  // No field was left before this, so the request below comes from the form's unmounting.
  act(() => conversation.change({ projectPageId: null }))
  expect(updateProject.mock.calls).toEqual([[{ projectId: 5, description: 'For the accountant, too' }]])
  await settle('The network is gone.')
  useAppStore.getState().setSession(erpnextSession())
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toMatchObject([
    expect.stringContaining('“Year-end” could not be saved'),
  ])
  // The new form begins with the kept text and takes it over, and with that the message about the
  // failed save is forgotten.
  act(() => conversation.change({ projectPageId: 5 }))
  expect(field('Description').value).toBe('For the accountant, too')
  expect(useAppStore.getState().failedSaves).toEqual([])
  // The kept text still differs from the record, so it can be saved: the second call, after the
  // one on leaving.
  await user.click(screen.getByRole('button', { name: 'Save' }))
  await settle()
  expect(updateProject).toHaveBeenCalledTimes(2)
})

it('keeps a text whose save fails once its project is open again, also while that gets another name', async () => {
  useAppStore.setState({ session: erpnextSession(), failedSaves: [] })
  const { user, field, settle, conversation } = await open()
  const show = (projectPageId: number | null) => act(() => conversation.change({ projectPageId }))
  await user.type(field('Description'), ', too')
  show(null)
  // Opened again before the first save has failed, so this form found nothing kept. The failure
  // comes after it looked, and its text has to wait for the next form.
  show(5)
  await settle('The network is gone.')
  // A successful save of another field must not throw away the kept description, even though the
  // project's name changes.
  await user.type(field('Name'), ' 2026{Enter}')
  await settle()
  show(null)
  show(5)
  expect(field('Description').value).toBe('For the accountant, too')
})

it('keeps the texts of two saves that failed after the project was left', async () => {
  const { user, field, settle, conversation, library } = await open()
  const show = (projectPageId: number | null) => act(() => conversation.change({ projectPageId }))
  // Each round leaves one edit behind in a form of its own. The project is opened again only
  // between the two, so both saves fail while no form is there, and the second must add to what
  // the first has kept.
  for (const name of ['Name', 'Description']) {
    await user.type(field(name), ', too')
    show(null)
    if (name === 'Name') show(5)
  }
  await settle('The network is gone.')
  await settle('The network is gone.')
  // The service never took the changes, so after this only the kept texts can explain what the
  // fields show.
  await act(() => library.refreshProjects())
  show(5)
  expect([field('Name').value, field('Description').value]).toEqual(['Year-end, too', 'For the accountant, too'])
})

it('follows the record but for what is being written, which never reaches another project', async () => {
  const { user, field, projects, library, conversation, updateProject, settle } = await open()
  await user.type(field('Description'), ' and us')
  // Both texts change elsewhere. The name follows, as nobody has edited it here, while the
  // description keeps what is being typed.
  projects[0] = { ...project(5, 'Year-end 2026'), description: 'Changed elsewhere' }
  await act(() => library.refreshProjects())
  expect([field('Name').value, field('Description').value]).toEqual(['Year-end 2026', 'For the accountant and us'])

  fireEvent.blur(field('Description'))
  // The save of project 5 is still open when the page moves on to 6. Its answer and its edit must
  // stay with 5.
  act(() => conversation.change({ projectPageId: 6 }))
  await settle()
  expect([field('Name').value, field('Description').value]).toEqual(['Prices', 'For the accountant'])
  await user.type(field('Name'), ' 2026{Enter}')
  expect(updateProject.mock.lastCall).toEqual([{ projectId: 6, name: 'Prices 2026' }])
})

it('adds and removes files up to the limit', async () => {
  // One file short of the limit of 20, so a single addition fills the project. The record's own
  // file_count of 3 no longer matters once the files were read.
  const { user, settle } = await open(Array.from({ length: 19 }, (_, at) => file(`f${at}`)))
  const selectAttachment = vi.fn<() => Promise<VynAiAttachment | null>>(async () => ({ id: 'new' }) as VynAiAttachment)
  // Adding a file asks the desktop bridge for a choice, and this is the one call it needs there.
  Object.assign(window, { orvanta: { vynAi: { selectAttachment } } })
  const add = screen.getByRole<HTMLButtonElement>('button', { name: 'Add files' })
  // Holds for one click only: the first shows this error, and the second clears it and adds the
  // file.
  selectAttachment.mockRejectedValueOnce(new Error('That attachment type is not permitted for security reasons.'))
  await user.click(add)
  expect((await screen.findByRole('alert')).textContent).toMatch('not permitted')
  await user.click(add)
  expect([await screen.findByText('new.csv'), screen.queryByRole('alert'), add.disabled]).toEqual([
    expect.anything(),
    null,
    true,
  ])
  expect(await screen.findByText('Project · 1 chat · 20 files')).toBeDefined()

  await user.click(screen.getByRole('button', { name: 'Remove f3.csv' }))
  // The row goes before the service has answered. When that refuses, the file comes back at the
  // end of the list and not in its old place.
  expect(screen.queryByText('f3.csv')).toBeNull()
  await settle('')
  expect((await screen.findByRole('alert')).textContent).toBe('That file could not be removed.')
  expect(screen.getAllByRole('listitem').at(-1)?.textContent).toMatch('f3.csv')
})

it('gives way to the chat once the project is gone', async () => {
  const { projects, library, conversation } = await open()
  // The service no longer lists project 5, so a refresh alone has to close its page and reset the
  // id.
  projects.shift()
  await act(() => library.refreshProjects())
  expect([screen.getByText('The chat'), conversation.get().projectPageId]).toEqual([expect.anything(), null])
})
