/** Minutes and seconds, as 2:05. */
export const durationLabel = (milliseconds: number): string => {
  // Rounded before it is split: 59,600 ms gives 1:00, not 0:60.
  const seconds = Math.max(0, Math.round(milliseconds / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
