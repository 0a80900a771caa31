import { isRecord, positiveId, z } from '../checks.ts'
import { accept, type Described, date, later, text, uuid, withoutHiddenCharacters } from './fields.ts'

/** Something that the assistant asks this computer to do. Whether it may is decided elsewhere. */
const desktopAction = later(() =>
  z.object({
    id: positiveId,
    chat_id: positiveId,
    device_id: uuid,
    tool: text(80),
    app: text(200).transform(withoutHiddenCharacters).nullable(),
    // It stands beside the question to the person: nothing in it may turn other words around.
    summary: z.string().max(1_000).transform(withoutHiddenCharacters),
    status: text(40),
    mode_required: z.enum(['observe', 'act']),
    requested_at: date,
    expires_at: date.nullable(),
    finished_at: date.nullable(),
    arguments: z.custom<Record<string, unknown>>(isRecord),
  }),
)

export type VynAiDesktopAction = Described<typeof desktopAction>

export const normalizeVynAiDesktopAction = (value: unknown): VynAiDesktopAction | null => accept(desktopAction(), value)

const claimedAction = later(() => desktopAction().extend({ claim_token: z.string().regex(/^[0-9a-f]{64}$/i) }))

/** An action that this computer has taken over, with the token that its outcome must name. */
export type VynAiClaimedDesktopAction = Described<typeof claimedAction>

export const normalizeVynAiDesktopActionClaim = (value: unknown): VynAiClaimedDesktopAction | null =>
  accept(claimedAction(), value)
