import { vi } from 'vitest'

/** Stands in for the browser, which tells when the end of a list is in view. The answer brings it there. */
export const scriptListEnd = (): (() => unknown) => {
  let seeEnd: () => unknown = () => {}
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(private tell: (entries: { isIntersecting: boolean }[]) => void) {}
      observe(end: Element) {
        seeEnd = () => end.isConnected && this.tell([{ isIntersecting: true }])
      }
      disconnect() {
        seeEnd = () => {}
      }
    },
  )
  return () => seeEnd()
}
