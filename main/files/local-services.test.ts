// The same day's work with files on both back ends of this machine.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { zip } from '../../local-services/business/zip.ts'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { createHttp, systemClock } from '../core/index.ts'
import { ApiClient } from '../gateway/index.ts'
import { localSiteSession } from '../gateway/local-site.ts'
import { localPos } from '../gateway/vyn/local-pos.ts'
import type { DesktopSession } from '../identity/index.ts'
import { FilesService } from './files-service.ts'

const vynApi = 'https://pos.vyn.test/mobile-app/v1'
/**
 * Started once and shared by all tests here, so what one test stores is still there for the next.
 * Tests therefore use names of their own, or create a folder of their own.
 */
let services: Awaited<ReturnType<typeof startRoutedServices>>
beforeAll(async () => {
  services = await startRoutedServices({ today: '2026-03-31' })
})

/**
 * Functions, not sessions: `it.each` reads this table while tests are being collected, before
 * `beforeAll` has set `services`.
 */
const sessions: Record<string, () => Promise<DesktopSession>> = {
  'Vyn POS': async () => {
    const { session } = await localPos(vynApi, 'mara', services.password)
    // Grants the right to change documents, without which `changing` would refuse this session.
    return { ...session, vyn: { ...session.vyn, capabilities: { documents: 'read_write_all' } } }
  },
  'a workspace': () => localSiteSession('https://acme.enterprise.vyn.test', 'mara@acme.test', services.password),
}

const serving = (session: DesktopSession): FilesService => {
  // `configure` has to come before the service is used, because its methods begin by asserting the
  // session with this client.
  const api = new ApiClient({ http: createHttp(), log: () => {}, clock: systemClock, vynApiUrl: () => vynApi })
  api.configure(session)
  return new FilesService(api)
}

/**
 * Makes a fresh directory on each call, so one test can hold several different files that share a
 * name. The directory goes when the test finishes.
 */
const put = (name: string, content: string | Uint8Array): string => {
  const home = mkdtempSync(join(tmpdir(), 'orvanta-files-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  writeFileSync(join(home, name), content)
  return join(home, name)
}
const names = (items: WorkspaceFileItem[]) => items.map(item => item.fileName)
const textOf = async (content: Promise<Uint8Array>) => new TextDecoder().decode(await content)

it.each(Object.entries(sessions))('files live on %s', async (_, signIn) => {
  const session = await signIn()
  const service = serving(session)
  const files = service.changing(session)
  const root = session.backend === 'vyn' ? '' : 'Home'
  const inRoot = (path: string) => (root ? `${root}/${path}` : path)
  const within = async (folder: string) => names((await files.list({ folder })).items)

  const { name: trip } = await files.createFolder({ name: 'Trip', parent: root })
  expect(trip).toBe(inRoot('Trip'))
  // An umlaut, spaces, a percent sign and a hash: characters that would come out wrong if the name
  // were put into an address without escaping.
  const note = { path: put('Übersicht 50% #1.txt', 'Guten Tag'), folder: trip, extract: false }
  const { items } = await service.upload(session, note)
  const [stored] = items
  if (!stored) throw new Error('nothing stored')
  // Nine is the byte count of "Guten Tag": five letters, a space and three letters.
  expect(stored).toMatchObject({ fileName: 'Übersicht 50% #1.txt', folder: trip, fileSize: 9, mimeType: 'text/plain' })
  expect(await textOf(service.download(session, stored))).toBe('Guten Tag')
  expect(await within(root)).toContain('Trip')

  // Renaming a file changes only its `fileName`; its record name stays, so `stored.name` remains
  // usable.
  const renamed = await files.rename({ name: stored.name, fileName: 'Plan.txt' })
  expect(renamed).toMatchObject({ name: stored.name, fileName: 'Plan.txt' })
  await files.rename({ name: trip, fileName: 'Travel' })
  // A folder, unlike a file, goes by its path, so after the rename it has to be addressed as
  // `Travel` and no longer by `trip`.
  await files.move({ names: [inRoot('Travel')], folder: inRoot('Contracts') })
  expect(await within(inRoot('Contracts/Travel'))).toEqual(['Plan.txt'])
  // Part of the name in lower case has to find `Plan.txt`, with no folder given and after the
  // folder around it has moved.
  const [found] = (await files.list({ search: 'plan.t' })).items
  expect(found).toMatchObject({ fileName: 'Plan.txt', folder: inRoot('Contracts/Travel') })

  // One entry to keep and two to skip: the second climbs out of the archive with `..`, the third
  // begins with a dot.
  const archive = zip([
    { path: 'in/one.txt', content: new Uint8Array([49]) },
    { path: '../two.txt', content: new Uint8Array([50]) },
    { path: '.three', content: new Uint8Array([51]) },
  ])
  // The upper-case extension must still count as an archive; otherwise `extract` would be ignored
  // and the file stored whole.
  const unpacked = await service.upload(session, { path: put('Photos.ZIP', archive), folder: root, extract: true })
  expect(names(unpacked.items)).toEqual(['one.txt'])
  expect(unpacked.skipped).toEqual([
    { path: '../two.txt', reason: 'unsafe_path' },
    { path: '.three', reason: 'hidden' },
  ])
  expect(await within(root)).not.toContain('Photos.ZIP')

  // Deleting the folder must take `Plan.txt` with it, yet leave its neighbours in `Contracts`
  // alone.
  await files.delete({ names: [inRoot('Contracts/Travel')] })
  expect((await files.list({ search: 'plan.t' })).items).toEqual([])
  expect(await within(inRoot('Contracts'))).toContain('Suppliers')
})

it('unpacks the archive that a workspace stores, and refuses a folder twice', async () => {
  const session = (await sessions['a workspace']?.()) as DesktopSession
  const files = serving(session).changing(session)
  const archive = (await files.list({})).items.find(item => item.fileName === 'Papers.zip')
  if (!archive) throw new Error('There is no archive')
  const { items, skipped } = await files.unzip(archive)
  expect(items.map(item => item.folder)).toContain('Home/Papers/Contracts/Suppliers')
  expect(skipped).toEqual([{ path: '.index', reason: 'hidden' }])
  // An archive already stored stays after unpacking, unlike one uploaded with `extract`.
  expect(names((await files.list({})).items)).toContain('Papers.zip')
  // Also once when that is repeated after a lost answer.
  services.switches.fault({ path: '/api/method/orvanta.desktop_files.unzip', drop: 'after' })
  await expect(files.unzip(archive)).rejects.toThrow('Orvanta could not load this data')
  await files.unzip(archive)
  // Three calls, two folders: the first made `Papers`, the second made `Papers (2)` but its answer
  // was lost, and the third must settle for that folder and not make `Papers (3)`.
  const unpacked = (await files.list({})).items.filter(item => item.isFolder && item.fileName.startsWith('Papers'))
  expect(names(unpacked)).toEqual(['Papers', 'Papers (2)'])
  // An empty parent stands for the root of the workspace, which the message calls Home.
  await expect(files.createFolder({ name: 'Papers', parent: '' })).rejects.toThrow('Papers already exists in Home')
  // Unless it was made by a try whose answer was lost.
  services.switches.fault({ path: '/api/method/orvanta.desktop_files.create_folder', drop: 'after' })
  const create = () => files.createFolder({ name: 'Leases', parent: '' })
  await expect(create()).rejects.toThrow('Orvanta could not load this data')
  expect((await create()).name).toBe('Home/Leases')
})

it('a workspace gets a file once, though the answer to the upload was lost', async () => {
  const session = (await sessions['a workspace']?.()) as DesktopSession
  const service = serving(session)
  const upload = (path: string) => service.upload(session, { path, folder: 'Home', extract: false })
  // The three contents, "first", "other" and "third", are all five bytes long, so neither name nor
  // size can tell the uploads apart.
  await upload(put('Offer.txt', 'first'))
  const second = put('Offer.txt', 'other')
  services.switches.fault({ path: '/api/method/orvanta.desktop_files.upload', drop: 'after' })
  await expect(upload(second)).rejects.toThrow('Orvanta could not load this data')
  // Another file of that name and size is another file.
  expect(names((await upload(put('Offer.txt', 'third'))).items)).toEqual(['Offer (3).txt'])
  // The lost upload had already taken `Offer (2).txt`, which is why the third file became number
  // 3. Repeating the second must return the stored copy, not make a fourth.
  expect(names((await upload(second)).items)).toEqual(['Offer (2).txt'])
})

// The number is how many folders exist after the retry. With 'after', an earlier full upload made
// one and the broken one made another, which the retry only reports: 2. With 'before', the broken
// one did nothing and the retry makes the first: 1.
it.each([
  ['after', 2],
  ['before', 1],
] as const)('a workspace unpacks an archive once, though its upload broke off %s the work', async (drop, folders) => {
  const session = (await sessions['a workspace']?.()) as DesktopSession
  const service = serving(session)
  // Each case gets its own folder, since the services are shared and the counts below must start
  // from nothing.
  const parent = (await service.changing(session).createFolder({ name: `Lost ${drop}`, parent: 'Home' })).name
  const path = put('Plans.zip', zip([{ path: 'one.txt', content: new Uint8Array([49]) }]))
  const upload = () => service.upload(session, { path, folder: parent, extract: true })
  const made = async () => names((await service.changing(session).list({ folder: parent })).items)
  // An identical upload that succeeded earlier must not be mistaken for the broken one when the
  // retry looks for its lost work.
  if (drop === 'after') await upload()
  services.switches.fault({ path: '/api/method/orvanta.desktop_files.upload', drop })
  await expect(upload()).rejects.toThrow('Orvanta could not load this data')
  expect((await upload()).items).toHaveLength(1)
  expect(await made()).toHaveLength(folders)
  // What is wanted once more is done once more.
  await upload()
  // The retry has settled the broken upload, so the same file sent again is a new wish and adds a
  // folder: 3 after 'after', 2 after 'before'.
  expect(await made()).toHaveLength(folders + 1)
})
