export { AccountDeletionDialog } from './account-deletion.tsx'
export { LoginPage } from './login-page.tsx'
