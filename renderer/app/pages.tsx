// Every page of the workspace with the props that its route gives it. Each is loaded when it is first shown.

import type { ComponentType } from 'react'
import type { CommunicationKind } from '../../shared/communications.ts'
import type { ContactKind } from '../../shared/contact-access.ts'
import type { DocumentReviewTarget } from '../../shared/opened-targets.ts'
import type { RecordDetailProps } from '../record-detail/index.ts'
import type { ContactListProps, ProductListProps } from '../records/index.ts'
import { lazyPage } from '../shell/index.ts'

/**
 * An object type without keys, for pages that take nothing from their route.
 */
type NoProps = Record<never, never>

/**
 * listPage calls preload on this constant, so opening a list already begins to fetch the code of
 * the panel.
 */
export const ReadOnlyRecordDetail = lazyPage<RecordDetailProps>(
  async () => (await import('../record-detail/index.ts')).ReadOnlyRecordDetail,
  () => null,
)

/** From a list people go on to a record: its panel is loaded beside the list, which doesn't wait for it. */
const listPage = <Props extends object>(load: () => Promise<ComponentType<Props>>) =>
  lazyPage<Props>(async () => {
    // Called before the panel's preload and not awaited, so the list's own request starts first
    // and both then run side by side.
    const page = load()
    // If that fails, opening a record tries again and says why.
    void Promise.allSettled([ReadOnlyRecordDetail.preload()])
    // Only the list's promise is returned: a failed panel cannot fail the list, while a failed
    // list still reaches lazyPage. Promise.allSettled never rejects, so dropping its result leaves
    // no unhandled rejection.
    return page
  })

/**
 * Made with lazyPage, so the dashboard doesn't fetch the record panel beside it; the activity list
 * below does.
 */
export const DashboardPage = lazyPage<NoProps>(async () => (await import('../dashboard/index.ts')).DashboardPage)
export const ActivityPage = listPage<NoProps>(async () => (await import('../dashboard/index.ts')).ActivityPage)
export const CompanyListPage = listPage<NoProps>(async () => (await import('../records/index.ts')).CompanyListPage)

// Sales documents
export const SalesInvoicesPage = listPage<{ canCreate: boolean; allowOutput: boolean }>(
  async () => (await import('../sales/index.ts')).SalesInvoicesPage,
)
/**
 * Takes no canCreate, unlike the sales invoices, though both come from the same module.
 */
export const PurchaseInvoicesPage = listPage<{ allowOutput: boolean }>(
  async () => (await import('../sales/index.ts')).PurchaseInvoicesPage,
)
export const WalletListPage = listPage<NoProps>(async () => (await import('../sales/index.ts')).WalletListPage)
/**
 * The reports don't preload the record panel either.
 */
export const ProductsSoldReportPage = lazyPage<NoProps>(
  async () => (await import('../reports/index.ts')).ProductsSoldReportPage,
)
export const SalesPersonPerformancePage = lazyPage<NoProps>(
  async () => (await import('../reports/index.ts')).SalesPersonPerformancePage,
)
/**
 * Both props may be left out, and the type doesn't exclude giving both.
 */
export const SalesInvoiceComposer = lazyPage<{ invoiceId?: string; initialCustomerId?: string }>(
  async () => (await import('../invoices/index.ts')).SalesInvoiceComposer,
)

// Business records and files
export const ContactListPage = listPage<ContactListProps>(
  async () => (await import('../records/index.ts')).ContactListPage,
)
/**
 * The kind and both rights are required even when contactId is given, so the route has to settle
 * them in either case.
 */
export const ContactComposer = lazyPage<{
  initialKind: ContactKind
  contactId?: string
  canCreate: boolean
  canEdit: boolean
}>(async () => (await import('../records/index.ts')).ContactComposer)

/**
 * ContactListProps and ProductListProps come in by type imports, which are erased, so using them
 * here doesn't load the records module.
 */
export const ProductListPage = listPage<ProductListProps>(
  async () => (await import('../records/index.ts')).ProductListPage,
)
/**
 * The product's id is optional, as is the expense's below, so one component serves routes with and
 * without an id.
 */
export const ProductComposer = lazyPage<{ productId?: string }>(
  async () => (await import('../records/index.ts')).ProductComposer,
)
export const ExpenseListPage = listPage<{ allowDraftActions: boolean }>(
  async () => (await import('../records/index.ts')).ExpenseListPage,
)
export const ExpenseComposer = lazyPage<{ expenseId?: string }>(
  async () => (await import('../records/index.ts')).ExpenseComposer,
)
export const ProjectListPage = listPage<NoProps>(async () => (await import('../records/index.ts')).ProjectListPage)
/**
 * The id is required here: there is no board without a project.
 */
export const ProjectTaskBoardPage = lazyPage<{ id: string }>(
  async () => (await import('../records/index.ts')).ProjectTaskBoardPage,
)
/**
 * This and the next page share a module, which is evaluated once, so after either has loaded the
 * other needs no further fetch.
 */
export const FilesPage = lazyPage<{ canWrite: boolean }>(async () => (await import('../files/index.ts')).FilesPage)
export const FilesUnavailablePage = lazyPage<{ reason: string }>(
  async () => (await import('../files/index.ts')).FilesUnavailablePage,
)

// The assistant
export interface VynAiPageProps {
  /**
   * Left out when no chat is named. It doesn't accept null, unlike the argument of onChatSelected,
   * so callers must convert.
   */
  initialChatId?: number
  /** Null for the start page. */
  onChatSelected: (chatId: number | null) => void
  documentReview?: DocumentReviewTarget
  /**
   * Required even where no documentReview is given.
   */
  onCloseDocumentReview: () => void
}
export const VynAiPage = lazyPage<VynAiPageProps>(async () => (await import('../assistant/index.ts')).VynAiPage)
/**
 * The kind is optional, so the page can also be shown without choosing one.
 */
export const CommunicationHistory = lazyPage<{ initialKind?: CommunicationKind }>(
  async () => (await import('../communications/index.ts')).CommunicationHistory,
)
export const VynAiCustomizationsPage = lazyPage<NoProps>(
  async () => (await import('../automations/index.ts')).VynAiCustomizationsPage,
)
/**
 * Comes from the same module as VynAiPage, so whichever is shown first loads the code for both.
 */
export const VynAiConnectionsPage = lazyPage<NoProps>(
  async () => (await import('../assistant/index.ts')).VynAiConnectionsPage,
)
// Small, and loaded already with its entries in the frame's menu.
export { BackgroundAiSettingsPage } from '../background/index.ts'
export const NativeApprovalsPage = lazyPage<NoProps>(
  async () => (await import('../approvals/index.ts')).NativeApprovalsPage,
)
