// The files of a workspace. Everybody who is signed in sees all of them.

import { found } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import {
  isFolder,
  isName,
  isProgram,
  MAXIMUM_FILE_SIZE,
  typeOf,
  type Unpacked,
  unpack,
} from '../../business/file-rules.ts'
import type { DriveEntry } from '../../business/records.ts'
import { zip } from '../../business/zip.ts'
import { SiteError, siteInvalid, siteNotFound } from '../../contract.ts'
import { type Args, type Call, method } from './common.ts'

/**
 * Each folder path starts with this name. The root has no entry of its own, which is why folder()
 * lets it through without a lookup.
 */
const ROOT = 'Home'
const LONGEST_KEY = 140
const ADDRESS = '/private/files/'

/**
 * The slash matters: "Home/Ab" starts with "Home/A" but does not lie in it.
 */
const isWithin = (path: string, folder: string): boolean => path === folder || path.startsWith(`${folder}/`)

/** An address may hold no character that ends a path. */
const addressOf = ({ key, name }: DriveEntry): string => `${ADDRESS}${key}-${name.replace(/[#?%\\]/g, '_')}`

/**
 * Folders get neither an address nor a type. The flag is 1 or 0, not a boolean.
 */
const view = (one: DriveEntry) => ({
  name: one.key,
  fileName: one.name,
  file_name: one.name,
  is_folder: one.isFolder ? 1 : 0,
  folder: one.folder,
  fileSize: one.content.byteLength,
  ...(one.isFolder ? {} : { fileUrl: addressOf(one), mimeType: one.type }),
  modified: one.modified,
})

const exists = (what: string, folder: string): SiteError =>
  new SiteError(409, 'DuplicateEntryError', `${what} already exists in ${folder}`)

/**
 * Keeps files and folders as one flat list in the book. The key of a folder is its full path, and
 * the folder field of an entry holds the key of its parent, so the tree exists in these strings
 * alone. The key of a file is a drawn number that stays the same when it moves. Methods that
 * change the tree must keep names unique within a folder and the paths of nested entries in step.
 */
class Drive {
  constructor(private readonly book: Book) {}

  /**
   * Read from the book each time, because remove puts a new array there and a kept reference would
   * go stale.
   */
  get entries(): DriveEntry[] {
    return this.book.drive
  }

  at(key: string): DriveEntry {
    const entry = this.entries.find(one => one.key === key)
    if (!entry) throw siteNotFound(`File ${key} does not exist`)
    return entry
  }

  /**
   * Returns the path it was given, so callers can check and use it in one expression.
   */
  folder(path: string): string {
    if (path !== ROOT && !this.entries.some(one => one.isFolder && one.key === path))
      throw siteNotFound(`Folder ${path} does not exist`)
    return path
  }

  /**
   * Files and folders share one set of names, so a folder cannot take the name of a file beside
   * it.
   */
  private taken(folder: string, name: string): boolean {
    return this.entries.some(one => one.folder === folder && one.name === name)
  }

  private add(entry: Omit<DriveEntry, 'modified'>): DriveEntry {
    const stored = { ...entry, modified: this.book.stamp() }
    this.entries.push(stored)
    return stored
  }

  /**
   * The parent must exist already; store builds longer paths from the top down for that reason.
   */
  makeFolder(parent: string, name: string): DriveEntry {
    if (!isName(name)) throw siteInvalid(`${name} is no name for a folder`)
    if (this.taken(this.folder(parent), name)) throw exists(name, parent)
    const key = `${parent}/${name}`
    // Measured on the whole path, so a short name can still be refused deep in the tree.
    if (key.length > LONGEST_KEY) throw siteInvalid(`The path of the folder ${name} is too long`)
    return this.add({ key, name, folder: parent, isFolder: true, type: '', content: new Uint8Array() })
  }

  /** A name that is taken gets a number. */
  freeName(folder: string, name: string): string {
    const dot = name.lastIndexOf('.')
    // A dot at the very start is no extension: ".env" becomes ".env (2)", while "plan.pdf" becomes
    // "plan (2).pdf".
    const end = dot > 0 ? dot : name.length
    let free = name
    // Counting starts at 2, as the entry that has the plain name is the first.
    for (let number = 2; this.taken(folder, free); number++)
      free = `${name.slice(0, end)} (${number})${name.slice(end)}`
    return free
  }

  put(folder: string, name: string, content: Uint8Array<ArrayBuffer>, type = typeOf(name)): DriveEntry {
    // The number 12 gives "f000000012". The key says nothing of the folder, so moving a file need
    // not change it.
    const key = `f${String(this.book.next('drive')).padStart(9, '0')}`
    return this.add({ key, name: this.freeName(this.folder(folder), name), folder, isFolder: false, type, content })
  }

  /** Moves or renames, with all that lies in it. */
  place(entry: DriveEntry, folder: string, name: string): void {
    if (!isName(name)) throw siteInvalid(`${name} is no name for a file`)
    // Nothing changes here, not even the modified time. Without this step the entry would collide
    // with itself in the check for taken names.
    if (folder === entry.folder && name === entry.name) return
    // Otherwise the folder would become its own ancestor and could no longer be reached from the
    // root.
    if (entry.isFolder && isWithin(folder, entry.key)) throw siteInvalid('A folder cannot be moved into itself')
    if (this.taken(this.folder(folder), name)) throw exists(name, folder)
    if (entry.isFolder) {
      const [from, to] = [entry.key, `${folder}/${name}`]
      // Finds entries at every depth, since it compares folder paths. The list is complete before
      // the first change, so rewriting paths cannot drop an entry from it.
      for (const one of this.entries.filter(each => isWithin(each.folder, from))) {
        // Moving "Home/A" to "Home/B/A" turns "Home/A/C" into "Home/B/A/C". The folder field comes
        // first, because the new key of a nested folder is built from it.
        one.folder = to + one.folder.slice(from.length)
        if (one.isFolder) one.key = `${one.folder}/${one.name}`
      }
      entry.key = to
    }
    // The stamp goes to the moved entry alone; what lies in it keeps its modified time.
    Object.assign(entry, { folder, name, modified: this.book.stamp() })
  }

  remove(entry: DriveEntry): void {
    // Drops a folder together with its contents at every depth. Removing an entry that has already
    // gone with its folder changes nothing.
    this.book.drive = this.entries.filter(one => one !== entry && !(entry.isFolder && isWithin(one.folder, entry.key)))
  }

  /** Into a new folder that bears the archive's name. */
  extract(archive: string, content: Uint8Array<ArrayBuffer>, parent: string) {
    const name = this.freeName(parent, archive.replace(/\.zip$/i, ''))
    // Unpacked before the folder is made, so an archive that cannot be read leaves no empty folder
    // behind.
    const unpacked = unpack(content, `${parent}/${name}`)
    if (!unpacked) throw siteInvalid('The archive could not be unpacked')
    this.makeFolder(parent, name)
    return { items: this.store(unpacked.files).map(view), skipped: unpacked.skipped }
  }

  /** Together with the folders that are missing. */
  store(files: Unpacked['files']): DriveEntry[] {
    return files.map(({ folder, name, content }) => {
      const names = folder.split('/')
      // For "Home/A/B" this looks at A in "Home", then at B in "Home/A". It starts at 2 because
      // the root needs no entry.
      for (let depth = 2; depth <= names.length; depth++) {
        const [parent, child = ''] = [names.slice(0, depth - 1).join('/'), names[depth - 1]]
        if (!this.taken(parent, child)) this.makeFolder(parent, child)
      }
      return this.put(folder, name, content)
    })
  }
}

const folderOf = (args: Args, name: string): string => {
  const folder = args.needed(name, 1024)
  // The path must be well formed and lie under the root; whether the folder exists is checked
  // later by the drive.
  if (!isFolder(folder) || !isWithin(folder, ROOT)) throw siteInvalid(`${name} is not a folder`)
  return folder
}

/**
 * Folders come first, then names in alphabetical order.
 */
const byName = (left: DriveEntry, right: DriveEntry): number =>
  Number(right.isFolder) - Number(left.isFolder) || left.name.localeCompare(right.name)

const list = (drive: Drive, { args }: Call) => {
  const folder = drive.folder(folderOf(args, 'folder'))
  const search = args.text('search')
  const page = args.number('page', 1)
  const size = args.number('page_size', 1, 100)
  args.end()
  // filter gives a new array, so sorting does not reorder the book's own list.
  const entries = drive.entries
    // A search goes through all folders, as at the POS service.
    .filter(one => (search === '' ? one.folder === folder : found(search, one.name)))
    .sort(byName)
  // "Home/A" gives the crumbs "Home" and "Home/A", labelled Home and A. Items are cut to the page,
  // so page 2 of size 20 holds entries 20 to 39, while total counts all matches.
  const names = folder.split('/')
  return {
    available: true,
    folder,
    breadcrumbs: names.map((label, index) => ({ name: names.slice(0, index + 1).join('/'), label })),
    items: entries.slice((page - 1) * size, page * size).map(view),
    total: entries.length,
  }
}

const search = (drive: Drive, { args }: Call) => {
  const text = args.needed('text')
  const kind = args.needed('kind')
  const limit = args.number('limit', 1, 50)
  args.end()
  // A kind other than "folder" means files.
  const entries = drive.entries.filter(one => one.isFolder === (kind === 'folder') && found(text, one.name))
  return { items: entries.sort(byName).slice(0, limit).map(view) }
}

const upload = (drive: Drive, { args, files }: Call) => {
  const folder = drive.folder(folderOf(args, 'folder'))
  const extract = args.flag('extract')
  const keep = args.flag('keep_archive')
  args.end()
  const [file] = files
  if (!file || files.length > 1 || file.field !== 'file') throw siteInvalid('One file is needed')
  const { name, content, type } = file
  // A bad name or a program is reported as skipped instead of failing the call, so the caller can
  // show the reason.
  if (!isName(name)) return { items: [], skipped: [{ path: name, reason: 'invalid_name' }] }
  if (isProgram(name)) return { items: [], skipped: [{ path: name, reason: 'blocked_extension' }] }
  if (content.byteLength === 0 || content.byteLength > MAXIMUM_FILE_SIZE) throw siteInvalid('The file has a wrong size')
  // The archive itself is stored unless it is to be unpacked and not kept. An empty type becomes
  // undefined, since the default in put, taken from the name, applies to undefined alone.
  const stored = extract && !keep ? [] : [view(drive.put(folder, name, content, type || undefined))]
  if (!extract) return { items: stored, skipped: [] }
  const { items, skipped } = drive.extract(name, content, folder)
  return { items: [...stored, ...items], skipped }
}

const unzip = (drive: Drive, { args }: Call) => {
  const entry = drive.at(args.needed('name'))
  // A missing flag means that the archive stays.
  const keep = !args.has('keep_archive') || args.flag('keep_archive')
  args.end()
  if (entry.isFolder) throw siteInvalid('A folder is no archive')
  const result = drive.extract(entry.name, entry.content, entry.folder)
  // Removed only after unpacking has worked, so a failure keeps the archive.
  if (!keep) drive.remove(entry)
  return result
}

/**
 * The keys become method names in fileMethods, where each is wrapped as a POST call.
 */
const writing: Record<string, (drive: Drive, call: Call) => unknown> = {
  upload,
  unzip,
  create_folder: (drive, { args }) => {
    const [name, parent] = [args.needed('name', 255), folderOf(args, 'parent')]
    args.end()
    return { item: view(drive.makeFolder(parent, name)) }
  },
  move: (drive, { args }) => {
    // All names are looked up before the first move, so an unknown one stops the call with nothing
    // changed.
    const entries = args.texts('names').map(name => drive.at(name))
    const folder = folderOf(args, 'folder')
    args.end()
    for (const entry of entries) drive.place(entry, folder, entry.name)
    return { items: entries.map(view) }
  },
  rename: (drive, { args }) => {
    const entry = drive.at(args.needed('name'))
    const name = args.needed('file_name', 255)
    args.end()
    drive.place(entry, entry.folder, name)
    return { item: view(entry) }
  },
  delete: (drive, { args }) => {
    const entries = args.texts('names').map(name => drive.at(name))
    args.end()
    for (const entry of entries) drive.remove(entry)
    // Counts the names that were asked for, not what lay in the folders.
    return { deleted: entries.length }
  },
}

/** What the first company keeps, and once more as an archive with something in it that is left out. */
const fill = (drive: Drive, { files, companies }: Book): void => {
  const documents = files.filter(one => one.companyId === companies[0]?.id)
  // Leaves out empty parts, so a document without a folder lands in "Home" and not in "Home/".
  const within = (folder: string, name = '') => [folder, name].filter(Boolean).join('/')
  const stored = drive.store(documents.map(one => ({ ...one, folder: within(ROOT, one.folder) })))
  // store answers in the order it was given, which lets the index pair each entry with its
  // document.
  stored.forEach((entry, index) => {
    // Replaces the stamp from storing: "2024-05-01T10:20:30.123Z" becomes "2024-05-01
    // 10:20:30.000000".
    entry.modified = `${documents[index]?.modified.slice(0, 19).replace('T', ' ')}.000000`
  })
  const entries = documents.map(({ folder, name, content }) => ({ path: within(folder, name), content }))
  drive.put(ROOT, 'Papers.zip', zip([...entries, { path: '.index', content: new Uint8Array(1) }]))
}

export const fileMethods = (book: Book) => {
  const drive = new Drive(book)
  // Runs on each call of fileMethods and would store the documents again under numbered names, so
  // call it once for a book.
  fill(drive, book)
  return {
    list: method(book, 'GET', call => list(drive, call)),
    search: method(book, 'GET', call => search(drive, call)),
    ...Object.fromEntries(
      Object.entries(writing).map(([name, run]) => [name, method(book, 'POST', call => run(drive, call))]),
    ),
  }
}

/** The file at an address of the site. */
export const fileAt = (book: Book, address: string) =>
  book.drive.find(one => !one.isFolder && addressOf(one) === address) ?? null
