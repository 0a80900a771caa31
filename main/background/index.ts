export { type BackgroundAiRuntime, createBackgroundAiRuntime } from './background-ai-runtime.ts'
export { createDocumentWorkNotifications } from './documents/document-work-notifications.ts'
