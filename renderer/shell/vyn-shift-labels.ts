/*
 * Checks shift ids, tells which sessions have shifts, and writes a shift with its hours.
 */
import type { RendererSession } from '../../shared/session.ts'
import type { VynShift } from '../../shared/shifts.ts'

/**
 * Zero, fractions and text such as "4" all fail.
 */
export const isVynShiftId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0

export const sessionHasVynShifts = (session: RendererSession | null): boolean => session?.backend === 'vyn'

/**
 * A shift past midnight reads like `Late (20:00–02:00 +1)`.
 */
export const vynShiftLabel = ({
  name,
  start_time,
  end_time,
  crosses_midnight,
}: Pick<VynShift, 'name' | 'start_time' | 'end_time' | 'crosses_midnight'>): string =>
  `${name} (${start_time}–${end_time}${crosses_midnight ? ' +1' : ''})`
