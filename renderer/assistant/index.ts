// The assistant: its chat page, and what the page is made of.
export { VynAiPage } from './chat-page.tsx'
export { VynAiConnectionsPage } from './connections/connections-page.tsx'
export { dropAnswer, holdAnswer } from './outside-answers.ts'
