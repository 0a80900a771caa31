// Invoices and payments: their lists.

export { PurchaseInvoicesPage } from './purchase-invoices-page.tsx'
export { SalesInvoicesPage } from './sales-invoices-page.tsx'
export { WalletListPage } from './wallet-list-page.tsx'
