import { isBusinessArea } from '../../shared/area-access.ts'
import { z } from '../../shared/checks.ts'
import type { OrvantaEvent } from '../../shared/realtime.ts'

const eventActions = ['created', 'updated', 'submitted', 'cancelled', 'deleted'] as const

const text = (maximum: number) => z.string().min(1).max(maximum)

const orvantaEvent = z.object({
  schema_version: z.literal(1),
  id: text(240),
  type: text(240),
  doctype: text(240),
  document: text(240),
  domain: z.string().refine(name => name === 'customers' || isBusinessArea(name)),
  action: z.enum(eventActions),
  invalidate: z.array(text(60)).max(50),
  occurred_at: text(80),
})

/** Only a test: a valid event goes on as it came, with whatever else it carries. */
export const isOrvantaEvent = (value: unknown): value is OrvantaEvent => orvantaEvent.safeParse(value).success
