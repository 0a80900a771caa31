// The panel of a record, and the lists that it opens over.

import type { ComponentType } from 'react'
import { lazyPage } from '../shell/index.ts'

export const ReadOnlyRecordDetail = lazyPage(
  async () => (await import('../record-detail/index.ts')).ReadOnlyRecordDetail,
  () => null,
)

/** From a list people go on to a record: its panel is loaded beside the list, which doesn't wait for it. */
export const listPage = <Props extends object>(load: () => Promise<ComponentType<Props>>) =>
  lazyPage<Props>(async () => {
    const page = load()
    // If that fails, opening a record tries again and says why.
    void Promise.allSettled([ReadOnlyRecordDetail.preload()])
    return page
  })
