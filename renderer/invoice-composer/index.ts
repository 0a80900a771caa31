export { SalesInvoiceComposer } from './invoice-composer.tsx'
