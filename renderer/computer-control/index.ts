// The assistant's work on this computer, as the chat page shows it.
export { VynAiDesktopActionCard } from './action-card.tsx'
export { ChatControl, type ChatControlState } from './chat-control.ts'
export { type AnswerPress, VynAiComputerControlConsent } from './consent-dialog.tsx'
export { VynAiComputerControlStrip } from './control-strip.tsx'
