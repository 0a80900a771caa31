export { type BackgroundAiRuntime, createBackgroundAiRuntime } from './background-ai-runtime.ts'
export { createDocumentWorkNotifications } from './finished-work/document-work-notifications.ts'
