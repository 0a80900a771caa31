import type { Fields } from '../../../shared/checks.ts'
import type { Clock, VynList } from '../../core/index.ts'
import { VynRequestError } from '../errors.ts'
import { collect, type ListSource, ListTooLongError, type NativeList, nativePage, type Params } from './cursor-chain.ts'

export interface Period {
  from: string
  to: string
}

interface Kept {
  /** Absent while it is being read. */
  list?: NativeList
  until: number
  /** The pages that were cut from it. */
  given: Set<unknown>
}

const KEPT_MS = 30_000

/** As many lists as somebody goes to and fro between. */
const KEPT_LISTS = 4

/** The lists of one session, whose service gives them a hundred records at a time. */
export class RecordLists {
  private readonly kept = new Map<string, Kept>()
  private readonly withoutPeriod = new Set<VynList>()
  private readonly tooLong = new Map<string, ListTooLongError>()

  constructor(
    private readonly vyn: ListSource,
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  /**
   * The whole list, for one of its pages. The first page is read anew, and so is one that is asked for again; the
   * others are cut from what was read with the first.
   */
  async forPage(path: VynList, { page, ...selection }: Fields, params?: Params, period?: Period): Promise<NativeList> {
    const key = JSON.stringify([path, selection])
    const kept = this.kept.get(key)
    if (kept?.list && this.clock.now() < kept.until && Number(page) > 1 && !kept.given.has(page)) {
      kept.given.add(page)
      return kept.list
    }
    // It has its place from the beginning, so that an earlier reading that ends later doesn't take it.
    const begun: Kept = { until: 0, given: new Set([page]) }
    this.kept.delete(key)
    this.kept.set(key, begun)
    const [oldest = ''] = this.kept.keys()
    if (this.kept.size > KEPT_LISTS) this.kept.delete(oldest)
    const list = await this.whole(path, params, period)
    Object.assign(begun, { list, until: this.clock.now() + KEPT_MS })
    return list
  }

  /**
   * Of a `period`, the service is asked for no more than that, if it can tell; it may still give more. Other papers than
   * sales it may count by the day on which they were entered: of them all is asked for, unless that is too much.
   */
  async whole(path: VynList, params: Params = {}, period?: Period): Promise<NativeList> {
    if (!period || this.withoutPeriod.has(path)) return this.collect(path, params)
    if (path !== '/invoices') {
      try {
        return await this.collect(path, params)
      } catch (failure) {
        if (!(failure instanceof ListTooLongError)) throw failure
      }
    }
    try {
      return await this.collect(path, { ...params, ...period })
    } catch (failure) {
      if (!(failure instanceof VynRequestError && (failure.status === 400 || failure.status === 422))) throw failure
      const list = await this.collect(path, params)
      // It was the period that it refused.
      this.withoutPeriod.add(path)
      return list
    }
  }

  /** A list that was too long most likely still is: its end is looked at before all of it is read again. */
  private async collect(path: VynList, params: Params): Promise<NativeList> {
    const key = JSON.stringify([path, params])
    const refusal = this.tooLong.get(key)
    if (refusal && (await nativePage(this.vyn, path, refusal.cursor, params)).hasMore) throw refusal
    this.tooLong.delete(key)
    try {
      return await collect(this.vyn, path, params)
    } catch (failure) {
      if (failure instanceof ListTooLongError) this.tooLong.set(key, failure)
      throw failure
    }
  }
}
