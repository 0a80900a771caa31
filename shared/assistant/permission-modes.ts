/** What the assistant may do in a chat without asking. */
export const VYN_AI_PERMISSION_MODES = ['full-access', 'auto', 'read-only', 'developer-mode'] as const
export type VynAiPermissionMode = (typeof VYN_AI_PERMISSION_MODES)[number]
