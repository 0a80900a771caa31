// A day's work with files, on both back ends: real folders go up and real files come back.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { zip } from '../local-services/business/zip.ts'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, field, shows } from './page-steps.ts'

const services = await serve({ today: '2026-03-31' })
/**
 * Each test gets a folder of its own, which is removed when it ends. The helpers read this
 * variable when they are called, so they work only inside a test.
 */
let home: string
beforeEach(() => {
  services.switches.reset()
  home = mkdtempSync(join(tmpdir(), 'orvanta-files-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
})

/**
 * The '..' takes off the last part, so for Trip/photos/one.jpg the folder Trip/photos is made
 * first. The full path comes back, ready to be dropped or chosen.
 */
const put = (path: string, content: string | Uint8Array): string => {
  mkdirSync(join(home, path, '..'), { recursive: true })
  writeFileSync(join(home, path), content)
  return join(home, path)
}
const row = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"][role="row"])`)
/**
 * Unlike row, this doesn't wait: it tells which rows are drawn at this moment. That is what gone
 * needs, as it asks again until the name is missing.
 */
const rows = (page: Page) => page.$$eval('[role=row][aria-label]', found => found.map(one => one.ariaLabel))
const gone = (page: Page, name: string) => until(`the end of ${name}`, async () => !(await rows(page)).includes(name))

const openFiles = async (workspace?: string): Promise<Application> => {
  const application = await launchSignedIn(services, { workspace })
  const { page } = application
  await page.locator('nav a[aria-label="Files"]').click()
  // Contracts is expected on both back ends, and its row shows that the list has arrived.
  await row(page, 'Folder Contracts').wait()
  return application
}

/** As from the system's file manager. */
const drop = async (page: Page, ...files: string[]) => {
  const [x, y] = [700, 400]
  const data = { items: [], files, dragOperationsMask: 1 }
  const devtools = await page.createCDPSession()
  // The order matters: a browser delivers a drop only where the page has accepted the drag before
  // it. The point has to lie over the list of files.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devtools.send('Input.dispatchDragEvent', { type, x, y, data })
  await devtools.detach()
}

const centre = async (page: Page, name: string): Promise<{ x: number; y: number }> => {
  const found = await (await row(page, name).waitHandle()).boundingBox()
  if (!found) throw new Error(`${name} isn't in view`)
  // Only the height is halved; across, the point lies 200 pixels from the left edge. A row at 250,
  // 300 that is 40 high gives 450, 320.
  return { x: found.x + 200, y: found.y + found.height / 2 }
}
const dragRow = async (page: Page, name: string, target: string) => {
  // Both places are measured before the button goes down, so the rows mustn't shift in between.
  // The eight steps give the page moves to recognise as a drag, where a single jump might not do.
  const [from, to] = [await centre(page, name), await centre(page, target)]
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(to.x, to.y, { steps: 8 })
  await page.mouse.up()
}

it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('browses, uploads, changes, reads and deletes files at %s', async (_, workspace) => {
  const application = await openFiles(workspace)
  const { page, system, log } = application

  put('Trip/plan.txt', 'By train')
  put('Trip/photos/one.jpg', 'one')
  put('Trip/run.sh', 'no')
  system.script.openFiles = [join(home, 'Trip')]
  await button(page, 'Upload folder').click()
  // Of the three files, run.sh is refused. It counts as skipped and not among the 2 files.
  await shows(page, '2 files · 2 uploaded · 1 skipped')
  await button(page, 'Close upload progress').click()

  await button(page, 'Trip').click()
  await row(page, 'Folder photos').wait()
  // The two files come from different folders on disk, but both land directly in Trip, the folder
  // that is open.
  await drop(page, put('Tickets/there.pdf', 'there'), put('back.txt', 'back'))
  await shows(page, '2 files · 2 uploaded')
  await row(page, 'File there.pdf').wait()

  await dragRow(page, 'File back.txt', 'Folder photos')
  await gone(page, 'File back.txt')
  // Renaming comes after the move, so that both files must be found under the new name.
  await button(page, 'Rename photos').click()
  await field(page, 'New name').fill('pictures')
  await button(page, 'Rename').click()
  await row(page, 'Folder pictures').wait()
  await button(page, 'pictures').click()
  await row(page, 'File back.txt').wait()
  await row(page, 'File one.jpg').wait()

  system.script.saveFile = join(home, 'saved.txt')
  await button(page, 'Download back.txt').click()
  // The call alone doesn't prove that the file has been written. Until it can be read, readSaved
  // gives an empty text instead of throwing, and the polling goes on.
  await until('the saved file', () => system.calls.saveFile.length > 0 && readSaved() === 'back')
  await button(page, 'Open back.txt').click()
  const copy = await until('the opened copy', () => system.calls.openPath[0])
  expect(readFileSync(copy, 'utf8')).toBe('back')
  // This removes the folder around the copy, and so relies on the application giving each copy a
  // folder to itself.
  rmSync(join(copy, '..'), { recursive: true })

  // The open folder is pictures, while plan.txt lies above it in Trip: the search reaches beyond
  // the open folder, and part of a name is enough.
  await field(page, 'Search files').fill('plan.t')
  await row(page, 'File plan.txt').wait()
  await button(page, 'Delete plan.txt').click()
  await button(page, 'Delete').click()
  await shows(page, 'Nothing matches')

  // The way back to the top is called Home in a workspace and Files at the POS.
  const root = workspace ? 'Home' : 'Files'
  await field(page, 'Search files').fill('')
  await button(page, root).click()
  await button(page, 'Delete Trip').click()
  await button(page, 'Delete').click()
  await gone(page, 'Folder Trip')
  expect(log.filter(record => record.level === 'error')).toEqual([])
})

const readSaved = () => {
  try {
    return readFileSync(join(home, 'saved.txt'), 'utf8')
  } catch {
    return ''
  }
}

it('unpacks an archive as it is uploaded, and one that the workspace stores', async () => {
  const { page, system } = await openFiles('acme')
  const one = { path: 'in/one.txt', content: new Uint8Array([49]) }
  // The second entry starts with a dot and is left out, which gives one file extracted and one
  // skipped.
  system.script.openFiles = [put('Letters.zip', zip([one, { path: '.two', content: one.content }]))]
  await page.locator('::-p-aria([name="Extract after upload"][role="checkbox"])').click()
  await button(page, 'Upload files').click()
  await shows(page, '1 file extracted; 1 skipped: .two')
  // The contents land in a folder named after the archive, and keep their own folders below it.
  await button(page, 'Letters').click()
  await button(page, 'in').click()
  await row(page, 'File one.txt').wait()
  await button(page, 'Home').click()
  await button(page, 'Extract Papers.zip').click()
  await shows(page, '4 files extracted; 1 skipped: .index')
  await row(page, 'Folder Papers').wait()
})

it('goes on with an upload while the session is renewed', async () => {
  // It is renewed after half of its life.
  services.switches.setLifetimes({ workspaceDevice: 8 })
  // Signing in comes after the short lifetime has been set, so that this session gets it. Half of
  // 8 is 4, and the delayed upload has to last longer than that.
  const { page, system, log } = await openFiles('acme')
  for (let index = 0; index < 30; index++) put(`Many/${index}.txt`, `${index}`)
  system.script.openFiles = [join(home, 'Many')]
  services.switches.fault({ path: 'orvanta.desktop_files.upload', delay: 750, times: 30 })
  await button(page, 'Upload folder').click()
  await shows(page, '30 files in 2 batches')
  const renewals = () => log.filter(({ message }) => message === 'Orvanta session renewed').length
  // The session may have been renewed before the upload was under way. Only a renewal beyond this
  // count proves that one happened during it.
  const before = renewals()
  await until('a renewal', () => renewals() > before)
  await shows(page, '30 uploaded')
})
