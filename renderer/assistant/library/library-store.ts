import { createStore } from 'zustand/vanilla'
import type { OrvantaBridge } from '../../../bridge/index.ts'
import type { VynAiChatSummary, VynAiProject, VynAiProjectFile } from '../../../shared/assistant/index.ts'
import type { Conversation } from '../engine/index.ts'

export type LibraryService = Pick<
  OrvantaBridge['vynAi'],
  | 'chats'
  | 'updateChat'
  | 'deleteChat'
  | 'projects'
  | 'createProject'
  | 'updateProject'
  | 'deleteProject'
  | 'projectFiles'
  | 'addProjectFile'
  | 'removeProjectFile'
>

/** The live chats are the conversation's: the library changes them there. */
export type LiveChats = Pick<
  Conversation,
  'get' | 'change' | 'changeChats' | 'keepChange' | 'refreshChats' | 'listProject' | 'startNewChat' | 'forgetChat'
>

export interface LibraryState {
  projects: readonly VynAiProject[]
  projectsLoading: boolean
  projectsError: string
  /** The section that lists them. */
  projectsOpen: boolean
  /** The projects whose chats are shown. */
  expandedProjects: ReadonlySet<number>
  /** Null until they have been read. */
  archived: readonly VynAiChatSummary[] | null
  archivedOpen: boolean
  archivedLoading: boolean
  archivedError: string
  /** By project, once they have been read. */
  files: ReadonlyMap<number, readonly VynAiProjectFile[]>
  filesLoading: boolean
  filesError: string
  /** Why a chat could not be renamed, moved or archived. */
  error: string
}

const emptyLibrary: LibraryState = {
  projects: [],
  projectsLoading: true,
  projectsError: '',
  projectsOpen: true,
  expandedProjects: new Set(),
  archived: null,
  archivedOpen: false,
  archivedLoading: false,
  archivedError: '',
  files: new Map(),
  filesLoading: false,
  filesError: '',
  error: '',
}

/** The list with the record in the place of the one with its id, or behind them all. */
export const withRecord = <T extends { id: unknown }>(list: readonly T[], record: T): T[] =>
  list.some(({ id }) => id === record.id)
    ? list.map(held => (held.id === record.id ? record : held))
    : [...list, record]

/** The state, and what both kinds of changes do to it. Once the page has gone nothing changes it any more. */
export class LibraryStore {
  isShown = false
  private readonly state = createStore<LibraryState>(() => emptyLibrary)

  constructor(readonly live: LiveChats) {}

  readonly get = (): LibraryState => this.state.getState()
  readonly subscribe = (listener: () => void): (() => void) => this.state.subscribe(listener)

  set(patch: Partial<LibraryState>): void {
    if (this.isShown) this.state.setState(patch)
  }

  findChat(id: number): VynAiChatSummary | undefined {
    const isIt = (chat: VynAiChatSummary) => chat.id === id
    return this.live.get().chats.find(isIt) ?? this.get().archived?.find(isIt)
  }

  /** Changes the chats wherever they are listed. */
  changeChats(change: (chats: readonly VynAiChatSummary[]) => readonly VynAiChatSummary[]): void {
    if (!this.isShown) return
    this.live.changeChats(change)
    const { archived } = this.get()
    if (archived) this.set({ archived: change(archived) })
  }

  expand(projectId: number): void {
    const { expandedProjects, projects } = this.get()
    this.set({ projectsOpen: true, expandedProjects: new Set(expandedProjects).add(projectId) })
    const shown = this.live.get().chats.filter(({ project_id }) => project_id === projectId).length
    const { chat_count = 0 } = projects.find(({ id }) => id === projectId) ?? {}
    if (!expandedProjects.has(projectId) && shown < chat_count) void this.live.listProject(projectId)
  }
}
