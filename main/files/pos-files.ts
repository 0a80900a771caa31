import { assertFileName, assertFolderPath, isWithinFolder, joinFolder, splitFolder } from '../../shared/file-names.ts'
import { folderCrumbs, type WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { type ApiClient, isVynDocumentId } from '../gateway/index.ts'
import { type BusinessFiles, type FileToStore, searchLimit, searchText } from './business-files.ts'

type Documents = ReturnType<ApiClient['vynDocuments']>

const vynFolderItem = (path: string, count: number): WorkspaceFileItem => {
  const { parent, name } = splitFolder(path)
  return { name: path, fileName: name, isFolder: true, folder: parent, fileSize: count, modified: null }
}

/** The documents of a Vyn POS business. A folder is only a text on each of them, so it is built, moved and deleted so. */
export class PosFiles implements BusinessFiles {
  /**
   * `documents` gives the library for one operation, and fails once the session has changed. `unfinished` keeps, from one
   * to the next, the documents of folders that were moved in part.
   */
  constructor(
    private readonly documents: () => Documents,
    private readonly unfinished = new Set<string>(),
  ) {}

  async list({ folder = '', search }: Parameters<BusinessFiles['list']>[0]) {
    assertFolderPath(folder, 'relative')
    const query = searchText(search)
    const items = await (query === '' ? this.itemsIn(folder) : this.itemsFound(query))
    return { folder, breadcrumbs: [{ name: '', label: 'Files' }, ...folderCrumbs(folder)], items, total: items.length }
  }

  async search({ text, kind, limit }: Parameters<BusinessFiles['search']>[0]) {
    const query = searchText(text)
    if (query === '') return []
    const found = kind === 'folder' ? this.foldersFound(query) : this.documents().documents({ q: query })
    return (await found).slice(0, searchLimit(limit))
  }

  /** The folder exists once something is put into it; until then only the caller knows it. */
  async createFolder({ name, parent }: Parameters<BusinessFiles['createFolder']>[0]) {
    assertFileName(name)
    assertFolderPath(parent, 'relative')
    const path = joinFolder(parent, name)
    assertFolderPath(path, 'relative')
    return vynFolderItem(path, 0)
  }

  async store(file: FileToStore) {
    return this.documents().uploadDocument(file)
  }

  async unzip(): Promise<never> {
    throw new Error(
      'Extracting a stored archive is not available for Vyn POS documents yet. ' +
        'Upload the zip again with "Extract after upload" ticked.',
    )
  }

  async move({ names, folder }: Parameters<BusinessFiles['move']>[0]) {
    assertFolderPath(folder, 'relative')
    const moved: WorkspaceFileItem[] = []
    for (const name of names) {
      if (isVynDocumentId(name)) {
        moved.push(await this.documents().updateDocument(name, { folder }))
        continue
      }
      assertFolderPath(name, 'relative')
      if (name === '' || isWithinFolder(folder, name)) throw new Error('A folder cannot be moved into itself.')
      moved.push(...(await this.reroot(name, joinFolder(folder, splitFolder(name).name))))
    }
    return moved
  }

  async rename({ name, fileName }: Parameters<BusinessFiles['rename']>[0]) {
    assertFileName(fileName)
    if (isVynDocumentId(name)) return this.documents().updateDocument(name, { name: fileName })
    assertFolderPath(name, 'relative')
    if (name === '') throw new Error('That rename is invalid.')
    const path = joinFolder(splitFolder(name).parent, fileName)
    return vynFolderItem(path, (await this.reroot(name, path)).length)
  }

  async delete({ names }: Parameters<BusinessFiles['delete']>[0]) {
    for (const name of names) {
      if (isVynDocumentId(name)) {
        await this.documents().deleteDocument(name)
        continue
      }
      assertFolderPath(name, 'relative')
      if (name === '') throw new Error('The root folder cannot be deleted.')
      for (const document of await this.documentsUnder(name)) await this.documents().deleteDocument(document.name)
    }
  }

  async download({ name }: WorkspaceFileItem) {
    return this.documents().downloadDocument(name)
  }

  private async documentsUnder(folder: string): Promise<WorkspaceFileItem[]> {
    return (await this.documents().documents({})).filter(document => isWithinFolder(document.folder, folder))
  }

  /** Gives every document at or below a folder its place below another path. */
  private async reroot(folder: string, path: string): Promise<WorkspaceFileItem[]> {
    const documents = await this.documents().documents({})
    const moveOf = ({ name }: WorkspaceFileItem) => JSON.stringify([folder, path, name])
    // Nobody could take two folders apart again. But what an earlier try has moved there belongs to this one.
    const isTaken =
      path !== folder &&
      documents.some(document => isWithinFolder(document.folder, path) && !this.unfinished.has(moveOf(document)))
    if (isTaken) throw new Error(`There is already a folder “${splitFolder(path).name}” in that place.`)
    const inside = documents.filter(document => isWithinFolder(document.folder, folder))
    const changes = inside.map(document => ({
      id: document.name,
      folder: path + document.folder.slice(folder.length),
    }))
    // A path that grows too long further down must not leave half of the folder behind.
    for (const one of [{ folder: path }, ...changes]) assertFolderPath(one.folder, 'relative')
    for (const document of inside) this.unfinished.add(moveOf(document))
    const changed: WorkspaceFileItem[] = []
    for (const one of changes) changed.push(await this.documents().updateDocument(one.id, { folder: one.folder }))
    for (const document of documents) this.unfinished.delete(moveOf(document))
    return changed
  }

  private async foldersFound(query: string): Promise<WorkspaceFileItem[]> {
    const wanted = query.toLowerCase()
    return (await this.documents().documentFolders())
      .filter(({ path }) => path.toLowerCase().includes(wanted))
      .map(({ path, count }) => vynFolderItem(path, count))
  }

  private async itemsFound(query: string): Promise<WorkspaceFileItem[]> {
    const documents = await this.documents().documents({ q: query })
    return [...(await this.foldersFound(query)), ...documents]
  }

  /** The folders right below this one, each with the number of all documents in it, and the documents in it itself. */
  private async itemsIn(folder: string): Promise<WorkspaceFileItem[]> {
    const [documents, folders] = await Promise.all([
      this.documents().documents({ folder }),
      this.documents().documentFolders(),
    ])
    const start = folder === '' ? '' : `${folder}/`
    const counts = new Map<string, number>()
    for (const { path, count } of folders) {
      if (path === folder || !path.startsWith(start)) continue
      const [name = ''] = path.slice(start.length).split('/', 1)
      counts.set(start + name, (counts.get(start + name) ?? 0) + count)
    }
    const children = [...counts].sort(([left], [right]) => left.localeCompare(right))
    return [
      ...children.map(([path, count]) => vynFolderItem(path, count)),
      ...documents.filter(document => document.folder === folder),
    ]
  }
}
