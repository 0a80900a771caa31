/*
 * Draws the whole files page and works it as a user would, with a fake desktop bridge whose calls
 * are counted and made to fail, hang or answer late. The fake lists whatever the stored array
 * holds at that moment, so a test changes the back end by changing the array. The queries, the
 * application's state and the path live outside the page and are set anew before each test. In the
 * upload tests the order of steps matters: an unmount after a change of path means that the page
 * was left, one on the same path that it is merely drawn anew.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { KnownFailure } from '../../shared/failures.ts'
import type { RendererSession } from '../../shared/session.ts'
import type {
  FilesListRequest,
  FilesUploadResult,
  UploadPlan,
  WorkspaceFileItem,
} from '../../shared/workspace-files.ts'
import { navigate, pathname, queryClient, useAppStore } from '../shell/index.ts'
import { erpnextSession, vynSession } from '../shell/sessions.fixture.ts'
import { FilesPage } from './index.ts'

/**
 * A folder is known by its path, a file by an id that differs from its file name, so a test
 * notices when one is sent for the other. Empty parts drop out: “Z” in the root '' is “Z”, “A” in
 * “Home” is “Home/A”.
 */
const item = (folder: string, fileName: string, isFolder = false): WorkspaceFileItem => ({
  name: isFolder ? [folder, fileName].filter(Boolean).join('/') : `id of ${fileName}`,
  fileName,
  isFolder,
  folder,
  fileSize: 0,
  modified: null,
})
/**
 * All files go into the last of the folders, or into the folder of the upload itself when there
 * are none. Parents have to be listed before what is in them.
 */
const plan = (folders: string[], ...names: string[]): UploadPlan => ({
  files: names.map(name => ({ path: `/home/${name}`, name, folder: folders.at(-1) ?? '', size: 1 })),
  folders,
  skipped: [],
  truncated: false,
})

/**
 * What the back end holds. The fake createFolder, delete and move leave it alone, so a row that
 * appears or goes without a change here is the page's own doing.
 */
let stored: WorkspaceFileItem[]
/**
 * The async wrapper turns whatever an answer throws into a rejection, as a call over the bridge
 * would give.
 */
const stub = <Input, Answer>(answer: (input: Input) => Answer) =>
  vi.fn<(input: Input) => Promise<Answer>>(async input => answer(input))
const bridge = () => ({
  list: stub(({ folder = '', search }: FilesListRequest) => {
    // A search looks through all folders, a listing only at the direct content of one.
    const items = stored.filter(one => (search ? one.fileName.includes(search) : one.folder === folder))
    return { folder, breadcrumbs: [{ name: folder, label: folder || 'Files' }], items, total: items.length }
  }),
  createFolder: stub(({ name, parent }: { name: string; parent: string }) => ({ item: item(parent, name, true) })),
  planUpload: stub(() => plan([], 'a.txt')),
  uploadPaths: stub<{ paths: string[]; folder: string }, FilesUploadResult>(() => ({ items: [], skipped: [] })),
  selectFiles: stub(() => ['/home/a.txt']),
  dropPaths: stub((files: File[]) => Array.from(files, ({ name }) => `/home/${name}`)),
  unzip: stub(() => ({ items: [], skipped: [] })),
  move: stub(() => ({ items: [] })),
  delete: stub(() => ({ ok: true })),
  open: stub(() => true),
})
/**
 * Typed by the factory, so that each test can replace single answers of the mocks.
 */
let files: ReturnType<typeof bridge>

beforeEach(() => {
  files = bridge()
  stored = []
  // Has to be there before the page is drawn, for the page reads its first listing at once.
  Object.assign(window, { orvanta: { files, api: async () => ({}) } })
  // The second argument replaces the state instead of merging it, so no key of an earlier test
  // survives.
  useAppStore.setState(useAppStore.getInitialState(), true)
  queryClient.clear()
  navigate('/files')
})
afterEach(() => {
  // The path changes before the page is unmounted: an upload that is still running takes this as
  // leaving and sends nothing more.
  navigate('/')
  cleanup()
})

/**
 * Wrapped in act, because a page already drawn follows the session.
 */
const signIn = (session: RendererSession) => act(() => useAppStore.getState().setSession(session))
const start = (session = erpnextSession(), canWrite = true) => {
  signIn(session)
  return render(
    <QueryClientProvider client={queryClient}>
      <FilesPage canWrite={canWrite} />
    </QueryClientProvider>,
  )
}
/**
 * A string has to match the whole name, and the query throws unless exactly one button has it.
 */
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
/**
 * In the order of the page. The pattern passes over the row of column headings.
 */
const rowNames = () => screen.queryAllByRole('row', { name: /^(File|Folder) / }).map(row => row.ariaLabel)
/**
 * A timer fires only after the promise callbacks already queued, so answers that are ready have
 * reached the page when this returns.
 */
const settle = () => act(() => new Promise(resolve => setTimeout(resolve)))

it('pages through a long folder, and goes back when it becomes shorter', async () => {
  // Read at each call, so the folder can become shorter between two listings.
  let total = 250
  files.list.mockImplementation(async ({ folder = '' }) => ({
    folder,
    breadcrumbs: [{ name: 'Home', label: 'Home' }],
    items: [item('Home', 'a.txt')],
    total,
  }))
  start()
  await screen.findByText('Page 1 of 3')
  // Neither press waits for the rows of page 2, so the pager has to stay in place while they are
  // being read.
  press('Next page')
  press('Next page')
  await screen.findByText('Page 3 of 3')
  await settle()
  total = 120
  // The key is a prefix: it makes each listing stale, whatever its folder, page or search, and
  // reads the one on show again.
  await act(() => queryClient.invalidateQueries({ queryKey: ['files'] }))
  await screen.findByText('Page 2 of 2')
  // 120 items fill two pages, so page 3 no longer exists and the last one that does is asked for.
  // Pages count from 1.
  expect(files.list.mock.lastCall?.[0]).toEqual({ folder: 'Home', page: 2 })
})

it('keeps a new Vyn POS folder until a file is in it, which somebody may have put there unseen', async () => {
  stored = [item('', 'b.txt'), item('', 'Z', true)]
  start(vynSession())
  const user = userEvent.setup()
  await screen.findByRole('row', { name: 'File b.txt' })
  press('New folder')
  // The blanks around the name must be gone by the time it reaches the bridge.
  await user.type(await screen.findByLabelText('Folder name'), ' A {Enter}')
  await screen.findByRole('row', { name: 'Folder A' })
  expect(files.createFolder).toHaveBeenCalledWith({ name: 'A', parent: '' })
  // The back end's list still lacks A, so this row comes from what the page remembers. It is
  // sorted among the folders, ahead of the files.
  expect(rowNames()).toEqual(['Folder A', 'Folder Z', 'File b.txt'])

  const remove = async (name: string) => {
    press(`Delete ${name}`)
    await user.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete' }))
    // A deletion that failed would leave the dialog open, so its going is the sign of success.
    await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull())
  }
  await remove('A')
  // The back end is asked even though it never listed A: a file may have got into the folder since
  // the last listing.
  expect(files.delete).toHaveBeenCalledWith({ names: ['A'] })
  expect(rowNames()).toEqual(['Folder Z', 'File b.txt'])

  // Somebody else has put a file into this one.
  press('New folder')
  // Z is listed already, so now the page remembers a folder that the back end knows too. The tab
  // shows that the field turns it into a blank, which the dialog then trims.
  fireEvent.change(await screen.findByLabelText('Folder name'), { target: { value: 'Z\t' } })
  expect(screen.getByLabelText<HTMLInputElement>('Folder name').value).toBe('Z ')
  await user.type(screen.getByLabelText('Folder name'), '{Enter}')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await remove('Z')
  // Being remembered as new must not keep the deletion from the back end, which has Z with a file
  // in it.
  expect(files.delete).toHaveBeenCalledWith({ names: ['Z'] })
})

it('stays in a dialog that failed', async () => {
  start()
  await screen.findByText('This folder is empty')
  // Only the first call fails; the next one falls back to the usual answer.
  files.createFolder.mockRejectedValueOnce(new KnownFailure('exists', 'A already exists in Home'))
  press('New folder')
  const user = userEvent.setup()
  await user.type(await screen.findByLabelText('Folder name'), 'A{Enter}')
  await screen.findByText('A already exists in Home')
  // The name was not typed again: the dialog has kept it, and the same button serves for the
  // second try.
  await user.click(screen.getByRole('button', { name: 'Create folder' }))
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
})

it('shows what is left when a deletion broke off', async () => {
  stored = [item('', 'A', true), item('', 'b.txt')]
  start(vynSession())
  await screen.findByRole('row', { name: 'File b.txt' })
  files.delete.mockImplementationOnce(async () => {
    // Of A and b.txt only A is left when the error comes, as if the deletion had got halfway.
    stored = stored.slice(0, 1)
    throw new Error('This document is attached to a record.')
  })
  press('Delete A')
  const dialog = within(await screen.findByRole('alertdialog'))
  fireEvent.click(dialog.getByRole('button', { name: 'Delete' }))
  await dialog.findByText('This document is attached to a record.')
  fireEvent.click(dialog.getByRole('button', { name: 'Cancel' }))
  // No deletion succeeded, yet b.txt is gone: the list is read again after a failure too.
  await waitFor(() => expect(rowNames()).toEqual(['Folder A']))
})

it('shows a read-only account everything and lets it change nothing', async () => {
  stored = [item('', 'a.zip')]
  start(vynSession(), false)
  const row = await screen.findByRole('row', { name: 'File a.zip' })
  const names = within(row).getAllByRole('button')
  // The complete list in its order: a zip offers no extraction here, and nothing renames or
  // deletes.
  expect(names.map(button => button.ariaLabel)).toEqual([
    'a.zip',
    'Ask Vyn AI about a.zip',
    'Download a.zip',
    'Open a.zip',
  ])
  // The only checkbox of the page is the one for extracting after an upload, which belongs to
  // writing.
  expect([row.draggable, screen.queryByRole('checkbox')]).toEqual([false, null])
  // The row of a file has no drop handler, so the event bubbles to the page, which takes it but
  // passes no files on.
  fireEvent.drop(row, { dataTransfer: { types: ['Files'], files: [new File(['a'], 'a.txt')] } })
  await settle()
  expect(files.dropPaths).not.toHaveBeenCalled()
})

it('does one thing at a time with the rows, and says what an archive left out', async () => {
  stored = [item('Home', 'a.zip'), item('Home', 'b.txt')]
  start()
  await screen.findByRole('row', { name: 'File a.zip' })
  // One reason with a wording of its own and six unknown ones, which are shown with their
  // underscores as blanks. The type doesn't allow the unknown reason, hence the cast below.
  const skipped = Array.from({ length: 7 }, (_, at) => ({ path: `${at}`, reason: at === 0 ? 'hidden' : 'not_today' }))
  files.unzip.mockResolvedValueOnce({ items: [item('Home/a', 'c')], skipped } as never)
  press('Extract a.zip')
  // Comes while the extraction is still pending and must be ignored, not queued: open is not
  // called later either.
  press('Open b.txt')
  // The closing ellipsis stands for entries of the seven that the notice no longer names.
  await screen.findByText(/^1 file extracted; 7 skipped: 0 \(Hidden files are not extracted\.\), 1 \(not today\).+…$/)
  expect(files.open).not.toHaveBeenCalled()
  files.open.mockRejectedValueOnce(new Error('No program'))
  // The extraction is over, so the rows answer again, and this failure takes its turn as an alert.
  press('Open b.txt')
  expect((await screen.findByRole('alert')).textContent).toContain('No program')
})

it('takes no part of a double click for a choice in the folder that it has opened', async () => {
  stored = [item('Home', 'A', true), item('Home/A', 'b.txt')]
  start()
  fireEvent.click(await screen.findByRole('button', { name: 'A' }), { detail: 1 })
  // The detail of a click counts the clicks in a row. With 2 it is the second half of the double
  // click that opened A, landing on a row that has just come under the pointer.
  fireEvent.click(await screen.findByRole('button', { name: 'b.txt' }), { detail: 2 })
  await settle()
  expect(files.open).not.toHaveBeenCalled()
})

/**
 * Starts a drag and returns a function that ends it on a target. One object serves all three
 * events, since the row's name travels in it.
 */
const dragging = (row: Element) => {
  const data = new Map<string, string>()
  const dataTransfer = {
    // Computed from the stored data, so the drag is known as that of a row only after the row's
    // own dragStart has written its type.
    get types() {
      return [...data.keys()]
    },
    setData: (type: string, value: string) => data.set(type, value),
    getData: (type: string) => data.get(type) ?? '',
    files: [],
  }
  fireEvent.dragStart(row, { dataTransfer })
  return (target: Element) => {
    fireEvent.dragOver(target, { dataTransfer })
    fireEvent.drop(target, { dataTransfer })
    return settle()
  }
}

it('moves a row onto a folder, and only where that changes something', async () => {
  stored = [item('Home', 'A', true), item('Home', 'AB', true), item('Home', 'b.txt')]
  start()
  const folder = await screen.findByRole('row', { name: 'Folder A' })
  // “Home/AB” begins with “Home/A” without lying in it, so a bare comparison of prefixes would
  // wrongly refuse this move.
  const other = screen.getByRole('row', { name: 'Folder AB' })
  // A folder can't go into itself, and the table around the rows is no target for a row.
  await dragging(folder)(folder)
  await dragging(folder)(screen.getByRole('table'))
  expect(files.move).not.toHaveBeenCalled()
  await dragging(folder)(other)
  await dragging(screen.getByRole('row', { name: 'File b.txt' }))(folder)
  // Folders are moved by path and files by id, each in a request of its own.
  expect(files.move.mock.calls).toEqual([
    [{ names: ['Home/A'], folder: 'Home/AB' }],
    [{ names: ['id of b.txt'], folder: 'Home/A' }],
  ])
  expect(files.dropPaths).not.toHaveBeenCalled()
})

/** Those with a slash at their end are folders. */
const dropOn = (place: HTMLElement, ...names: string[]) => {
  // “Trip/” becomes a directory named “Trip”; a name without the slash becomes a file.
  const entries = names.map(name => ({ name: name.replace('/', ''), isDirectory: name.endsWith('/') }))
  // The page reads the names from files and learns from items which of them are folders.
  const dataTransfer = {
    types: ['Files'],
    files: entries.map(({ name }) => new File(['a'], name)),
    items: entries.map(entry => ({ webkitGetAsEntry: () => entry })),
  }
  fireEvent.drop(place, { dataTransfer })
  return settle()
}
/**
 * The heading lies inside the page but in no row, so the drop reaches the page's own handler.
 */
const dropFiles = (...names: string[]) => dropOn(screen.getByRole('heading', { level: 2 }), ...names)

it('uploads what is dropped, wherever the user goes meanwhile', async () => {
  stored = [item('Home', 'A', true)]
  start()
  await screen.findByRole('row', { name: 'Folder A' })
  await dropFiles('run.exe')
  await screen.findByText('That file type is not permitted for security reasons.')
  // Refused by its name alone, before anything on the disk is looked at.
  expect(files.planUpload).not.toHaveBeenCalled()

  files.planUpload.mockResolvedValueOnce(plan(['Trip', 'Trip/empty', 'Trip/day'], 'a.txt', 'b.txt'))
  // An existing folder is no failure here: the upload goes on into it.
  files.createFolder.mockRejectedValueOnce(new KnownFailure('exists', 'Trip already exists in Home'))
  // A blocked file beside something else doesn't stop the drop; only a drop of nothing but blocked
  // files is refused on the page.
  await dropFiles('run.exe', 'Trip')
  // Opens another folder while the upload runs. The paths expected below still start at Home,
  // where the drop took place.
  press('A')
  await screen.findByText('2 files · 2 uploaded')
  // Each parent comes before its children, and the empty folder is made too.
  expect(files.createFolder.mock.calls).toEqual([
    [{ name: 'Trip', parent: 'Home' }],
    [{ name: 'empty', parent: 'Home/Trip' }],
    [{ name: 'day', parent: 'Home/Trip' }],
  ])
  // Both files are in the last folder of the plan, and each is sent by a call of its own.
  expect(files.uploadPaths.mock.calls.map(([{ folder }]) => folder)).toEqual(['Home/Trip/day', 'Home/Trip/day'])
})

it('opens one file dialog, however often it is asked for', async () => {
  start()
  await screen.findByText('This folder is empty')
  // Never settles, like a dialog that stays open. A second call would get the usual answer and
  // raise the count to 2.
  files.selectFiles.mockReturnValueOnce(new Promise(() => {}))
  press('Upload files')
  press('Upload files')
  await settle()
  expect(files.selectFiles).toHaveBeenCalledTimes(1)
})

it('uploads a folder whatever its name, but nothing into the folder behind a dialog', async () => {
  start()
  await screen.findByText('This folder is empty')
  // The name ends like that of a script, but a directory must not be judged by its extension.
  await dropFiles('chart.js/')
  expect(files.planUpload).toHaveBeenCalledTimes(1)
  press('New folder')
  // The dialog is drawn within the page, so the drop bubbles to the page's handler. The open
  // question is what keeps it from uploading.
  await dropOn(await screen.findByLabelText('Folder name'), 'a.txt')
  expect(files.planUpload).toHaveBeenCalledTimes(1)
})

it('uploads the others when one folder can’t be made, and tries that one again', async () => {
  start()
  await screen.findByText('This folder is empty')
  const file = (folder: string, name: string) => ({ path: `/home/${name}`, name, folder, size: 1 })
  // The plan helper would put both files into “Trip/day”, so they are placed by hand, one in each
  // folder.
  const both = { ...plan(['Trip', 'Trip/day']), files: [file('Trip', 'a.txt'), file('Trip/day', 'b.txt')] }
  files.planUpload.mockResolvedValueOnce(both)
  files.createFolder.mockResolvedValueOnce({ item: item('Home', 'Trip', true) })
  // The first folder succeeds and the second fails, so a.txt has a place to go and b.txt has none.
  files.createFolder.mockRejectedValueOnce(new Error('The path is too long.'))
  await dropFiles('Trip/')
  await screen.findByText('2 files · 1 uploaded · 1 failed')
  await screen.findByText('The path is too long.')
  press('Retry failed')
  await screen.findByText('2 files · 2 uploaded')
  expect(files.createFolder).toHaveBeenLastCalledWith({ name: 'day', parent: 'Home/Trip' })
  // One call for each file: the retry sends b.txt only, as a.txt had arrived.
  expect(files.uploadPaths.mock.calls.map(([{ folder }]) => folder)).toEqual(['Home/Trip', 'Home/Trip/day'])
})

it('makes an empty folder with the retry too, and takes back that it could not', async () => {
  start()
  await screen.findByText('This folder is empty')
  // The file goes into “Trip”, the last folder, so the failure of “none” concerns no file.
  files.planUpload.mockResolvedValueOnce(plan(['none', 'Trip'], 'a.txt'))
  files.createFolder.mockRejectedValueOnce(new Error('The line is cut.'))
  await dropFiles('Trip/')
  await screen.findByText('1 file · 1 uploaded')
  screen.getByText('The line is cut.')
  // All files arrived, yet the upload counts as failed as long as a folder is missing, and the
  // retry is offered for it.
  screen.getByText('Upload finished with errors')
  press('Retry failed')
  await screen.findByText('Upload finished')
  expect(screen.queryByText('The line is cut.')).toBeNull()
  expect(files.createFolder).toHaveBeenLastCalledWith({ name: 'none', parent: 'Home' })
  // Once over both runs: the retry makes the folder without sending the file again.
  expect(files.uploadPaths).toHaveBeenCalledOnce()
})

it('deletes no folder into which files are still being uploaded', async () => {
  stored = [item('', 'A', true)]
  start(vynSession())
  await screen.findByRole('row', { name: 'Folder A' })
  // The file is on its way into “A/B”, so deleting A has to be refused for something deeper inside
  // it.
  files.planUpload.mockResolvedValueOnce(plan(['A', 'A/B'], 'a.txt'))
  // Keeps the upload running to the end of the test.
  files.uploadPaths.mockReturnValueOnce(new Promise(() => {}))
  await dropFiles('A/')
  press('Delete A')
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete' }))
  await screen.findByText('Files are still being uploaded to this folder.')
  expect(files.delete).not.toHaveBeenCalled()
})

it('retries what failed, and tells what an extracted archive held besides', async () => {
  start()
  await screen.findByText('This folder is empty')
  // The call itself succeeds; a single file that comes back as skipped is what makes the entry
  // fail.
  files.uploadPaths.mockResolvedValueOnce({ items: [], skipped: [{ path: 'a', reason: 'invalid_name' }] })
  press('Upload files')
  await screen.findByText('Upload finished with errors')
  await screen.findByText('The file name is not valid in your workspace.')
  // Ticked only after the failure: the retry goes by the box as it is now, not as it was at the
  // start.
  fireEvent.click(screen.getByRole('checkbox'))
  const left = { items: [item('Home', 'b')], skipped: [{ path: '.c', reason: 'hidden' }] }
  files.uploadPaths.mockResolvedValueOnce(left)
  press('Retry failed')
  await screen.findByText('1 file extracted; 1 skipped: .c (Hidden files are not extracted.)')
  // The file and its folder are those of the first try; only the extraction is new.
  expect(files.uploadPaths.mock.lastCall).toEqual([{ paths: ['/home/a.txt'], folder: 'Home', extract: true }])
  press('Close upload progress')
  expect(screen.queryByRole('region', { name: 'Upload progress' })).toBeNull()
})

/** An upload of six files whose first three are under way. */
const startSix = async (session: RendererSession) => {
  // One resolver for each upload under way. Tests end uploads by hand, so they decide what happens
  // in between.
  const ends: ((result: FilesUploadResult) => void)[] = []
  files.uploadPaths.mockImplementation(() => new Promise(resolve => ends.push(resolve)))
  const page = start(session)
  await screen.findByText('This folder is empty')
  files.planUpload.mockResolvedValueOnce(plan([], '1', '2', '3', '4', '5', '6'))
  await dropFiles('x')
  // Three files are sent at a time, and the other three wait for an end.
  expect(ends).toHaveLength(3)
  const end = (skipped: FilesUploadResult['skipped'] = []) => {
    // Taking all resolvers out first leaves the array free for those of the next three uploads,
    // which start while this settles.
    for (const one of ends.splice(0)) one({ items: [], skipped })
    return settle()
  }
  return { ...page, end }
}

it('tries again what failed, and leaves alone what was cancelled', async () => {
  const { end } = await startSix(erpnextSession())
  press('Cancel remaining')
  // All three get the same answer, so all three fail.
  await end([{ path: '1', reason: 'hidden' }])
  press('Retry failed')
  await settle()
  await end()
  await screen.findByText('6 files · 3 uploaded')
  // Three first tries and three retries. The cancelled ones were never sent and still read as
  // waiting.
  expect(files.uploadPaths).toHaveBeenCalledTimes(6)
  expect(screen.getAllByText('Waiting')).toHaveLength(3)
})

it('goes on with an upload through a renewal, also when the page is drawn anew for it', async () => {
  const session = erpnextSession()
  const { unmount, end } = await startSix(session)
  // A new object with the same content, as a renewal gives: the account is the same, so the upload
  // must not end.
  signIn({ ...session })
  await end()
  expect(files.uploadPaths).toHaveBeenCalledTimes(6)
  // The path is still that of the files page, so this unmount doesn't count as leaving.
  unmount()
  start({ ...session })
  // The new page finds the run that the old one started: three have arrived and three are on their
  // way.
  await screen.findByText('6 files · 3 uploaded')
  await end()
  await screen.findByText('6 files · 6 uploaded')
})

it('ends an upload when another account signs in', async () => {
  const { unmount, end } = await startSix(erpnextSession())
  // A session with other companies counts as another account, although the rest of it is the same.
  act(() => useAppStore.getState().setSession(erpnextSession({ companies: [] })))
  unmount()
  await end()
  start()
  await screen.findByText('This folder is empty')
  // The three under way could still end, but none of the waiting three may go out under the new
  // account.
  expect(files.uploadPaths).toHaveBeenCalledTimes(3)
  expect(screen.queryByRole('region', { name: 'Upload progress' })).toBeNull()
})

it('ends an upload when the page is left, and goes on with the rest when asked', async () => {
  const { unmount, end } = await startSix(erpnextSession())
  // The path has to change before the unmount, otherwise the run would go on as in a renewal.
  act(() => navigate('/'))
  unmount()
  await end()
  expect(files.uploadPaths).toHaveBeenCalledTimes(3)
  navigate('/files')
  const again = start()
  // What had been sent counts as uploaded; the three that never went out are offered as failed.
  await screen.findByText('6 files · 3 uploaded · 3 failed')
  press('Retry failed')
  await settle()
  // Nothing is left to tell of the last three.
  act(() => navigate('/'))
  // The last three are under way now, and no file is waiting behind them.
  again.unmount()
  await end()
  expect(files.uploadPaths).toHaveBeenCalledTimes(6)
  navigate('/files')
  start()
  await screen.findByText('This folder is empty')
  expect(screen.queryByRole('region', { name: 'Upload progress' })).toBeNull()
})

it('goes on with an upload when its user is back while files are on their way', async () => {
  const { unmount, end } = await startSix(erpnextSession())
  act(() => navigate('/'))
  unmount()
  // Back before any of the first three has ended, so the run was not broken off and sends the
  // other three.
  navigate('/files')
  start()
  await end()
  expect(files.uploadPaths).toHaveBeenCalledTimes(6)
  await end()
  await screen.findByText('6 files · 6 uploaded')
})

it('makes the empty folders with the rest that were not there yet when the page was left', async () => {
  const { unmount } = start()
  await screen.findByText('This folder is empty')
  files.planUpload.mockResolvedValueOnce(plan(['Trip', 'Trip/none', 'Trip/later'], 'a.txt'))
  // Set as soon as the promise below is constructed, well before the drop.
  let made: () => void = () => {}
  files.createFolder.mockReturnValueOnce(
    new Promise(resolve => (made = () => resolve({ item: item('Home', 'Trip', true) }))),
  )
  await dropFiles('Trip/')
  // “Trip” is still being made, so neither the two folders in it nor the file has been started.
  act(() => navigate('/'))
  unmount()
  made()
  await settle()
  navigate('/files')
  start()
  await screen.findByText('1 file · 0 uploaded · 1 failed')
  press('Retry failed')
  await screen.findByText('Upload finished')
  const paths = files.createFolder.mock.calls.map(([{ parent, name }]) => `${parent}/${name}`)
  // Only these two matter, in whichever order; the list also holds the first call for “Trip”.
  expect(paths).toEqual(expect.arrayContaining(['Home/Trip/none', 'Home/Trip/later']))
})

it('hands a file to the assistant', async () => {
  stored = [item('Home', 'a.txt')]
  start()
  await screen.findByRole('row', { name: 'File a.txt' })
  press('Ask Vyn AI about a.txt')
  expect(pathname()).toBe('/vyn-ai')
})

it('gives way once the workspace has switched its files off', async () => {
  const unavailable = { reason: 'Ask Bo.' }
  // A listing that carries a reason is a successful answer, not an error.
  files.list.mockResolvedValueOnce({ folder: 'Home', breadcrumbs: [], items: [], total: 0, unavailable } as never)
  start()
  await screen.findByText('Ask Bo.')
  expect(screen.queryByRole('button', { name: 'New folder' })).toBeNull()
  // The page passes the reason on to the application's state, so that other parts learn of it
  // without asking.
  expect(useAppStore.getState().workspaceCapabilities.capabilities?.files).toEqual({ enabled: false, ...unavailable })
})
