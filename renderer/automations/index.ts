// Automations that the assistant proposes, and what the user decides about them.
export { VynAiCustomizationsPage } from './customizations-page.tsx'
