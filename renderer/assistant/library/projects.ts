/*
 * Reads projects and their files into the library's store and carries out changes to them. A
 * counter ties reading and changing together: a successful change raises it, and a read that finds
 * it raised starts over while the library is shown. Edits to a project and the removal of a file
 * show before the service answers, whereas creating, deleting and adding a file wait for the
 * answer.
 */
import type { VynAiProject, VynAiProjectInput } from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import { type LibraryService, type LibraryStore, withRecord } from './library-store.ts'

/** Projects and their files. What fails does so with the sentence that the user reads, unless it says otherwise. */
export class Projects {
  /** How many changes the service has taken: a list from before one would show it undone. */
  private changes = 0

  constructor(
    private readonly store: LibraryStore,
    private readonly service: LibraryService,
  ) {}

  /** Never fails: the rail shows what went wrong. */
  async refresh(): Promise<void> {
    const { changes } = this
    const read = await this.service.projects().then(
      ({ projects }) => ({ projects, projectsError: '' }),
      failure => ({ projectsError: messageOf(failure, 'Projects are unavailable right now.') }),
    )
    // If the counter was 4 at the request and is 5 now, the answer may predate the change and is
    // thrown away, even when it is a failure. Once the library is no longer shown, there is no
    // further attempt.
    if (this.changes !== changes && this.store.isShown) return this.refresh()
    this.store.set({ ...read, projectsLoading: false })
    const { projectPageId } = this.store.live.get()
    // After a failed read this looks at the projects from before, so an error alone doesn't close
    // the page of a project that is still listed.
    const isGone = projectPageId !== null && !this.store.get().projects.some(({ id }) => id === projectPageId)
    if (isGone && this.store.isShown) this.store.live.change({ projectPageId: null })
  }

  async create(input: VynAiProjectInput): Promise<VynAiProject> {
    // Not caught here: the caller gets the service's own failure and has to word it.
    const { project } = await this.service.createProject(input)
    this.changes++
    this.store.set({ projects: withRecord(this.store.get().projects, project) })
    this.store.expand(project.id)
    return project
  }

  async update(id: number, patch: Partial<VynAiProjectInput>): Promise<VynAiProject> {
    const before = this.store.get().projects.find(project => project.id === id)
    if (!before) throw new Error('That project is not available.')
    // Shows the edit before the request. The service's row replaces it on success, and the row
    // held in before does on failure.
    this.patch(id, () => patch)
    try {
      const { project } = await this.service.updateProject({ projectId: id, ...patch })
      this.changes++
      this.patch(id, () => project)
      return project
    } catch (failure) {
      this.patch(id, () => before)
      throw new Error(messageOf(failure, 'That project could not be saved.'))
    }
  }

  /** Its chats stay, outside all projects. */
  async delete(id: number): Promise<void> {
    await this.service.deleteProject({ projectId: id }).catch(failure => {
      throw new Error(messageOf(failure, 'That project could not be deleted.'))
    })
    this.changes++
    // The change is counted even when the library is no longer shown, but the clearing up below is
    // left out.
    if (!this.store.isShown) return
    const { projects, expandedProjects, files } = this.store.get()
    this.store.set({
      projects: projects.filter(project => project.id !== id),
      expandedProjects: new Set([...expandedProjects].filter(expanded => expanded !== id)),
      files: new Map([...files].filter(([projectId]) => projectId !== id)),
    })
    // The rows of its chats would otherwise go on pointing at a project that is gone.
    this.store.changeChats(chats => chats.map(chat => (chat.project_id === id ? { ...chat, project_id: null } : chat)))
    // The open project page and the draft can each point to this project, so they are checked
    // separately.
    const { projectPageId, draftProjectId } = this.store.live.get()
    if (projectPageId === id) this.store.live.change({ projectPageId: null })
    if (draftProjectId === id) this.store.live.change({ draftProjectId: null })
  }

  /** Never fails: the project's page shows what went wrong. */
  async loadFiles(id: number): Promise<void> {
    const { changes } = this
    this.store.set({ filesLoading: true, filesError: '' })
    try {
      const { files } = await this.service.projectFiles({ projectId: id })
      // The counter is shared by all projects, so a change to another one also leads to a second
      // read. That second run clears the loading mark itself.
      if (this.changes !== changes && this.store.isShown) return this.loadFiles(id)
      this.setFiles(id, files)
    } catch (failure) {
      this.store.set({ filesError: messageOf(failure, 'Project files are unavailable right now.') })
    }
    this.store.set({ filesLoading: false })
  }

  async addFile(id: number, attachmentId: string): Promise<void> {
    const { file } = await this.service.addProjectFile({ projectId: id, attachmentId }).catch(failure => {
      throw new Error(messageOf(failure, 'That file could not be added to the project.'))
    })
    this.changes++
    this.setFiles(id, withRecord(this.filesOf(id), file))
    // Counted up from the current row, say from 3 to 4, without reading the projects again.
    this.patch(id, ({ file_count }) => ({ file_count: file_count + 1 }))
  }

  async removeFile(id: number, fileId: string): Promise<void> {
    // Remembered so that a refusal can put it back. When the file is not in the list held here,
    // takeOut does nothing, so an unread list is not replaced by an empty one.
    const removed = this.filesOf(id).find(file => file.id === fileId)
    const takeOut = () => {
      const others = this.filesOf(id).filter(file => file.id !== fileId)
      if (removed) this.setFiles(id, others)
    }
    takeOut()
    try {
      await this.service.removeProjectFile({ projectId: id, attachmentId: fileId })
    } catch (failure) {
      if (removed) this.setFiles(id, withRecord(this.filesOf(id), removed))
      throw new Error(messageOf(failure, 'That file could not be removed.'))
    }
    this.changes++
    // A list that was read meanwhile may have brought it back.
    takeOut()
    // The count stops at 0, even if the row already said 0.
    this.patch(id, ({ file_count }) => ({ file_count: Math.max(0, file_count - 1) }))
  }

  /**
   * An unread list and a project without files look the same here: both give an empty array.
   */
  private filesOf(id: number) {
    return this.store.get().files.get(id) ?? []
  }

  private setFiles(id: number, files: ReturnType<typeof this.filesOf>): void {
    // A new Map with the other projects' entries replaces the old one, so a comparison by identity
    // notices the change.
    this.store.set({ files: new Map(this.store.get().files).set(id, files) })
  }

  /**
   * The change is worked out from the row as it is now, which lets the file counts build on each
   * other. An unknown id alters no row.
   */
  private patch(id: number, change: (project: VynAiProject) => Partial<VynAiProject>): void {
    const { projects } = this.store.get()
    this.store.set({ projects: projects.map(one => (one.id === id ? { ...one, ...change(one) } : one)) })
  }
}
