/** Makes a value unchangeable, with all that can be reached from it. */
export const freeze = (value: unknown): void => {
  if ((typeof value !== 'object' && typeof value !== 'function') || value === null || Object.isFrozen(value)) return
  Object.freeze(value)
  for (const member of Object.values(value)) freeze(member)
}
