/** Makes something when it is first asked for. Everyone gets the same; a failure isn't kept. */
export const once = <T>(make: () => Promise<T>): (() => Promise<T>) => {
  let made: Promise<T> | null = null
  return () => {
    made ??= make().catch(failure => {
      made = null
      throw failure
    })
    return made
  }
}
