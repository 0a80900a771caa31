export { ProductsSoldReportPage } from './products-sold-page.tsx'
export { SalesPersonPerformancePage } from './salespeople-page.tsx'
