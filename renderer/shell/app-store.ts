import { create } from 'zustand'
import type { VynAiReference } from '../../shared/assistant/references.ts'
import type { RealtimeStatus } from '../../shared/realtime.ts'
import type { RendererSession } from '../../shared/session.ts'
import type { VynShift } from '../../shared/shifts.ts'
import { resolveWarehouseScope, warehouseScopeValue } from './business-locations.ts'
import { presetRange, type WorkspaceFilters } from './filters.ts'
import { isSameAccount, seesNoLess } from './same-account.ts'

/** What an ERPNext server has switched on for the account. */
export interface WorkspaceCapabilities {
  files: { enabled: boolean; reason?: string }
}

/** A save that was refused or failed after its page was left. */
export interface FailedSave {
  author: RendererSession
  message: string
}

export interface AppStoreState {
  /** The stored session has not been asked for yet. */
  booting: boolean
  session: RendererSession | null
  connection: RealtimeStatus
  filters: WorkspaceFilters
  /** The Vyn POS shifts that can be chosen as a filter. */
  shifts: VynShift[]
  sidebarCollapsed: boolean
  /** The assistant's tasks stand beside the conversation. */
  tasksBeside: boolean
  /** Counts for its session, and for renewals of it until they have an answer of their own. */
  workspaceCapabilities: {
    session: RendererSession | null
    capabilities: WorkspaceCapabilities | null
    failed: boolean
  }
  /** The frame tells their author of them. */
  failedSaves: readonly FailedSave[]
  /** What was written for the assistant and not saved. The last one of an owner and id counts. */
  unsavedTexts: readonly { owner: string; id: number | null; text: unknown }[]
  /** Open composers: each takes such a text back that is needed no more, and says whether it had it. */
  composers: readonly ((chatId: number, text: string) => boolean)[]
  /** The command palette has asked the assistant's page for a new chat. */
  pendingNewVynAiChat: boolean
  /** Files and folders for the assistant's page, and whose they are. */
  pendingReferences: { account: string; references: readonly VynAiReference[] } | null
}

interface AppStore extends AppStoreState {
  setBooting: (booting: boolean) => void
  /** Keeps of the filters what the new session still permits. */
  setSession: (session: RendererSession | null) => void
  setConnection: (connection: RealtimeStatus) => void
  /** A member that is named without a value is cleared; those not named stay. */
  setFilters: (patch: Partial<WorkspaceFilters>) => void
  setShifts: (shifts: VynShift[]) => void
  setWorkspaceCapabilities: (session: RendererSession, capabilities: WorkspaceCapabilities | null) => void
  toggleSidebar: () => void
  collapseSidebar: () => void
  tellFailedSave: (failure: FailedSave) => void
  forgetFailedSave: (failure: FailedSave) => void
}

const noShifts: VynShift[] = []
const noCapabilities = { session: null, capabilities: null, failed: false }

const patched = (filters: WorkspaceFilters, patch: Partial<WorkspaceFilters>) =>
  Object.fromEntries(
    Object.entries({ ...filters, ...patch }).filter(([, value]) => value !== undefined),
  ) as unknown as WorkspaceFilters

/** The filters as another session may keep them: the dates always, the rest only for the same account. */
const scopedFilters = (
  filters: WorkspaceFilters,
  held: RendererSession | null,
  next: RendererSession | null,
): WorkspaceFilters => {
  const { preset, from, to } = filters
  if (!held || !next || !isSameAccount(held, next)) return { preset, from, to }

  const readable = new Set(next.companies.map(({ name }) => name))
  const company = filters.company && readable.has(filters.company) ? filters.company : undefined
  const permitted = next.warehouses.filter(
    warehouse => readable.has(warehouse.company) && (!company || warehouse.company === company),
  )
  const location = resolveWarehouseScope(filters.warehouse, permitted, next.backend)
  const scope: Partial<WorkspaceFilters> = {
    company,
    warehouse: location && warehouseScopeValue(location, next.backend),
    customer: company === filters.company && next.permissions.includes('customers') ? filters.customer : undefined,
    shift: next.backend === 'vyn' ? filters.shift : undefined,
  }
  // What somebody is entering in the filter bar holds for these very filters.
  const isSame = Object.entries(scope).every(([name, value]) => filters[name as keyof WorkspaceFilters] === value)
  return isSame ? filters : patched(filters, scope)
}

/** Whoever has been signed out meanwhile is told after signing in again, and nobody else is. */
const toldTo = (session: RendererSession | null, failures: readonly FailedSave[]): readonly FailedSave[] =>
  session && failures.length > 0 ? failures.filter(({ author }) => isSameAccount(author, session)) : failures

/** What the screens share and no server holds. Every start begins anew. */
export const useAppStore = create<AppStore>(set => ({
  booting: true,
  session: null,
  connection: 'offline',
  filters: presetRange('this_month'),
  shifts: noShifts,
  sidebarCollapsed: true,
  tasksBeside: false,
  workspaceCapabilities: noCapabilities,
  failedSaves: [],
  unsavedTexts: [],
  composers: [],
  pendingNewVynAiChat: false,
  pendingReferences: null,

  setBooting: booting => set({ booting }),
  setSession: session =>
    set(state => ({
      session,
      filters: scopedFilters(state.filters, state.session, session),
      shifts: seesNoLess(state.session, session) ? state.shifts : noShifts,
      failedSaves: toldTo(session, state.failedSaves),
      ...(!session && { workspaceCapabilities: noCapabilities }),
    })),
  setConnection: connection => set({ connection }),
  setFilters: patch =>
    set(({ filters }) => {
      const changesCompany = 'company' in patch && patch.company !== filters.company
      // A customer of another company is no filter: it would leave nothing.
      return { filters: patched(filters, { ...(changesCompany && { customer: undefined }), ...patch }) }
    }),
  setShifts: shifts => set({ shifts }),
  setWorkspaceCapabilities: (session, capabilities) =>
    set({ workspaceCapabilities: { session, capabilities, failed: capabilities === null } }),
  toggleSidebar: () => set(({ sidebarCollapsed }) => ({ sidebarCollapsed: !sidebarCollapsed })),
  collapseSidebar: () => set({ sidebarCollapsed: true }),
  tellFailedSave: failure =>
    set(({ session, failedSaves }) => ({ failedSaves: toldTo(session, [...failedSaves, failure]) })),
  forgetFailedSave: failure => set(({ failedSaves }) => ({ failedSaves: failedSaves.filter(one => one !== failure) })),
}))
