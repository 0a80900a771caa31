/*
 * Reads the session's work shifts and brings them into the desktop's form. `createShiftList` wraps
 * the loading in `once`, so that callers share one reading; a failed one is not kept, and the next
 * call asks again.
 */
import { fields } from '../../../shared/checks.ts'
import { once } from '../../../shared/once.ts'
import type { VynShift } from '../../../shared/shifts.ts'
import { PermissionDeniedError } from '../../identity/index.ts'
import { bool, clockText, items, numeric, text, vynShiftId } from './readers.ts'
import type { VynTransport } from './transport.ts'

/**
 * Gives a list of one or none, so that `flatMap` drops unusable rows without failing the rest.
 */
const readShift = (source: unknown): VynShift[] => {
  const shift = fields(source)
  const id = vynShiftId(shift.id)
  const name = text(shift.name)
  // Without a flag of its own, a shift crosses midnight if its end sorts before its start as text:
  // "06:00" before "22:00" does, equal times don't.
  const start = clockText(shift.start_time)
  const end = clockText(shift.end_time)
  const active = !('is_active' in shift) || bool(shift.is_active)
  if (!id || !name || !start || !end || !active) return []
  return [
    {
      id,
      name,
      start_time: start,
      end_time: end,
      crosses_midnight: 'crosses_midnight' in shift ? bool(shift.crosses_midnight) : end < start,
      duration_minutes: numeric(shift.duration_minutes),
      is_default: bool(shift.is_default),
      is_active: true,
    },
  ]
}

/** Who may not see the shifts, or has none, just can't filter by them. */
const loadShifts = async (vyn: VynTransport): Promise<VynShift[]> => {
  try {
    return items(fields(await vyn.optionalGet('/shifts')).shifts).flatMap(readShift)
  } catch (failure) {
    // An unknown path has already become null in `optionalGet`; other failures must go on, or an
    // outage would be remembered as an empty list.
    if (failure instanceof PermissionDeniedError) return []
    throw failure
  }
}

/** Reads the shifts once for each session. */
export const createShiftList = (vyn: VynTransport): (() => Promise<VynShift[]>) => once(() => loadShifts(vyn))
