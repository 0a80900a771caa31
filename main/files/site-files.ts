import { type Fields, fields } from '../../shared/checks.ts'
import {
  assertDesktopFilesRequest,
  desktopFilesPath,
  type FilesReading,
  type FilesWriting,
} from '../../shared/desktop-files.ts'
import { assertFileName, FILES_ROOT_FOLDER } from '../../shared/file-names.ts'
import { FILES_PAGE_SIZE, type WorkspaceFileItem } from '../../shared/workspace-files.ts'
import type { ApiClient } from '../gateway/index.ts'
import {
  normalizeEnterpriseItems,
  normalizeSkipped,
  readBreadcrumbs,
  readTotal,
  shortText,
  unavailableReason,
} from './site-items.ts'
import { type FileToStore, searchLimit, searchText, type WorkspaceFiles } from './workspace-files.ts'

/** The files of a Vyn Enterprise workspace. */
export class SiteFiles implements WorkspaceFiles {
  constructor(private readonly api: Pick<ApiClient, 'request' | 'uploadMultipart' | 'downloadFile'>) {}

  async list({ folder = '', search, page = 1, pageSize = FILES_PAGE_SIZE }: Parameters<WorkspaceFiles['list']>[0]) {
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

  async search({ text, kind, limit }: Parameters<WorkspaceFiles['search']>[0]) {
    const query = searchText(text)
    if (query === '') return []
    const answer = await this.read('search', { text: query, kind, limit: searchLimit(limit) })
    if (answer.available === false) throw new Error(unavailableReason(answer.reason))
    return normalizeEnterpriseItems(answer.items)
      .filter(item => item.isFolder === (kind === 'folder'))
      .slice(0, searchLimit(limit))
  }

  async createFolder({ name, parent }: Parameters<WorkspaceFiles['createFolder']>[0]) {
    assertFileName(name)
    const answer = await this.write('create_folder', { name, parent: parent || FILES_ROOT_FOLDER })
    const [item] = normalizeEnterpriseItems([answer.item ?? answer])
    if (!item?.isFolder) throw new Error('Your workspace did not return the new folder')
    return item
  }

  async store({ name, mimeType, content, folder, extract }: FileToStore) {
    const values = { folder: folder || FILES_ROOT_FOLDER, extract: extract ? 1 : 0, keep_archive: extract ? 0 : 1 }
    const path = desktopFilesPath('upload')
    const description = { ...values, files: [{ name, size: content.byteLength, mimeType }] }
    assertDesktopFilesRequest({ method: 'POST', path, body: description })
    const form = { folder: values.folder, extract: String(values.extract), keep_archive: String(values.keep_archive) }
    const answer = fields(await this.api.uploadMultipart(path, form, [{ field: 'file', name, mimeType, content }]))
    const items = normalizeEnterpriseItems(answer.items ?? [answer.item])
    const skipped = normalizeSkipped(answer.skipped)
    if (items.length === 0 && skipped.length === 0) throw new Error('Your workspace did not confirm the upload')
    return { items, skipped }
  }

  /** The archive stays beside what was in it. */
  async unzip({ name }: Parameters<WorkspaceFiles['unzip']>[0]) {
    const answer = await this.write('unzip', { name, keep_archive: 1 })
    return { items: normalizeEnterpriseItems(answer.items), skipped: normalizeSkipped(answer.skipped) }
  }

  async move({ names, folder }: Parameters<WorkspaceFiles['move']>[0]) {
    return normalizeEnterpriseItems((await this.write('move', { names, folder: folder || FILES_ROOT_FOLDER })).items)
  }

  async rename({ name, fileName }: Parameters<WorkspaceFiles['rename']>[0]) {
    assertFileName(fileName)
    const answer = await this.write('rename', { name, file_name: fileName })
    const [item] = normalizeEnterpriseItems(answer.item ? [answer.item] : answer.items)
    if (!item) throw new Error('Your workspace did not return the renamed file')
    return item
  }

  async delete({ names }: Parameters<WorkspaceFiles['delete']>[0]) {
    await this.write('delete', { names })
  }

  async download({ fileUrl }: WorkspaceFileItem) {
    if (!fileUrl) throw new Error('This file has no download location in your workspace')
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
