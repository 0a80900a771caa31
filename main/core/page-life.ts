import type { AppWindow, Stop, WindowEvents } from '../../platform/index.ts'

type Leaving = 'hide' | 'minimize' | 'blur' | 'closed' | 'crashed'

/**
 * Tells when the page can't be attended to any more: by these events of its window, and when another document takes its
 * place. A change of route within the page doesn't count; `routed` hears of it.
 */
export const onPageLeft = (
  window: AppWindow,
  events: readonly Leaving[],
  left: () => void,
  routed: (url: string) => void = () => undefined,
): Stop => {
  const document = (url: string) => url.replace(/#.*$/s, '')
  let { url } = window
  const stops = events.map(event => window.on(event as keyof WindowEvents, left))
  stops.push(
    window.on('navigated', next => {
      // A route is another address of the same document; a reload is the same address once more.
      const isRoute = next !== url && document(next) === document(url)
      url = next
      if (isRoute) routed(next)
      else left()
    }),
  )
  return () => {
    for (const stop of stops) stop()
  }
}
