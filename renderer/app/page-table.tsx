// Every page with a path of its own: who has it, its component and what that is given, its heading and its place in the
// sidebar. Records and their editors, whose paths name an id, are found by workspace-routes.tsx.

import {
  Boxes,
  ChartColumn,
  Contact,
  Folder,
  FolderKanban,
  LayoutGrid,
  type LucideIcon,
  Mail,
  Receipt,
  ReceiptText,
  ShoppingBag,
  ShoppingCart,
  SlidersHorizontal,
  Wallet,
  Zap,
} from 'lucide-react'
import type { ComponentProps, ComponentType, ReactElement } from 'react'
import type { RendererSession } from '../../shared/session.ts'
import { BackgroundAiSettingsPage } from '../background/index.ts'
import { PageLoader } from '../kit/index.ts'
import { lazyPage, type recordLists, rememberedVynAiChat, vynAiAccountScope } from '../shell/index.ts'
import type { PathScope } from './frame/nav-link.tsx'
import { listPage } from './record-panel.ts'
import type { Rights } from './rights.ts'

/**
 * Named through a dynamic import, so this table, and the props type taken from it below, adds no
 * static import of the assistant's module.
 */
const VynAiPage = lazyPage(async () => (await import('../assistant/index.ts')).VynAiPage)

/** What the assistant's page is given besides the chat that its path names. */
export type AssistantProps = Omit<ComponentProps<typeof VynAiPage>, 'initialChatId'>

/** What a page is drawn with. */
export interface Workspace extends Rights {
  /**
   * chatPage takes the account's key from it, and '/vyn-ai' the chat to reopen.
   */
  session: RendererSession
  assistant: AssistantProps
}

/**
 * What navigationEntries reads to build one line of the sidebar. It strips offered and may replace
 * match; the other fields go on as they are.
 */
interface SidebarEntry {
  label: string
  icon: LucideIcon
  /** Marks the entry for the very path alone. */
  end?: true
  /** Marks it for these paths instead of the page's own. */
  match?: string
  /**
   * Sales names '/sales/reports' here because the Reports entry matches those paths itself.
   */
  exclude?: string
  /** When having the page isn't enough. */
  offered?: (rights: Rights) => boolean
}

/**
 * A page either draws something or leads elsewhere, never neither. navigationEntries tells the two
 * apart by the presence of leadsTo, so a page that draws must not carry that key.
 */
type Page = {
  opens: (rights: Rights) => boolean
  /** The frame's title and subtitle. Null: the page brings its own. Without it that of its section stands there. */
  heading?: readonly [title: string, subtitle: string] | null
  /** The entries stand in the sidebar in the order of this table. */
  entry?: SidebarEntry
  /** No business, location or period narrows it down. */
  scopeless?: true
} & (
  | { draw: (workspace: Workspace) => ReactElement }
  /** A section without a page of its own. */
  | { leadsTo: (rights: Rights) => string }
)

/**
 * The key is the account's scope, so another account gets a newly mounted page with none of the
 * former state. The chat isn't part of the key: going from one chat to another keeps the same
 * instance. A chatId of null becomes undefined, since the prop is optional rather than nullable.
 */
export const chatPage = ({ session, assistant }: Workspace, chatId: number | null): ReactElement => (
  <VynAiPage key={vynAiAccountScope(session)} initialChatId={chatId ?? undefined} {...assistant} />
)

/**
 * Computes props at each drawing, so they follow the rights of the moment. showing asks for such a
 * function only where the component has a required prop; if an empty object satisfies Props, it
 * may be left out and nothing is spread.
 */
type Given<Props> = (workspace: Workspace) => Props

/** Draws a component with what it takes of the workspace. */
const showing =
  <Props extends object>(
    Page: ComponentType<Props>,
    ...[given]: object extends Props ? [Given<Props>?] : [Given<Props>]
  ) =>
  (workspace: Workspace): ReactElement => <Page {...(given?.(workspace) as Props)} />

/**
 * Made once, outside draw: a component created anew at each drawing would be a new type to React,
 * which would drop the old one with its state and mount it again.
 */
const FilesPage = lazyPage(async () => (await import('../files/index.ts')).FilesPage)
const FilesUnavailablePage = lazyPage(async () => (await import('../files/index.ts')).FilesUnavailablePage)

// These stay on the screen while one path of theirs leads to another.
const ContactListPage = listPage(async () => (await import('../records/index.ts')).ContactListPage)
/**
 * One constant serves both the products and their archive. Two calls of listPage would give two
 * component types, and the list would be mounted anew between them.
 */
const ProductListPage = listPage(async () => (await import('../records/index.ts')).ProductListPage)

/**
 * Shared by the suppliers and their archive, so both allow the same. Archiving depends on no right
 * here, and canCreate is left to the list that offers it.
 */
const supplierRights = ({ can, contactsEdit }: Rights) => ({
  canEdit: contactsEdit,
  canDelete: can.contactsDelete,
  canArchive: true,
})

/** The list of each kind of record is among them. */
const pages: Readonly<Record<string, Page> & Record<(typeof recordLists)[keyof typeof recordLists], Page>> = {
  '/': {
    // Since other paths begin with '/' too, the entry sets end to be marked for this one alone.
    opens: ({ dashboard }) => dashboard,
    draw: showing(lazyPage(async () => (await import('../dashboard/index.ts')).DashboardPage)),
    heading: null,
    entry: { label: 'Dashboard', icon: LayoutGrid, end: true },
  },
  '/activity': {
    // Needs both the account's access to the dashboard and the backend's capability for activity.
    opens: ({ dashboard, can }) => dashboard && can.activity,
    draw: showing(listPage(async () => (await import('../dashboard/index.ts')).ActivityPage)),
    heading: ['Business Activity', 'Sales, purchases, payments and expenses in one live timeline.'],
    entry: { label: 'Activity', icon: Zap },
  },

  '/sales': {
    // Asks for the same right as '/sales/invoices', so whoever gets the entry can also open where
    // it leads.
    opens: ({ sales }) => sales,
    // In the sidebar this becomes an entry with to '/sales/invoices' and match '/sales', so the
    // section is marked by its own path although the link goes deeper.
    leadsTo: () => '/sales/invoices',
    heading: ['Sales', 'Invoices, payments and customer revenue.'],
    entry: { label: 'Sales', icon: ShoppingBag, exclude: '/sales/reports' },
  },
  '/sales/invoices': {
    opens: ({ sales }) => sales,
    draw: showing(listPage(async () => (await import('../sales/index.ts')).SalesInvoicesPage)),
    heading: null,
  },
  '/sales/reports/products': {
    // Carries the Reports entry for both reports: match is '/sales/reports', their common
    // beginning, not this page's own path.
    opens: ({ sales, can }) => sales && can.salesReports,
    draw: showing(lazyPage(async () => (await import('../reports/index.ts')).ProductsSoldReportPage)),
    heading: null,
    entry: { label: 'Reports', icon: ChartColumn, match: '/sales/reports' },
  },
  '/sales/reports/salespeople': {
    // Has no entry of its own. Its condition equals that of the products report, so the Reports
    // entry is there whenever this page opens; keep the two alike.
    opens: ({ sales, can }) => sales && can.salesReports,
    draw: showing(lazyPage(async () => (await import('../reports/index.ts')).SalesPersonPerformancePage)),
    heading: null,
  },

  '/purchases': {
    opens: ({ purchases }) => purchases,
    // The target asks for the same right as the section, as with Sales.
    leadsTo: () => '/purchases/invoices',
    heading: ['Purchases', 'Supplier invoices, orders and payments.'],
    entry: { label: 'Purchases', icon: ShoppingCart },
  },
  '/purchases/invoices': {
    opens: ({ purchases }) => purchases,
    draw: showing(
      listPage(async () => (await import('../sales/index.ts')).PurchaseInvoicesPage),
      ({ can }) => ({ allowOutput: can.purchaseInvoiceOutput }),
    ),
    heading: null,
  },

  '/expenses': {
    // Seeing the list and acting on drafts are separate: without can.expensesDrafts the page still
    // opens, with allowDraftActions false.
    opens: ({ expenses }) => expenses,
    draw: showing(
      listPage(async () => (await import('../records/index.ts')).ExpenseListPage),
      ({ can }) => ({ allowDraftActions: can.expensesDrafts }),
    ),
    heading: ['Expenses', 'Track and understand every business expense.'],
    entry: { label: 'Expenses', icon: Receipt },
  },
  '/projects': {
    opens: ({ projects }) => projects,
    draw: showing(listPage(async () => (await import('../records/index.ts')).ProjectListPage)),
    heading: ['Projects', 'Plan work and keep your team moving.'],
    entry: { label: 'Projects', icon: FolderKanban },
  },
  '/wallet': {
    opens: ({ wallet }) => wallet,
    draw: showing(listPage(async () => (await import('../sales/index.ts')).WalletListPage)),
    heading: ['Payment Entries', 'Review the payments your account can read.'],
    entry: { label: 'Wallet', icon: Wallet },
  },

  '/inventory': {
    opens: ({ inventory }) => inventory.directory,
    leadsTo: () => '/inventory/products',
    heading: ['Inventory', 'Products, stock levels and movement.'],
    entry: { label: 'Inventory', icon: Boxes },
  },
  '/inventory/products': {
    opens: ({ inventory }) => inventory.directory,
    // Drawn directly rather than with showing, because the component is shared with the archive
    // below.
    draw: ({ can }) => <ProductListPage canDelete={can.inventoryProductsDelete} />,
    heading: null,
  },
  '/inventory/products/archive': {
    opens: ({ inventory }) => inventory.directory,
    draw: ({ can }) => <ProductListPage archived canDelete={can.inventoryProductsDelete} />,
    heading: null,
  },

  '/contacts': {
    opens: ({ contacts }) => contacts.directory,
    // Depends on the account: rightsOf gives the customers if it may see them, otherwise the
    // suppliers. Someone with suppliers alone gets to '/contacts/suppliers' while match stays
    // '/contacts'.
    leadsTo: ({ contactList }) => contactList,
    heading: ['Contacts', 'Customers and suppliers in one place.'],
    entry: { label: 'Contacts', icon: Contact },
  },
  '/contacts/customers': {
    opens: ({ contacts }) => contacts.customers,
    // Adding a customer to an invoice follows the right to sales, not one of the contact rights.
    draw: ({ can, sales, contactsCreate, contactsEdit }) => (
      <ContactListPage
        kind="customer"
        canCreate={contactsCreate}
        canEdit={contactsEdit}
        canAddToInvoice={sales}
        canDelete={can.contactsDelete}
      />
    ),
    heading: null,
  },
  '/contacts/suppliers': {
    opens: ({ contacts }) => contacts.suppliers,
    draw: rights => <ContactListPage kind="supplier" canCreate={rights.contactsCreate} {...supplierRights(rights)} />,
    heading: null,
  },
  '/contacts/suppliers/archive': {
    opens: ({ contacts }) => contacts.suppliers,
    // No canCreate is given here, unlike in the list of suppliers above.
    draw: rights => <ContactListPage kind="supplier" archived {...supplierRights(rights)} />,
    heading: null,
  },

  '/files': {
    // Opens also while access is still unresolved, and for a refusal that comes with a reason, so
    // that draw can show the loader or that reason. The sidebar is stricter: offered wants
    // files.enabled, so an account can open this path without seeing an entry for it.
    opens: ({ files }) => files.enabled || !files.resolved || files.reason !== '',
    // Whether access is resolved is asked first: until then the loader stands, whatever enabled
    // says.
    draw: ({ files }) => {
      if (!files.resolved) return <PageLoader />
      return files.enabled ? <FilesPage canWrite={files.write} /> : <FilesUnavailablePage reason={files.reason} />
    },
    heading: ['Files', 'Documents and folders your workspace keeps for you and Vyn AI.'],
    entry: { label: 'Files', icon: Folder, offered: ({ files }) => files.enabled },
    scopeless: true,
  },
  '/native-approvals': {
    // rightsOf grants this by the backend alone, without looking at the account's permissions.
    opens: ({ approvals }) => approvals,
    draw: showing(lazyPage(async () => (await import('../approvals/index.ts')).NativeApprovalsPage)),
    heading: null,
    entry: { label: 'Approvals', icon: ReceiptText },
    scopeless: true,
  },

  '/settings': {
    opens: ({ settings }) => settings,
    draw: showing(listPage(async () => (await import('../records/index.ts')).CompanyListPage)),
    heading: ['Companies', 'Review the companies your account can read.'],
    entry: { label: 'Settings', icon: SlidersHorizontal },
  },
  '/settings/connections': {
    opens: ({ hinted }) => hinted,
    draw: showing(lazyPage(async () => (await import('../assistant/index.ts')).VynAiConnectionsPage)),
    heading: ['Connections', 'Email accounts and other tools your Vyn AI can use on your behalf.'],
  },
  '/settings/background-ai': {
    // The heading is left out on purpose of the type's rule: null would say that the page brings
    // its own.
    opens: ({ hinted }) => hinted,
    // Imported statically above, so it needs no lazyPage.
    draw: () => <BackgroundAiSettingsPage />,
  },

  '/outbox': {
    opens: ({ hinted }) => hinted,
    draw: showing(
      lazyPage(async () => (await import('../communications/index.ts')).CommunicationHistory),
      () => ({ initialKind: 'outbox' }),
    ),
    heading: ['Outbox', 'Review recorded messages, saved drafts and their attachments.'],
    entry: { label: 'Outbox', icon: Mail },
    scopeless: true,
  },
  '/vyn-ai': {
    opens: ({ hinted }) => hinted,
    // This path names no chat, so the one remembered for the session is passed on.
    draw: workspace => chatPage(workspace, rememberedVynAiChat(workspace.session)),
    heading: null,
    scopeless: true,
  },
  '/vyn-ai/customizations': {
    opens: ({ hinted }) => hinted,
    draw: showing(lazyPage(async () => (await import('../automations/index.ts')).VynAiCustomizationsPage)),
    heading: null,
    scopeless: true,
  },
}

/**
 * Finds exact paths only: '/sales/invoices' has a page, '/sales/invoices/7' gives undefined.
 * Object.hasOwn keeps out names inherited from Object.prototype, such as 'constructor', which
 * plain indexing would find.
 */
export const pageAt = (path: string): Page | undefined => (Object.hasOwn(pages, path) ? pages[path] : undefined)

/**
 * Where the entry leads and which paths mark it can differ, which is why both come from PathScope.
 */
export interface NavigationEntry extends PathScope {
  label: string
  icon: LucideIcon
}

/** What the sidebar offers, and where each entry leads. */
export const navigationEntries = (rights: Rights): NavigationEntry[] =>
  Object.entries(pages).flatMap(([path, page]) => {
    // Object.entries keeps the order in which these string keys are written, which gives the
    // sidebar its order.
    const { opens, entry } = page
    // Without offered the comparison is with undefined, not false, so the entry stays; only an
    // explicit false hides it.
    if (!entry || !opens(rights) || entry.offered?.(rights) === false) return []
    const { offered, match, ...shown } = entry
    // A section is matched by its own path and links to its first page; a match written in its
    // entry would be dropped. A page that draws links to itself and keeps its match, undefined if
    // it has none.
    return 'leadsTo' in page ? [{ ...shown, to: page.leadsTo(rights), match: path }] : [{ ...shown, to: path, match }]
  })
