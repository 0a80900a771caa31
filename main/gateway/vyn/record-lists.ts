import type { Fields } from '../../../shared/checks.ts'
import type { Clock, VynList } from '../../core/index.ts'
import { VynRequestError } from '../errors.ts'
import { collect, type ListSource, ListTooLongError, type NativeList, nativePage, type Params } from './cursor-chain.ts'

export interface Period {
  from: string
  to: string
}

interface Kept {
  list: Promise<NativeList>
  /** As the clock's `elapsed` tells it; endless while it is being read. */
  until: number
}

const KEPT_MS = 30_000

/** What took long is kept so many times as long as its reading: whoever turns pages hardly ever waits for another. */
const KEPT_PER_READING = 30

/** As many lists as somebody goes to and fro between. */
const KEPT_LISTS = 4

/** The lists of one session, whose service gives them a hundred records at a time. */
export class RecordLists {
  private readonly kept = new Map<string, Kept>()
  private withoutPeriod = new Set<VynList>()
  private tooLong = new Map<string, ListTooLongError>()

  constructor(
    private readonly vyn: ListSource,
    private readonly clock: Pick<Clock, 'elapsed'>,
  ) {}

  /** The session was renewed: what couldn't be had before it still can't. */
  goOnFrom({ withoutPeriod, tooLong }: RecordLists): void {
    this.withoutPeriod = withoutPeriod
    this.tooLong = tooLong
  }

  /**
   * The whole list, for one of its pages. The first page is read anew, and so is one that something has changed since it
   * was asked for; the others are cut from what was read before.
   */
  async forPage(
    path: VynList,
    { page, anew, ...selection }: Fields,
    params?: Params,
    period?: Period,
  ): Promise<NativeList> {
    const key = JSON.stringify([path, selection])
    const begun = this.clock.elapsed()
    const kept = this.kept.get(key)
    if (kept && begun < kept.until && Number(page) > 1 && !anew) return kept.list
    // It has its place from the beginning: an earlier reading that ends later doesn't take it, and who turns the page
    // meanwhile waits for this one.
    const whole = this.whole(path, params, period)
    const reading: Kept = { list: whole, until: Number.POSITIVE_INFINITY }
    this.kept.delete(key)
    this.kept.set(key, reading)
    const [oldest = ''] = this.kept.keys()
    if (this.kept.size > KEPT_LISTS) this.kept.delete(oldest)
    try {
      const list = await whole
      const now = this.clock.elapsed()
      reading.until = now + Math.max(KEPT_MS, (now - begun) * KEPT_PER_READING)
      return list
    } catch (failure) {
      reading.until = 0
      throw failure
    }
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
