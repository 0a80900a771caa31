import { utcIdentity, type VynAiActivitySnapshot, type VynAiMessage } from '../../../shared/assistant/index.ts'
import { currentOwnerMessage, mergeVynAiActivitySnapshots } from '../engine/index.ts'

const turnOf = ({ owner_message_id, claimed_at }: VynAiActivitySnapshot) =>
  `${owner_message_id} ${utcIdentity(claimed_at)}`

/**
 * The steps that each message's row shows. Those of a turn stand with its reply, or with the owner's message when there
 * is none; while the turn is `working` the reply in progress shows them. `observed` are the steps that came live.
 */
export const messageActivitySnapshots = (
  messages: readonly VynAiMessage[],
  observed: VynAiActivitySnapshot | null,
  working: boolean,
): ReadonlyMap<number, VynAiActivitySnapshot> => {
  const shown = new Map<number, VynAiActivitySnapshot>()
  const asked = new Map<number, VynAiActivitySnapshot>()
  const answered = new Set<string>()
  for (const { id, role, activity_snapshot: steps } of messages) {
    if (!steps || steps.entries.length === 0) continue
    if (role === 'owner') asked.set(id, steps)
    else {
      shown.set(id, steps)
      answered.add(turnOf(steps))
    }
  }
  const current = currentOwnerMessage(messages)?.id
  if (current !== undefined && observed?.owner_message_id === current && observed.entries.length > 0)
    asked.set(current, mergeVynAiActivitySnapshots(asked.get(current), observed))
  for (const [id, steps] of asked) {
    if (!(working && id === current) && !answered.has(turnOf(steps))) shown.set(id, steps)
  }
  return shown
}
