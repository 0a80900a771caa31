/** One active shift of a Vyn POS business. */
export interface VynShift {
  id: number
  name: string
  /** "HH:MM" */
  start_time: string
  end_time: string
  crosses_midnight: boolean
  duration_minutes: number
  is_default: boolean
  is_active: boolean
}
