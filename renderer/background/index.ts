// The assistant's work while no window is open, as the user switches it.
export { BackgroundAiMenu } from './background-ai-menu.tsx'
export { BackgroundAiSettingsPage } from './background-ai-settings-page.tsx'
