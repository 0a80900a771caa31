// The assistant: its chat page, and what the page is made of.
export { VynAiSystemNotice } from './system-notice.tsx'
