export { createApprovalRuntime } from './approval-runtime.ts'
export { type BackgroundAiRuntime, createBackgroundAiRuntime } from './background-ai-runtime.ts'
export { createDocumentWorkNotifications } from './document-work-notifications.ts'
