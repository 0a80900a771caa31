export { SalesInvoiceComposer } from './composer/invoice-composer.tsx'
