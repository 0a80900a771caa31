// The service speaks of its own machinery. Users read of chats and of Vyn AI.

const phrases: [phrase: string, shown: string][] = [
  ['AI manager', 'Vyn AI'],
  ['manager task session', 'Vyn AI chat setup'],
  ['manager task', 'Vyn AI chat'],
  ['manager model', 'Vyn AI model'],
  ['manager claim', 'Vyn AI session'],
  ['manager reply', 'Vyn AI reply'],
  ['manager update', 'Vyn AI update'],
  ['manager attachment', 'Vyn AI attachment'],
  ['manager inbox', 'Vyn AI inbox'],
  ['manager wake marker', 'Vyn AI wake signal'],
  ['manager', 'Vyn AI'],
  ['runner', 'assistant'],
]
const replacements = phrases.map(([phrase, shown]) => [new RegExp(`\\b${phrase}\\b`, 'gi'), shown] as const)

export const publicVynAiMessage = (text: string): string =>
  /manager task session and model are immutable/i.test(text)
    ? 'Vyn keeps one setup for each chat. Follow-up messages use it automatically; start a new chat to change the setup.'
    : replacements.reduce((shown, [phrase, replacement]) => shown.replace(phrase, replacement), text)

/** The text in the users' words; empty when it is meant for the service's own parts. */
export const ownerFacing = (text: unknown): string =>
  typeof text !== 'string' ||
  /claim the task again|session expired or belongs to another|belongs to another (runner|assistant)/i.test(text)
    ? ''
    : publicVynAiMessage(text.trim())
