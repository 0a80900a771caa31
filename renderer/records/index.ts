export { CompanyListPage } from './companies/company-list-page.tsx'
