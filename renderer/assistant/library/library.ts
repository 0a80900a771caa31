/*
 * Gathers what the page can do with chats and projects into one object over a shared store. An
 * action on a chat looks the chat up, changes the rows in view, asks the service, and then takes
 * over the answer or puts the earlier state back. Work on projects goes to a Projects object that
 * writes to the same store. Deletions, moves and archiving end by reading the lists again. The
 * store counts as shown from the call of start until the function it returned is called, and
 * outside that span the rereading is skipped.
 */
import { MAX_CHAT_TITLE_LENGTH, type VynAiChatPatch, type VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import type { ChangeChats } from '../engine/index.ts'
import { type LibraryService, LibraryStore, type LiveChats } from './library-store.ts'
import { Projects } from './projects.ts'

/**
 * Gives a function from list to list, so that one description of a change serves both the rows in
 * the store and the change handed to live. Rows with another id keep their identity, and an id
 * that is not in the list changes no row.
 */
const withPatch =
  (id: number, patch: Partial<VynAiChatSummary>): ChangeChats =>
  chats =>
    chats.map(chat => (chat.id === id ? { ...chat, ...patch } : chat))

const without =
  (id: number): ChangeChats =>
  chats =>
    chats.filter(chat => chat.id !== id)

/**
 * The id is taken out first, so the chat can't appear twice: putting chat 5 in front of chats 3
 * and 5 gives 5, 3.
 */
const withFirst =
  (chat: VynAiChatSummary): ChangeChats =>
  chats => [chat, ...without(chat.id)(chats)]

/**
 * What a user keeps of the assistant: chats, live and archived, and projects with their files. A change of a chat shows
 * at once and is taken back when the service refuses it.
 */
export const createLibrary = (service: LibraryService, live: LiveChats) => {
  const store = new LibraryStore(live)
  const projects = new Projects(store, service)

  // The number of the latest read of the archive. With reads 1 and 2 under way, the answer to 1 is
  // dropped whenever it comes, and the loading mark stays until 2 has answered.
  let archiveReads = 0
  /** Never fails: the rail shows what went wrong. */
  const loadArchived = async (force = false): Promise<void> => {
    // A list that is already there is enough unless the caller forces a new read.
    if (store.get().archived && !force) return
    const number = ++archiveReads
    store.set({ archivedLoading: true })
    // A failure is turned into a value without an archived key, so a list from an earlier read
    // stays in place beside the error. Without such a list the next call asks again.
    const read = await service.chats({ archived: true }).then(
      ({ chats }) => ({ archived: chats, archivedError: '' }),
      failure => ({ archivedError: messageOf(failure, 'Archived chats are unavailable right now.') }),
    )
    // An older one may arrive last, and would bring back what has left the archive since.
    if (number === archiveReads) store.set({ ...read, archivedLoading: false })
  }

  /** The lists that a change may have touched are read again. */
  const settle = (): void => {
    if (!store.isShown) return
    void live.refreshChats({ anew: true })
    // An archive that has not been read yet is left for its first opening.
    if (store.get().archived) void loadArchived(true)
    void projects.refresh()
  }

  const patchChat = (id: number, patch: Partial<VynAiChatSummary>): void => store.changeChats(withPatch(id, patch))

  /** Puts the chat in front of the live or the archived ones, and out of the others. */
  const place = (chat: VynAiChatSummary, isArchived: boolean): void => {
    const { archived } = store.get()
    if (!store.isShown) return
    live.changeChats(isArchived ? without(chat.id) : withFirst(chat))
    // An unread archive stays unset. A list holding just this chat would pass for the whole
    // archive and keep loadArchived from reading it.
    if (archived) store.set({ archived: (isArchived ? withFirst(chat) : without(chat.id))(archived) })
  }

  /** Answers whether the service has taken the change. */
  const save = async (
    patch: VynAiChatPatch & { chatId: number },
    change: ChangeChats,
    undo: () => void,
    fallback: string,
    take: (answer: VynAiChatSummary) => void,
  ): Promise<boolean> => {
    store.set({ error: '' })
    const end = live.keepChange(change)
    try {
      // The change is handed to live for the length of the request. As end runs in finally, it
      // comes before take on success and before undo on failure.
      const { chat } = await service.updateChat(patch).finally(end)
      take(chat)
      return true
    } catch (failure) {
      undo()
      store.set({ error: messageOf(failure, fallback) })
      return false
    }
  }

  // Either sign is enough: a row without a date still counts as archived when its id is in the
  // archive that was read.
  const isArchivedChat = ({ id, archived_at }: VynAiChatSummary): boolean =>
    archived_at !== null || (store.get().archived ?? []).some(chat => chat.id === id)

  return {
    get: store.get,
    subscribe: store.subscribe,
    start: () => {
      store.isShown = true
      void projects.refresh()
      return () => {
        store.isShown = false
      }
    },

    toggleProjects: () => store.set({ projectsOpen: !store.get().projectsOpen }),
    toggleProject: (id: number): void => {
      // A copy is changed, not the set in the state. The delete call also answers whether the id
      // was there, so it both tests for an open project and closes it.
      const expandedProjects = new Set(store.get().expandedProjects)
      if (expandedProjects.delete(id)) store.set({ expandedProjects })
      else store.expand(id)
    },
    expandProject: (id: number) => store.expand(id),
    toggleArchived: (): void => {
      const archivedOpen = !store.get().archivedOpen
      store.set({ archivedOpen })
      // Closing reads nothing, and opening again reuses the list that the first opening brought.
      if (archivedOpen) void loadArchived()
    },
    loadArchived,
    isArchivedChat,
    findChat: (id: number) => store.findChat(id),
    clearError: () => store.set({ error: '' }),

    renameChat: async (id: number, title: string): Promise<boolean> => {
      // Undefined means that the chat is not known here. That, a blank title, one over the limit
      // or an unchanged one ends the call with false, without a request or an error. With "Plan"
      // as the title, " Plan " is unchanged after trimming.
      const before = store.findChat(id)?.title
      const wanted = title.trim()
      if (before === undefined || wanted === '' || wanted.length > MAX_CHAT_TITLE_LENGTH || wanted === before)
        return false
      patchChat(id, { title: wanted })
      // Puts back the title alone, so what else has changed in the row meanwhile is kept.
      const undo = () => patchChat(id, { title: before })
      const change = withPatch(id, { title: wanted })
      return save({ chatId: id, title: wanted }, change, undo, 'That chat could not be renamed.', chat => {
        patchChat(id, { title: chat.title })
        if (store.isShown) void live.refreshChats({ anew: true })
      })
    },

    /** Null takes the chat out of its project. */
    moveChat: async (id: number, projectId: number | null): Promise<boolean> => {
      // Null is a real value here, a chat outside all projects, so only undefined ends the call as
      // unknown. Moving such a chat to null is no change and answers false.
      const before = store.findChat(id)?.project_id
      if (before === undefined || before === projectId) return false
      patchChat(id, { project_id: projectId })
      // The moved chat stays in view.
      if (projectId !== null) store.expand(projectId)
      const undo = () => patchChat(id, { project_id: before })
      const change = withPatch(id, { project_id: projectId })
      return save({ chatId: id, projectId }, change, undo, 'That chat could not be moved.', chat => {
        // When the answer names no project, the requested one stays: after a move to project 7 the
        // row still says 7.
        patchChat(id, { project_id: chat.project_id ?? projectId })
        settle()
      })
    },

    archiveChat: async (id: number, archived: boolean): Promise<boolean> => {
      const chat = store.findChat(id)
      if (!chat || isArchivedChat(chat) === archived) return false
      // The local clock gives a provisional date, which serves until the lists are read again.
      const moved = { ...chat, archived_at: archived ? new Date().toISOString() : null }
      // The open chat may still be working: its last row, which the conversation keeps, says where it belongs.
      patchChat(id, { archived_at: moved.archived_at })
      place(moved, archived)
      // Uses the row as it was before the change, with its old date. It returns to the front of
      // its list, not to its former position.
      const undo = () => place(chat, !archived)
      const fallback = `That chat could not be ${archived ? 'archived' : 'unarchived'}.`
      return save({ chatId: id, archived }, archived ? without(id) : withFirst(moved), undo, fallback, settle)
    },

    /** Fails with the sentence that the user reads. */
    deleteChat: async (id: number): Promise<void> => {
      const chat = store.findChat(id)
      if (!chat) return
      // Has to be asked before the row is taken out, because the answer may depend on its being in
      // the archived list.
      const wasArchived = isArchivedChat(chat)
      store.changeChats(without(id))
      store.set({ error: '' })
      const end = live.keepChange(without(id))
      try {
        await service.deleteChat({ chatId: id }).finally(end)
      } catch (failure) {
        // A list read during the request may have brought the chat back already, and then it keeps
        // its place there.
        if (!store.findChat(id)) place(chat, wasArchived)
        throw new Error(messageOf(failure, 'That chat could not be deleted.'))
      }
      // Waits for the service's answer, so a refused deletion leaves the open chat open.
      if (store.isShown && live.get().chatId === id) live.startNewChat({ projectId: null })
      live.forgetChat(id)
      settle()
    },

    refreshProjects: () => projects.refresh(),
    createProject: projects.create.bind(projects),
    updateProject: projects.update.bind(projects),
    // A refused deletion rejects before settle, so the lists are read again only after a
    // successful one.
    deleteProject: async (id: number): Promise<void> => {
      await projects.delete(id)
      settle()
    },
    loadProjectFiles: (id: number) => projects.loadFiles(id),
    addProjectFile: (id: number, attachmentId: string) => projects.addFile(id, attachmentId),
    removeProjectFile: (id: number, fileId: string) => projects.removeFile(id, fileId),
  }
}

/**
 * Derived from the returned object, so an action added there is part of the type at once.
 */
export type Library = ReturnType<typeof createLibrary>
