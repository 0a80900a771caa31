export { createApprovalRuntime } from './approval-runtime.ts'
