import { isRecord, positiveId, z } from '../checks.ts'
import { accept, type Described, date, later, text, textOrNothing, uuid } from './fields.ts'

/** Something that the assistant asks this computer to do. Whether it may is decided elsewhere. */
const desktopAction = later(() =>
  z.object({
    id: positiveId,
    chat_id: positiveId,
    device_id: uuid,
    tool: text(80),
    app: text(200).nullable(),
    summary: textOrNothing(1_000),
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
