// When a chat was last used: the rail groups its chats by it.

import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { parseMs } from '../times.ts'

const dayMs = 86_400_000

export const chatDate = ({ last_activity_at, created_at }: VynAiChatSummary): string | null =>
  last_activity_at || created_at

interface ChatGroup {
  label: string
  chats: VynAiChatSummary[]
}

/** `today` is the beginning of the day. */
export const groupChats = (chats: readonly VynAiChatSummary[], today: number): ChatGroup[] => {
  const groups = [
    { label: 'Recent', since: null },
    { label: 'Today', since: today },
    { label: 'Yesterday', since: today - dayMs },
    { label: 'Previous 7 days', since: today - 7 * dayMs },
    { label: 'Older', since: Number.NEGATIVE_INFINITY },
  ].map(group => ({ ...group, chats: [] as VynAiChatSummary[] }))
  for (const chat of chats) {
    const time = parseMs(chatDate(chat))
    groups.find(({ since }) => (time === null ? since === null : since !== null && time >= since))?.chats.push(chat)
  }
  return groups.filter(group => group.chats.length > 0).map(({ label, chats }) => ({ label, chats }))
}
