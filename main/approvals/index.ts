export { type ApprovalRuntime, createApprovalRuntime } from './approval-runtime.ts'
export { type BackgroundAiRuntime, createBackgroundAiRuntime } from './background-ai-runtime.ts'
export { createDocumentWorkNotifications, type DocumentWorkNotifications } from './document-work-notifications.ts'
