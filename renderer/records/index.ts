export { CompanyListPage } from './companies/company-list-page.tsx'
export { ContactComposer } from './contacts/contact-composer.tsx'
export { ContactListPage, type ContactListProps } from './contacts/contact-list-page.tsx'
export { ProductListPage, type ProductListProps } from './products/product-list-page.tsx'
