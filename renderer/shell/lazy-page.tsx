import { type ComponentType, type MemoExoticComponent, memo, useEffect, useState } from 'react'
import { once } from '../../shared/once.ts'
import { PageLoader } from '../kit/index.ts'

/**
 * A page that is loaded when it is first shown, and drawn at once from then on. A failed load reaches the error
 * boundary; showing the page again tries again.
 */
export const lazyPage = <Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  Loading: ComponentType = PageLoader,
): ComponentType<Props> & { preload(): Promise<void> } => {
  // A record that opens over its list changes the path, but nothing that the list was given.
  let Page: MemoExoticComponent<ComponentType<Props>> | undefined
  // Once, also for several who ask at the same time: a second copy would take the first one's place on the screen, and
  // what was open there would begin anew.
  const preload = once(async () => {
    // biome-ignore lint/correctness/noComponentHookFactories: made once, like the page itself
    Page = memo(await load())
  })

  const LazyPage = (props: Props) => {
    const [ready, setReady] = useState(Page !== undefined)
    const [failure, setFailure] = useState<{ reason: unknown }>()

    useEffect(() => {
      let shown = true
      const prepare = async () => {
        try {
          await preload()
          if (shown) setReady(true)
        } catch (reason) {
          if (shown) setFailure({ reason })
        }
      }
      void prepare()
      return () => {
        shown = false
      }
    }, [])

    if (failure) throw failure.reason
    return ready && Page ? <Page {...props} /> : <Loading />
  }
  return Object.assign(LazyPage, { preload })
}
