import { parse } from 'node:path'
import { type Fields, fields } from '../../shared/checks.ts'
import {
  assertDesktopFilesRequest,
  desktopFilesPath,
  type FilesReading,
  type FilesWriting,
} from '../../shared/desktop-files.ts'
import { errorText, failureKind, KnownFailure } from '../../shared/failures.ts'
import { assertFileName, FILES_ROOT_FOLDER } from '../../shared/file-names.ts'
import { FILES_PAGE_SIZE, type FilesUploadResult, type WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { sha256 } from '../core/index.ts'
import { type ApiClient, UnknownOutcomeError } from '../gateway/index.ts'
import { type BusinessFiles, type FileToStore, searchLimit, searchText } from './business-files.ts'
import {
  normalizeEnterpriseItems,
  normalizeSkipped,
  readBreadcrumbs,
  readTotal,
  shortText,
  unavailableReason,
} from './site-items.ts'

/** A folder's creation is refused in the site's own words alone. "Folder x does not exist" says the opposite. */
const isThereAlready = (failure: unknown): boolean =>
  failureKind(failure) === 'declined' &&
  /exist|duplicate|already/i.test(errorText(failure).replace(/(not|n['’]t) exist/gi, ''))

/** So many files of one name and size are compared. */
const MOST_ALIKE = 3

/** The files of a Vyn Enterprise workspace. */
export class SiteFiles implements BusinessFiles {
  constructor(private readonly api: Pick<ApiClient, 'request' | 'createOnce' | 'uploadMultipart' | 'downloadFile'>) {}

  async list({ folder = '', search, page = 1, pageSize = FILES_PAGE_SIZE }: Parameters<BusinessFiles['list']>[0]) {
    const asked = folder || FILES_ROOT_FOLDER
    const text = searchText(search)
    const answer = await this.read('list', {
      folder: asked,
      ...(text && { search: text }),
      page,
      page_size: Math.min(FILES_PAGE_SIZE, pageSize),
    })
    if (answer.available === false) {
      const unavailable = { reason: unavailableReason(answer.reason) }
      return { folder: asked, breadcrumbs: readBreadcrumbs(null, asked), items: [], total: 0, unavailable }
    }
    const items = normalizeEnterpriseItems(answer.items)
    return {
      folder: shortText(answer.folder) || asked,
      breadcrumbs: readBreadcrumbs(answer.breadcrumbs, asked),
      items,
      total: readTotal(answer.total, items.length),
    }
  }

  async search({ text, kind, limit }: Parameters<BusinessFiles['search']>[0]) {
    const query = searchText(text)
    if (query === '') return []
    const answer = await this.read('search', { text: query, kind, limit: searchLimit(limit) })
    if (answer.available === false) throw new Error(unavailableReason(answer.reason))
    return normalizeEnterpriseItems(answer.items)
      .filter(item => item.isFolder === (kind === 'folder'))
      .slice(0, searchLimit(limit))
  }

  async createFolder({ name, parent: given }: Parameters<BusinessFiles['createFolder']>[0]) {
    assertFileName(name)
    const parent = given || FILES_ROOT_FOLDER
    return this.api.createOnce(
      ['folder', parent, name],
      () => this.makeFolder(name, parent),
      async () => (await this.foldersOf(name, parent)).find(folder => folder.fileName === name) ?? null,
    )
  }

  private async makeFolder(name: string, parent: string): Promise<WorkspaceFileItem> {
    const answer = await this.write('create_folder', { name, parent }).catch(failure => {
      throw isThereAlready(failure) ? new KnownFailure('exists', errorText(failure), { cause: failure }) : failure
    })
    const [item] = normalizeEnterpriseItems([answer.item ?? answer])
    if (!item?.isFolder) throw new Error('Your workspace did not return the new folder')
    return item
  }

  async store(file: FileToStore): Promise<FilesUploadResult> {
    const { content, name, extract } = file
    const folder = file.folder || FILES_ROOT_FOLDER
    if (extract) {
      return this.unpackOnce(['extract', sha256(content)], { name, folder }, () => this.upload(file))
    }
    return this.api.createOnce(
      [folder, name, sha256(content)],
      () => this.upload(file),
      () => this.findStored(folder, name, content),
    )
  }

  /** What came out of an archive tells too little to be found again. Its new folder does. */
  private unpackOnce(
    what: readonly string[],
    { name, folder }: { name: string; folder: string },
    unpack: () => Promise<FilesUploadResult>,
  ): Promise<FilesUploadResult> {
    return this.api.createOnce(
      [...what, folder, name],
      unpack,
      async (before: readonly string[]) => {
        const made = (await this.foldersOf(parse(name).name, folder)).find(one => !before.includes(one.name))
        return made ? { items: [made], skipped: [] } : null
      },
      async () => (await this.foldersOf(parse(name).name, folder)).map(one => one.name),
    )
  }

  /** Those that may have got this name. The site numbers the one of an archive when it is taken. */
  private async foldersOf(name: string, parent: string): Promise<WorkspaceFileItem[]> {
    const { items } = await this.list({ folder: parent, search: name })
    return items.filter(item => item.isFolder && item.folder === parent && item.fileName.startsWith(name))
  }

  private async upload({ name, mimeType, content, folder, extract }: FileToStore): Promise<FilesUploadResult> {
    const values = { folder: folder || FILES_ROOT_FOLDER, extract: extract ? 1 : 0, keep_archive: extract ? 0 : 1 }
    const path = desktopFilesPath('upload')
    const description = { ...values, files: [{ name, size: content.byteLength, mimeType }] }
    assertDesktopFilesRequest({ method: 'POST', path, body: description })
    const form = { folder: values.folder, extract: String(values.extract), keep_archive: String(values.keep_archive) }
    const answer = fields(await this.api.uploadMultipart(path, form, [{ field: 'file', name, mimeType, content }]))
    const items = normalizeEnterpriseItems(answer.items ?? [answer.item])
    const skipped = normalizeSkipped(answer.skipped)
    if (items.length === 0 && skipped.length === 0)
      throw new UnknownOutcomeError('Your workspace did not confirm the upload')
    return { items, skipped }
  }

  /** The same bytes in the same folder. The site may have numbered the name, since another file had it. */
  private async findStored(folder: string, name: string, content: Uint8Array): Promise<FilesUploadResult | null> {
    const { name: stem, ext } = parse(name)
    const { items } = await this.list({ folder, search: stem })
    const alike = items.filter(
      ({ fileName, fileSize, fileUrl, ...item }) =>
        item.folder === folder &&
        fileName.startsWith(stem) &&
        fileName.endsWith(ext) &&
        fileSize === content.byteLength &&
        fileUrl,
    )
    for (const item of alike.slice(0, MOST_ALIKE))
      if (Buffer.from((await this.download(item)).content).equals(content)) return { items: [item], skipped: [] }
    return null
  }

  /** The archive stays beside what was in it. */
  async unzip({ name, fileName, folder }: Parameters<BusinessFiles['unzip']>[0]) {
    return this.unpackOnce(['unzip', name], { name: fileName, folder }, async () => {
      const answer = await this.write('unzip', { name, keep_archive: 1 })
      return { items: normalizeEnterpriseItems(answer.items), skipped: normalizeSkipped(answer.skipped) }
    })
  }

  async move({ names, folder }: Parameters<BusinessFiles['move']>[0]) {
    return normalizeEnterpriseItems((await this.write('move', { names, folder: folder || FILES_ROOT_FOLDER })).items)
  }

  async rename({ name, fileName }: Parameters<BusinessFiles['rename']>[0]) {
    assertFileName(fileName)
    const answer = await this.write('rename', { name, file_name: fileName })
    const [item] = normalizeEnterpriseItems(answer.item ? [answer.item] : answer.items)
    if (!item) throw new Error('Your workspace did not return the renamed file')
    return item
  }

  async delete({ names }: Parameters<BusinessFiles['delete']>[0]) {
    await this.write('delete', { names })
  }

  async download({ fileUrl }: WorkspaceFileItem) {
    if (!fileUrl) throw new KnownFailure('unsupported', 'This file has no download location in your workspace')
    return this.api.downloadFile(fileUrl)
  }

  private async read(endpoint: FilesReading, params: Fields): Promise<Fields> {
    return this.send({ method: 'GET', path: desktopFilesPath(endpoint), params })
  }

  private async write(endpoint: FilesWriting, body: Fields): Promise<Fields> {
    return this.send({ method: 'POST', path: desktopFilesPath(endpoint), body })
  }

  private async send(request: unknown): Promise<Fields> {
    assertDesktopFilesRequest(request)
    return fields(await this.api.request(request))
  }
}
