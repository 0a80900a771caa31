// When a chat was last used: the rail groups its chats by it.

import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { parseMs } from '../times.ts'

export const chatDate = ({ last_activity_at, created_at }: VynAiChatSummary): string | null =>
  last_activity_at || created_at

interface ChatGroup {
  label: string
  chats: VynAiChatSummary[]
}

/** The beginning of an earlier day. Not every day has 24 hours. */
const daysBefore = (today: number, days: number): number => {
  const day = new Date(today)
  return day.setDate(day.getDate() - days)
}

/** `today` is the beginning of the day. */
export const groupChats = (chats: readonly VynAiChatSummary[], today: number): ChatGroup[] => {
  const groups = [
    { label: 'Recent', since: null },
    { label: 'Today', since: today },
    { label: 'Yesterday', since: daysBefore(today, 1) },
    { label: 'Previous 7 days', since: daysBefore(today, 7) },
    { label: 'Older', since: Number.NEGATIVE_INFINITY },
  ].map(group => ({ ...group, chats: [] as VynAiChatSummary[] }))
  for (const chat of chats) {
    const time = parseMs(chatDate(chat))
    groups.find(({ since }) => (time === null ? since === null : since !== null && time >= since))?.chats.push(chat)
  }
  return groups.filter(group => group.chats.length > 0).map(({ label, chats }) => ({ label, chats }))
}
