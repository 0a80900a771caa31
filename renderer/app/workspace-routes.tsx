// Which page a path shows to the signed-in account.

import type { ReactElement } from 'react'
import { mayOpenAnyArea } from '../../shared/area-access.ts'
import type { ContactKind } from '../../shared/contact-access.ts'
import type { RendererSession } from '../../shared/session.ts'
import type { FilesAccess } from '../shell/index.ts'
import {
  chatOfPath,
  idOfSegment,
  lazyPage,
  matchReleaseContactComposerRoute,
  matchReleaseContactDetailRoute,
  matchReleaseDetailRoute,
  matchReleaseExpenseComposerRoute,
  matchReleaseProductComposerRoute,
  matchReleaseProjectTaskBoardRoute,
  matchReleaseSalesInvoiceComposerRoute,
  navigate,
  recordLists,
  releaseDetailAccess,
} from '../shell/index.ts'
import { type AssistantProps, chatPage, pageAt, type Workspace } from './page-table.tsx'
import { ReadOnlyRecordDetail } from './record-panel.ts'
import { rightsOf } from './rights.ts'
import { NoReleasedWorkspace } from './state-screens.tsx'

/**
 * All that a decision rests on. `onLogout` and `assistant` don't affect the choice of page here;
 * they are handed on.
 */
export interface WorkspaceRequest {
  path: string
  session: RendererSession
  filesAccess: FilesAccess
  onLogout: () => void
  assistant: AssistantProps
}

/**
 * `list` is missing for pages that aren't record details, and also when the account may not open
 * the list.
 */
type WorkspaceView =
  | { kind: 'redirect'; to: string }
  /** Without the frame. */
  | { kind: 'alone'; page: ReactElement }
  /** A record stands over its `list` in a drawer, or takes its place until it is closed. */
  | { kind: 'page'; page: ReactElement; list?: ReactElement; fullPage?: boolean }

/** False stands for a page that the account does not have. */
type Page = ReactElement | false

/**
 * A table entry either draws a page or leads elsewhere. An unknown path, an entry that leads
 * elsewhere and a page the account may not open all give false, so the caller can try the next
 * kind of page.
 */
const ownPage = (path: string, workspace: Workspace): Page => {
  const page = pageAt(path)
  return page !== undefined && 'draw' in page && page.opens(workspace) && page.draw(workspace)
}

/**
 * Rights are stored under the plural: `customer` reads `contacts.customers`.
 */
const kindAccess = ({ contacts }: Workspace, kind: ContactKind) => contacts[`${kind}s`]

/**
 * Made once at module level, like the other lazy pages here. Made while drawing, it would be a new
 * component type each time, and React would remount it and lose what was typed.
 */
const ContactComposer = lazyPage(async () => (await import('../records/index.ts')).ContactComposer)

const contactEditor = (path: string, workspace: Workspace): Page => {
  const route = matchReleaseContactComposerRoute(path)
  if (!route || !kindAccess(workspace, route.kind)) return false
  const { kind } = route
  // `can.contactsCreate` decides whether the editor opens at all; `workspace.contactsCreate` is
  // what the editor is told. Editing has the same pair.
  if (route.mode === 'create') {
    return (
      workspace.can.contactsCreate && (
        <ContactComposer key={`${kind}:new`} initialKind={kind} canCreate={workspace.contactsCreate} canEdit={false} />
      )
    )
  }
  // Null when the segment gives no usable id. The editor then gives false, and the path goes on to
  // the later steps.
  const id = idOfSegment(route.encodedId)
  return (
    workspace.can.contactsEdit &&
    id !== null && (
      <ContactComposer
        key={`${kind}:${id}`}
        initialKind={kind}
        contactId={id}
        canCreate={false}
        canEdit={workspace.contactsEdit}
      />
    )
  )
}

const SalesInvoiceComposer = lazyPage(async () => (await import('../invoices/index.ts')).SalesInvoiceComposer)

const salesInvoiceEditor = (path: string, { sales }: Workspace): Page => {
  const route = matchReleaseSalesInvoiceComposerRoute(path)
  if (!route || !sales) return false
  if (route.mode === 'edit') {
    const id = idOfSegment(route.encodedId)
    return id !== null && <SalesInvoiceComposer key={`edit:${id}`} invoiceId={id} />
  }
  // Unlike the invoice id above, a customer id that is absent or unusable doesn't refuse the page:
  // the composer opens without a customer.
  const customer = route.encodedCustomerId && idOfSegment(route.encodedCustomerId)
  // The keys differ, so going from `/sales/new` to `/sales/new/customer/C-1` changes `new` to
  // `new:C-1` and starts a fresh composer.
  return customer ? (
    <SalesInvoiceComposer key={`new:${customer}`} initialCustomerId={customer} />
  ) : (
    <SalesInvoiceComposer key="new" />
  )
}

const ProductComposer = lazyPage(async () => (await import('../records/index.ts')).ProductComposer)

const productEditor = (path: string, { inventory }: Workspace): Page => {
  const route = matchReleaseProductComposerRoute(path)
  if (!route || !inventory.directory) return false
  if (route.mode === 'create') return <ProductComposer key="new" />
  const id = idOfSegment(route.encodedId)
  return id !== null && <ProductComposer key={`edit:${id}`} productId={id} />
}

const ExpenseComposer = lazyPage(async () => (await import('../records/index.ts')).ExpenseComposer)

const expenseEditor = (path: string, { expenses, can }: Workspace): Page => {
  const route = matchReleaseExpenseComposerRoute(path)
  // Seeing expenses isn't enough; drafts are a right of their own. An account without it keeps the
  // list, but `/expenses/new` leads it elsewhere.
  if (!route || !expenses || !can.expensesDrafts) return false
  if (route.mode === 'create') return <ExpenseComposer key="new" />
  const id = idOfSegment(route.encodedId)
  return id !== null && <ExpenseComposer key={`edit:${id}`} expenseId={id} />
}

const ProjectTaskBoardPage = lazyPage(async () => (await import('../records/index.ts')).ProjectTaskBoardPage)

const taskBoard = (path: string, { projects, can }: Workspace): Page => {
  const route = matchReleaseProjectTaskBoardRoute(path)
  // Null both when the path doesn't match and when its id is unusable, so the one check below
  // covers both.
  const id = route && idOfSegment(route.encodedId)
  return projects && can.projectsTaskBoard && id !== null && <ProjectTaskBoardPage key={id} id={id} />
}

/**
 * Tried in this order until one gives a page. An editor must give false for paths that aren't its
 * own, or it would hide those after it.
 */
const editors = [contactEditor, salesInvoiceEditor, productEditor, expenseEditor, taskBoard]

/** A record's details: over its list, or as a page of their own. */
const withList = (workspace: Workspace, list: string, fullPage: boolean, page: ReactElement): WorkspaceView => ({
  kind: 'page',
  page,
  list: ownPage(list, workspace) || undefined,
  fullPage,
})

/**
 * Gives null and not false when it has nothing, because the caller chains the two detail functions
 * with `??`.
 */
const contactDetail = (path: string, workspace: Workspace): WorkspaceView | null => {
  const route = matchReleaseContactDetailRoute(path)
  const id = route && idOfSegment(route.encodedId)
  if (!route || id === null || !kindAccess(workspace, route.kind)) return null
  const { kind, fullPage = false } = route
  // Serves both as the list under the drawer and as the place that closing leads to:
  // `/contacts/customers` for a customer.
  const list = `/contacts/${kind}s`
  return withList(
    workspace,
    list,
    fullPage,
    <ReadOnlyRecordDetail
      key={`${kind}:${id}`}
      domain="contacts"
      contactKind={kind}
      id={id}
      fullPage={fullPage}
      onClose={() => navigate(list)}
    />,
  )
}

const recordDetail = (path: string, workspace: Workspace): WorkspaceView | null => {
  const route = matchReleaseDetailRoute(path)
  const id = route && idOfSegment(route.encodedId)
  // Access is asked of the session by domain here, not read from the workspace's rights as for
  // contacts.
  if (!route || id === null || !releaseDetailAccess(route.domain, workspace.session)) return null
  const { domain, fullPage } = route
  // The domain is part of the key below, so records of two domains with the same id don't share
  // one mounted detail.
  return withList(
    workspace,
    recordLists[domain],
    fullPage,
    <ReadOnlyRecordDetail
      key={`${domain}:${id}`}
      domain={domain}
      id={id}
      fullPage={fullPage}
      onClose={() => navigate(recordLists[domain])}
    />,
  )
}

/** The chat, the editor or the task board that a path names. */
const patternPage = (path: string, workspace: Workspace): Page => {
  const chatId = chatOfPath(path)
  // Ends the search even when the assistant isn't available: false then leads on to the details
  // and the fallback, without trying the editors.
  if (chatId !== null) return workspace.hinted && chatPage(workspace, chatId)
  for (const editor of editors) {
    const page = editor(path, workspace)
    if (page) return page
  }
  return false
}

/** Where a path without a page leads. */
const fallback = (path: string, workspace: Workspace): string | false =>
  (path.startsWith('/sales/') && workspace.sales && '/sales/invoices') ||
  (workspace.dashboard && '/') ||
  (workspace.contacts.directory && workspace.contactList) ||
  (workspace.inventory.directory && '/inventory/products') ||
  (workspace.projects && '/projects') ||
  (workspace.wallet && '/wallet') ||
  (workspace.settings && '/settings')

/**
 * Evaluated at every drawing, so that a change of path, session or access takes effect at once. Pages without a key
 * live on while a path gives them other props; those of one record are keyed by it.
 */
export const workspaceRoutes = (request: WorkspaceRequest): WorkspaceView => {
  const { path, session, filesAccess, assistant, onLogout } = request
  const { fullName } = session.user
  const workspace: Workspace = { ...rightsOf(session, filesAccess), session, assistant }

  const nativeApprovals = workspace.approvals
  // Either the assistant or one open area is enough to get into the frame.
  const released = workspace.hinted || mayOpenAnyArea(session)
  // Approvals are the exception: an account with nothing else may still open that one path. On
  // other paths it gets the lone screen, which is told about the approvals.
  if (!released && !(nativeApprovals && path === '/native-approvals')) {
    return {
      kind: 'alone',
      page: <NoReleasedWorkspace fullName={fullName} onLogout={onLogout} nativeApprovals={nativeApprovals} />,
    }
  }

  // Section paths such as `/sales` hold no page and are resolved first. If the account may not
  // open the section, the path runs on to the fallback.
  const section = pageAt(path)
  if (section && 'leadsTo' in section && section.opens(workspace)) {
    return { kind: 'redirect', to: section.leadsTo(workspace) }
  }

  // Fixed pages and editors come before record details, whose patterns are wider:
  // `/settings/connections` would otherwise open as a record with the id "connections".
  const page = ownPage(path, workspace) || patternPage(path, workspace)
  if (page) return { kind: 'page', page }

  const detail = contactDetail(path, workspace) ?? recordDetail(path, workspace)
  if (detail) return detail

  // Reached by unknown paths and by pages the account may not open alike, so both end in the same
  // place.
  const to = fallback(path, workspace)
  // Without a target, an account that has the assistant but no area to go to sees the empty
  // workspace, here inside the frame.
  return to
    ? { kind: 'redirect', to }
    : { kind: 'page', page: <NoReleasedWorkspace fullName={fullName} onLogout={onLogout} /> }
}
