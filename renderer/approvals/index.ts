// Requests of an ERPNext workspace that wait for the person's decision.
export { NativeApprovalsPage } from './native-approvals-page.tsx'
